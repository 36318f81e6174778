/*
 * Turns key texts into keystrokes and finds the actions that a pressed key calls. bind parses each
 * binding once and stores it in order; actions_for compares the key and the contexts around the
 * focus with what is stored and returns all matches, best first, so a caller can go on to the
 * next.
 */
#include "src/ui/actions.h"

namespace tarv::ui {

Keystroke parse_keystroke(std::string_view text) {
  Keystroke out;
  const std::pair<std::string_view, bool Modifiers::*> known[] = {{"ctrl-", &Modifiers::ctrl},
                                                                  {"alt-", &Modifiers::alt},
                                                                  {"shift-", &Modifiers::shift},
                                                                  {"cmd-", &Modifiers::cmd}};
  // Prefixes may come in any order: "ctrl-shift-p" leaves "p". "ctrl--" leaves "-", which starts
  // with no prefix.
  for (bool found = true; found;) {
    found = false;
    for (const auto& [prefix, member] : known) {
      if (!text.starts_with(prefix)) continue;
      out.modifiers.*member = found = true;
      text.remove_prefix(prefix.size());
    }
  }
  out.key = text;
  return out;
}

void KeyMap::bind(std::span<const KeyBinding> bindings) {
  for (const KeyBinding& binding : bindings) {
    Bound& bound = bound_.emplace_back(Bound{parse_keystroke(binding.keys), {}, binding.action});
    std::string_view rest = binding.context;
    // "Picker > TextInput" becomes {"Picker", "TextInput"}; an empty context stays an empty list.
    while (!rest.empty()) {
      const std::size_t end = rest.find(" > ");
      bound.context.emplace_back(rest.substr(0, end));
      rest = end == rest.npos ? "" : rest.substr(end + 3);
    }
  }
}

std::vector<Action> KeyMap::actions_for(const Keystroke& key, std::span<const std::string> contexts) const {
  struct Match {
    std::size_t depth, order;
    Action action;
  };
  std::vector<Match> matches;
  for (std::size_t i = 0; i < bound_.size(); i++) {
    const Bound& bound = bound_[i];
    if (bound.keystroke != key) continue;
    // The last name must match as deep as possible, the ones before it somewhere above.
    std::size_t depth = contexts.size(), wanted = bound.context.size(), deepest = 0;
    // Walks from the innermost context outwards: with {"Main", "Picker", "TextInput"} around the
    // focus, "Picker > TextInput" sets deepest to 3 at TextInput, then finds Picker. A binding
    // without a context skips the loop and has depth 0.
    while (wanted > 0 && depth > 0) {
      depth--;
      if (contexts[depth] != bound.context[wanted - 1]) continue;
      if (wanted == bound.context.size()) deepest = depth + 1;
      wanted--;
    }
    if (wanted == 0) matches.push_back({deepest, i, bound.action});
  }
  std::ranges::sort(matches, [](const Match& a, const Match& b) {
    return a.depth != b.depth ? a.depth > b.depth : a.order > b.order;
  });
  std::vector<Action> out;
  for (const Match& match : matches) out.push_back(match.action);
  return out;
}

}  // namespace tarv::ui
