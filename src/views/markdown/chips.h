// A link that stands alone, as a button.
#pragma once

#include "src/views/markdown/document.h"
#include "src/views/markdown/markdown.h"

namespace tarv::markdown {

ui::Color link_color(const ui::Theme& theme);

ui::Element link_chip(const std::string& target, const std::string& label, const Look& look);
ui::Element file_chip(const std::string& path, const std::string& label, const Look& look);

// The chip of a paragraph that is nothing but a link or a file's name.
std::optional<ui::Element> chip_of(const std::vector<Span>& line, const Look& look);

}  // namespace tarv::markdown
