// What the user types in the composer, read as a menu's query or as the value of a setting.
#pragma once

#include "src/state/acp.h"

namespace tarv::app {

// The menu that the composer's text calls for.
struct ComposerTrigger {
  enum class Kind : std::uint8_t { command, skill, mention };  // "/", "$" and "@"
  Kind kind = Kind::command;
  std::string query;  // in small letters
  bool operator==(const ComposerTrigger&) const = default;
};
std::optional<ComposerTrigger> composer_trigger(std::string_view text);

struct ChoiceMatch {
  const ConfigChoice* choice = nullptr;
  std::vector<std::string> several;  // names of those that would do as well; then there is no choice
};
// "gpt-5" for "openai/gpt-5", "yes" for a choice that is on, or a part of a name when only one has it.
ChoiceMatch match_config_choice(const std::vector<ConfigChoice>& choices, std::string_view typed);
// The whole value or name, in any letter case; null when there is none.
const ConfigChoice* find_config_choice(const std::vector<ConfigChoice>& choices, std::string_view text);

}  // namespace tarv::app
