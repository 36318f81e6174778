// Personal shortcuts of the interactive terminal: a key chord runs one command line or picks a model preset.
#pragma once

#include <cstdint>
#include <expected>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "engine/base/json/json.h"
#include "engine/base/provider_ref.h"

namespace tarv {

enum class NamedKey : std::uint8_t {
  enter,
  tab,
  backspace,
  space,
  left,
  right,
  up,
  down,
  home,
  end,
  pageUp,
  pageDown,
  deleteKey,
  f1,
  f2,
  f3,
  f4,
  f5,
  f6,
  f7,
  f8,
  f9,
  f10,
  f11,
  f12,
};

struct KeyChord {
  std::variant<char, NamedKey> key = '\0';  // a character from '!' to '~', letters in lower case
  bool ctrl = false;
  bool alt = false;
  bool shift = false;
  bool super = false;

  bool operator==(const KeyChord&) const = default;
};

// A chord that the terminal keeps for itself.
struct ReservedChord {
  std::string_view spelling;
  std::string_view description;
};

struct ModelPreset {
  ProviderRef provider;  // one of the built-in ones
  std::string model;
  ReasoningEffort effort;
  bool fastMode = false;
};

struct ShortcutBinding {
  KeyChord chord;
  std::variant<std::string, ModelPreset> action;  // a command line such as "/effort low", or a preset
};

// The first thing wrong with a `shortcuts` object.
struct ShortcutProblem {
  Error error;
  std::string key;      // the member as written; empty when the whole object is at fault
  std::string field;    // of a preset
  std::string command;  // that may not run from a shortcut
  const ReservedChord* reserved = nullptr;
};

namespace chords {

// Modifiers and a key joined by "+", in any case: "ctrl+shift+a", "f5". Nothing for what is mere typing.
std::optional<KeyChord> parse(std::string_view text);
// "alt+shift+left"
std::string spelling(const KeyChord& chord);
// Null pointer when the terminal leaves the chord free.
const ReservedChord* findReserved(const KeyChord& chord);

}  // namespace chords

namespace shortcuts {

// Tells whether a shortcut may run a command line; an empty function allows every well-formed one.
using CommandFilter = std::function<bool(std::string_view)>;

std::expected<std::vector<ShortcutBinding>, ShortcutProblem> parse(const json::Value& value,
                                                                   const CommandFilter& mayRun = {});

// Whether a shortcut may run the command line. Most are for the user to type.
bool isAllowedCommand(std::string_view line);

// Whether two dotted key paths name one setting: "shortcuts.Ctrl+1" and "shortcuts.ctrl+1" do.
bool sameKeyPath(std::string_view a, std::string_view b);

}  // namespace shortcuts
}  // namespace tarv
