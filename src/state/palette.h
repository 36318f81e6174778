// The list that runs anything by its name, and the search in the open conversation.
#pragma once

#include "src/ui/text_input.h"

namespace tarv::app {

struct PaletteState {
  enum class Mode : std::uint8_t { commands, prompts, models };
  std::optional<Mode> mode;  // open
  std::size_t selected = 0;
  ui::ScrollHandle scroll;
  ui::Entity<ui::TextInput> input;
};

struct FindState {
  bool open = false;
  ui::Entity<ui::TextInput> input;
  std::string task;                 // that `item` belongs to
  std::optional<std::size_t> item;  // the match that shows
  // It is out of sight still: first its row is built, then the list moves to the place.
  std::shared_ptr<bool> wants_row = std::make_shared<bool>(false),
                        wants_place = std::make_shared<bool>(false);
};

}  // namespace tarv::app
