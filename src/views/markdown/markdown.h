// Markdown as elements: what the agent writes, and every other text that is more than plain.
#pragma once

#include "src/ui/element.h"
#include "src/ui/theme.h"

namespace tarv::markdown {

struct Look {
  ui::Theme theme;
  float size = 14;
  ui::Family family = ui::Family::sans;
  bool arriving = false;     // the text is still being written
  bool keeps_lines = false;  // as a person has typed them
  // A click on a link; nothing is opened here.
  std::function<void(const std::string& target, ui::Window&)> open_link;
  // A picture or video that shows in place of what names it.
  std::function<std::optional<ui::Element>(const std::string& target)> media = {};
};

ui::Element render(std::string_view text, const Look& look);

// A block of code with its language and a button that copies it.
ui::Element code_block(const std::string& language, const std::string& code, const ui::Theme& theme);

}  // namespace tarv::markdown
