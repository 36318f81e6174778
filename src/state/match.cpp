/*
 * Reads typed text in two ways: as the query of a menu that a sign opens, and as the value meant
 * for a setting. Matching a setting goes from strict to loose, through the exact text, then an
 * on/off word or the part after a slash, then any part of a value or name. Results point into the
 * caller's `choices`, which must outlive them.
 */
#include "src/state/match.h"

#include "engine/base/text/text.h"

namespace tarv::app {

namespace {

// The word that the text ends in after the sign, when the sign begins one.
std::optional<std::string_view> query_after(std::string_view text, char sign) {
  // Only the last sign counts, and only at the start or after a space or line break, so "me@home"
  // opens nothing. A sign with nothing after it gives an empty query.
  const std::size_t at = text.rfind(sign);
  if (at == std::string_view::npos || (at > 0 && text[at - 1] != ' ' && text[at - 1] != '\n'))
    return std::nullopt;
  const std::string_view query = text.substr(at + 1);
  return query.contains(' ') ? std::nullopt : std::optional(query);
}

bool is_switch(const ConfigChoice& choice, std::string_view word) {
  const std::string_view value = word == "on" ? "true" : "false";
  if (text::equalsIgnoreCase(choice.value, value)) return true;
  // Other characters become spaces so that the word stands free: "Thinking-On" holds "on", but
  // "None" does not.
  std::string name = text::lowered(choice.name);
  std::ranges::replace_if(
      name, [](char c) { return !text::isWordChar(c); }, ' ');
  return text::holdsWord(name, word);
}

}  // namespace

std::optional<ComposerTrigger> composer_trigger(std::string_view text) {
  using Kind = ComposerTrigger::Kind;
  // A command must be the whole text so far: "/pl" asks for "pl", and a space ends it.
  if (text.starts_with('/') && !text.contains(' '))
    return ComposerTrigger{Kind::command, text::lowered(text.substr(1))};
  // A mention that has ended lets the skill have its turn: "@a $b" asks for the skill "b".
  if (const auto query = query_after(text, '@')) return ComposerTrigger{Kind::mention, text::lowered(*query)};
  if (const auto query = query_after(text, '$')) return ComposerTrigger{Kind::skill, text::lowered(*query)};
  return std::nullopt;
}

ChoiceMatch match_config_choice(const std::vector<ConfigChoice>& choices, std::string_view typed) {
  std::string wanted = text::lowered(typed);
  if (text::isOneOf(wanted, {"yes", "true"})) wanted = "on";
  if (text::isOneOf(wanted, {"no", "false"})) wanted = "off";
  if (const ConfigChoice* same = find_config_choice(choices, wanted)) return {same, {}};
  // An empty text is part of every name and would match all choices below.
  if (wanted.empty()) return {};
  const bool switches = wanted == "on" || wanted == "off";
  for (const ConfigChoice& choice : choices) {
    // The slash makes the whole last part match: "gpt-5" finds "openai/gpt-5", but "5" does not.
    if (switches ? is_switch(choice, wanted) : text::lowered(choice.value).ends_with("/" + wanted))
      return {&choice, {}};
  }
  // Stops before the loose search, where "on" would be found in "none".
  if (switches) return {};
  ChoiceMatch match;
  for (const ConfigChoice& choice : choices) {
    if (!text::containsIgnoreCase(choice.value, wanted) && !text::containsIgnoreCase(choice.name, wanted))
      continue;
    match.choice = &choice;
    match.several.push_back(choice.name);
  }
  // One hit is a choice with no list, several are a list with no choice, and no hit leaves both
  // empty.
  if (match.several.size() > 1) match.choice = nullptr;
  if (match.choice) match.several.clear();
  return match;
}

const ConfigChoice* find_config_choice(const std::vector<ConfigChoice>& choices, std::string_view text) {
  for (const ConfigChoice& choice : choices) {
    if (!text.empty() &&
        (text::equalsIgnoreCase(choice.value, text) || text::equalsIgnoreCase(choice.name, text)))
      return &choice;
  }
  return nullptr;
}

}  // namespace tarv::app
