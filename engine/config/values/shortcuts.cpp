/*
 * Turns a settings object of key chords into bindings and stops at the first problem.
 * shortcuts::parse hands each member to parseMember, which reads the chord, refuses reserved and
 * repeated ones, and then takes an object as a model preset or a string as a command line. Chords
 * are compared in parsed form, so case and the order of modifiers don't matter. chords::spelling
 * gives the one text form that the reserved list is searched by, and sameKeyPath uses the same
 * chord parser on dotted setting paths.
 */
#include "engine/config/values/shortcuts.h"

#include <algorithm>

#include "engine/base/text/display_text.h"
#include "engine/base/text/text.h"
#include "engine/config/connections/provider_definition.h"

namespace tarv {
namespace {

constexpr std::size_t mostBindings = 32;

// In the order of NamedKey: parseKey casts an index to the enum and chords::spelling goes the
// other way, so the two lists must change together.
constexpr std::string_view keyNames[] = {"enter", "tab",  "backspace", "space",   "left",      "right",  "up",
                                         "down",  "home", "end",       "page_up", "page_down", "delete", "f1",
                                         "f2",    "f3",   "f4",        "f5",      "f6",        "f7",     "f8",
                                         "f9",    "f10",  "f11",       "f12"};

// Each spelling must be just what chords::spelling gives, in lower case with modifiers in the
// order ctrl, alt, shift, super. A row "shift+ctrl+c" would never match.
constexpr ReservedChord reservedChords[] = {
    {"ctrl+c", "interrupts a running turn and exits"},
    {"ctrl+d", "exits tarv"},
    {"ctrl+g", "restarts for an update, or cancels the waiting restart"},
    {"ctrl+o", "opens the full transcript"},
    {"ctrl+p", "opens the model catalog"},
    {"ctrl+t", "cycles the reasoning effort"},
    {"ctrl+x", "opens the agent list"},
    {"ctrl+enter", "submits the prompt"},
    {"alt+enter", "inserts a newline"},
};

std::optional<std::variant<char, NamedKey>> parseKey(std::string_view text) {
  // A space fails here and has to be written as "space". Bytes from 0x80 up fail whether char is
  // signed or not.
  if (text.size() == 1 && text[0] > ' ' && text[0] < 0x7f) {
    const char c = text[0];
    return c >= 'A' && c <= 'Z' ? static_cast<char>(c + 32) : c;
  }
  const auto name =
      std::ranges::find_if(keyNames, [&](std::string_view key) { return text::equalsIgnoreCase(key, text); });
  if (name == std::end(keyNames)) return {};
  return static_cast<NamedKey>(name - std::begin(keyNames));
}

// Whether the terminal shows every character as it is.
bool displaysAsItself(std::string_view text) {
  return text::sanitized(text) == text;
}

// "/name arguments", the name in lower case.
bool isCommandLine(std::string_view text) {
  // The size test comes first because text[0] and back() need a character.
  if (text.size() < 2 || text.size() > 1024 || text[0] != '/' || text.back() == ' ') return false;
  // The space is counted from the slash, hence the - 1: in "/effort low" it is at 7, and the name
  // has 6 characters. Without a space the count is still huge, and substr stops at the end.
  const std::string_view name = text.substr(1, text.find(' ') - 1);
  return !name.empty() && text::isLower(name[0]) &&
         std::ranges::all_of(name, [](char c) { return text::isLower(c) || text::isDigit(c) || c == '-'; }) &&
         displaysAsItself(text);
}

// The value must be an object, which parseMember checks before the call. All four fields are
// required; none has a default.
std::expected<ModelPreset, ShortcutProblem> parsePreset(const json::Value& value) {
  const auto refuse = [](Error error, std::string_view field) {
    return std::unexpected(ShortcutProblem{.error = error, .field = std::string(field)});
  };
  constexpr std::string_view known[] = {"model", "effort", "provider", "fast_mode"};
  for (const json::Member& member : *value.object()) {
    if (!text::isOneOf(member.key, known)) return refuse(Error::UnknownField, member.key);
  }
  // Null for a missing field and for one that isn't a string. The separate find calls below tell
  // MissingField from a wrong value.
  const auto textOf = [&](std::string_view key) {
    const json::Value* field = value.find(key);
    return field ? field->string() : nullptr;
  };

  ModelPreset preset;
  if (!value.find("provider")) return refuse(Error::MissingField, "provider");
  const auto provider = textOf("provider") ? base::parseProviderName(*textOf("provider"))
                                           : Result<ProviderRef>(fail(Error::InvalidProvider));
  // A custom provider is a readable name, yet a preset may not hold one.
  if (!provider || provider->kind == ProviderKind::custom) return refuse(Error::InvalidProvider, "provider");
  preset.provider = *provider;

  if (!value.find("model")) return refuse(Error::MissingField, "model");
  const std::string* model = textOf("model");
  if (!model) return refuse(Error::InvalidModel, "model");

  if (!value.find("effort")) return refuse(Error::MissingField, "effort");
  const auto effort = textOf("effort") ? base::parseAutoOrName(*textOf("effort")) : std::nullopt;
  if (!effort) return refuse(Error::InvalidEffort, "effort");
  preset.effort = *effort;

  const json::Value* fastMode = value.find("fast_mode");
  if (!fastMode) return refuse(Error::MissingField, "fast_mode");
  if (!fastMode->boolean()) return refuse(Error::InvalidFastMode, "fast_mode");
  preset.fastMode = *fastMode->boolean();

  // The model's content is checked last, so a bad effort or fast_mode is reported before a
  // malformed model id.
  if (!connections::validateModelId(*model) || !displaysAsItself(*model))
    return refuse(Error::InvalidModel, "model");
  preset.model = *model;
  return preset;
}

std::expected<ShortcutBinding, ShortcutProblem> parseMember(const json::Member& member,
                                                            const std::vector<ShortcutBinding>& earlier,
                                                            const shortcuts::CommandFilter& mayRun) {
  const auto chord = member.key.size() <= 64 ? chords::parse(member.key) : std::nullopt;
  if (!chord) return std::unexpected(ShortcutProblem{.error = Error::UnknownChord});
  if (const ReservedChord* reserved = chords::findReserved(*chord)) {
    return std::unexpected(ShortcutProblem{.error = Error::ReservedChord, .reserved = reserved});
  }
  // The earlier chords are parsed ones, so "Ctrl+Shift+A" and "shift+ctrl+a" count as duplicates.
  if (std::ranges::find(earlier, *chord, &ShortcutBinding::chord) != earlier.end()) {
    return std::unexpected(ShortcutProblem{.error = Error::DuplicateChord});
  }
  if (member.value.object()) {
    auto preset = parsePreset(member.value);
    if (!preset) return std::unexpected(preset.error());
    return ShortcutBinding{*chord, std::move(*preset)};
  }
  const std::string* command = member.value.string();
  if (!command) return std::unexpected(ShortcutProblem{.error = Error::InvalidAction});
  if (!isCommandLine(*command)) return std::unexpected(ShortcutProblem{.error = Error::InvalidCommand});
  if (mayRun && !mayRun(*command)) {
    return std::unexpected(ShortcutProblem{.error = Error::RefusedCommand, .command = *command});
  }
  return ShortcutBinding{*chord, *command};
}

// The chord in "ctrl+1.model", and the ".model" after it. A chord may itself end in a full stop.
std::optional<std::pair<KeyChord, std::string_view>> splitChord(std::string_view text) {
  // The whole text goes first because "ctrl+." is a chord by itself; cut at its full stop, it
  // would leave "ctrl+", which is none.
  if (const auto chord = chords::parse(text)) return std::pair(*chord, std::string_view());
  const std::size_t dot = text.rfind('.');
  if (dot == std::string_view::npos) return {};
  const auto chord = chords::parse(text.substr(0, dot));
  if (!chord) return {};
  return std::pair(*chord, text.substr(dot));
}

}  // namespace

std::optional<KeyChord> chords::parse(std::string_view text) {
  // The key starts after the last '+'. In "f5" there is none, and npos + 1 wraps to 0, so the
  // whole text is the key. In "ctrl++" the last '+' is itself the key, at 5.
  std::size_t keyAt = text.ends_with("++") ? text.size() - 1 : text.rfind('+') + 1;
  const auto key = parseKey(text.substr(keyAt));
  if (!key) return {};
  KeyChord chord{.key = *key};

  std::string_view modifiers = text.substr(0, keyAt);
  while (!modifiers.empty()) {
    // What stands before the key is empty or ends in '+', so this always finds one and
    // remove_prefix stays in range.
    const std::size_t plus = modifiers.find('+');
    const std::string_view word = modifiers.substr(0, plus);
    bool* flag = text::equalsIgnoreCase(word, "ctrl")    ? &chord.ctrl
                 : text::equalsIgnoreCase(word, "alt")   ? &chord.alt
                 : text::equalsIgnoreCase(word, "shift") ? &chord.shift
                 : text::equalsIgnoreCase(word, "super") ? &chord.super
                                                         : nullptr;
    // Refuses an unknown word and a repeated modifier, as in "ctrl+ctrl+a".
    if (!flag || *flag) return {};
    *flag = true;
    modifiers.remove_prefix(plus + 1);
  }

  const NamedKey* named = std::get_if<NamedKey>(&chord.key);
  // Characters and the named keys before left (enter, tab, backspace, space) are typing, so the
  // order of NamedKey matters here. Shift alone doesn't lift them out of it: "shift+a" gives
  // nothing, while "ctrl+a", "shift+f5" and a bare "left" are chords.
  const bool typing = !named || *named < NamedKey::left;
  if (typing && !chord.ctrl && !chord.alt && !chord.super) return {};
  return chord;
}

// The fixed order of modifiers gives equal chords equal text, which findReserved relies on.
std::string chords::spelling(const KeyChord& chord) {
  std::string text;
  if (chord.ctrl) text += "ctrl+";
  if (chord.alt) text += "alt+";
  if (chord.shift) text += "shift+";
  if (chord.super) text += "super+";
  if (const NamedKey* named = std::get_if<NamedKey>(&chord.key)) {
    text += keyNames[static_cast<std::size_t>(*named)];
  } else {
    text += std::get<char>(chord.key);
  }
  return text;
}

const ReservedChord* chords::findReserved(const KeyChord& chord) {
  const auto row = std::ranges::find(reservedChords, spelling(chord), &ReservedChord::spelling);
  // Points into the static table, so the pointer stays valid for a ShortcutProblem that carries
  // it.
  return row == std::end(reservedChords) ? nullptr : row;
}

std::expected<std::vector<ShortcutBinding>, ShortcutProblem> shortcuts::parse(const json::Value& value,
                                                                              const CommandFilter& mayRun) {
  const json::Object* members = value.object();
  if (!members) return std::unexpected(ShortcutProblem{.error = Error::NotAnObject});
  if (members->size() > mostBindings)
    return std::unexpected(ShortcutProblem{.error = Error::TooManyShortcuts});
  std::vector<ShortcutBinding> bindings;
  for (const json::Member& member : *members) {
    auto binding = parseMember(member, bindings, mayRun);
    if (!binding) {
      // parseMember leaves the key empty, so it is filled in here for whichever step failed.
      binding.error().key = member.key;
      return std::unexpected(std::move(binding.error()));
    }
    bindings.push_back(std::move(*binding));
  }
  return bindings;
}

bool shortcuts::isAllowedCommand(std::string_view line) {
  constexpr std::string_view plain[] = {"/help",    "/status",  "/stats",   "/usage",
                                        "/credits", "/balance", "/version", "/ultrafast"};
  constexpr std::string_view withArguments[] = {"/model", "/effort", "/fast", "/statusline", "/sound"};
  const std::string_view name = line.substr(0, line.find_first_of(" \t"));
  // The plain commands must stand alone: "/status" may run and "/status x" may not. Those in the
  // other list may run with or without arguments, and a name in neither list is refused.
  const bool alone = text::trim(line) == name;
  return text::isOneOf(name, withArguments) || (alone && text::isOneOf(name, plain));
}

bool shortcuts::sameKeyPath(std::string_view a, std::string_view b) {
  constexpr std::string_view prefix = "shortcuts.";
  if (a == b) return true;
  if (!a.starts_with(prefix) || !b.starts_with(prefix)) return false;
  const auto left = splitChord(a.substr(prefix.size()));
  // Without the test of left, two unreadable paths would both be empty and count as the same. The
  // part after the chord must match too, so "shortcuts.ctrl+1" and "shortcuts.ctrl+1.model"
  // differ.
  return left && left == splitChord(b.substr(prefix.size()));
}

}  // namespace tarv
