// Named commands, the keys that call them and the menu bar that lists them.
#pragma once

#include "native/std.h"

namespace tarv::ui {

// An action is its name: "text_input::Left".
struct Action {
  const char* name = "";
  bool operator==(const Action& other) const { return std::string_view(name) == other.name; }
};

struct Modifiers {
  bool ctrl = false, alt = false, shift = false, cmd = false;
  bool operator==(const Modifiers&) const = default;
};

struct Keystroke {
  Modifiers modifiers;
  std::string key;  // "a", "escape", "pageup"
  bool operator==(const Keystroke&) const = default;
};
// Reads "ctrl-shift-p"; the key may be "-" itself.
Keystroke parse_keystroke(std::string_view text);

struct KeyBinding {
  const char* keys;
  Action action;
  const char* context = "";  // "TextInput", "Picker > TextInput"; empty: anywhere
};

class KeyMap {
 public:
  void bind(std::span<const KeyBinding> bindings);
  // The actions for a key, the first to try first: the deepest context, then the latest binding.
  // `contexts` are those around the focused element, the outermost first.
  std::vector<Action> actions_for(const Keystroke& key, std::span<const std::string> contexts) const;

 private:
  struct Bound {
    Keystroke keystroke;
    std::vector<std::string> context;
    Action action;
  };
  std::vector<Bound> bound_;
};

struct MenuEntry {
  const char* label = nullptr;  // null: a separator
  Action action;
};
struct Menu {
  const char* title;
  std::vector<MenuEntry> entries;
};

}  // namespace tarv::ui
