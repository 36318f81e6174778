// What the user is writing.
#pragma once

#include "src/ui/text_input.h"

namespace tarv::app {

// The menu that the composer's text calls for.
struct ComposerTrigger {
  enum class Kind : std::uint8_t { command, skill, mention };
  Kind kind = Kind::command;
  std::string query;
  bool operator==(const ComposerTrigger&) const = default;
};

struct ComposerState {
  ui::Entity<ui::TextInput> input;
  std::vector<std::string> tags;         // "/plan", "$review"
  std::vector<std::string> attachments;  // paths
  std::optional<ComposerTrigger> trigger;
  std::size_t picked = 0;  // in that menu
  int skill_tab = 0;
  bool restoring = false;  // the text is being set by code
  bool plan_open = false;
  ui::Entity<ui::TextInput> answer;  // to a question, in the user's own words
  ui::Entity<ui::TextInput> model_search;
  bool context_pinned = false;
};

}  // namespace tarv::app
