/*
 * Checks one KEY=VALUE against the table of known settings and turns the text into the JSON value
 * to store. parseSetValue takes shortcuts first, then asks isSettable, and only then reads the
 * text by the kind of its key. A refusal tells a wrong value from a key that can't be set this
 * way, and describeRefusal words the two differently. refuseUnset asks the same isSettable, so a
 * key that can be set can also be removed.
 */
#include "engine/config/settings/set_request.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include "engine/base/files/home.h"
#include "engine/base/provider_ref.h"
#include "engine/base/text/display_text.h"
#include "engine/base/text/text.h"
#include "engine/config/settings/settings_file.h"
#include "engine/config/settings/settings_keys.h"
#include "engine/config/settings/settings_object.h"
#include "engine/config/values/shortcuts.h"
#include "engine/config/values/theme_value.h"
#include "engine/config/values/value_words.h"

namespace tarv::settings {
namespace {

using Kind = SettingsValueKind;
using Value = std::optional<json::Value>;

// Both bounds are inclusive; a key without its own gets 0 to 4294967295. The upper one is the
// parser's work, the lower one is checked here, so auto_compact_percent takes 80 but not 9.
Value wholeNumber(std::string_view text, const SettingsKey& key) {
  const auto most = static_cast<std::uint64_t>(key.most.value_or(UINT32_MAX));
  const auto number = values::parseWholeNumber(text, most);
  return number && *number >= static_cast<std::uint64_t>(key.least.value_or(0)) ? Value(*number) : Value();
}

Value themeOf(std::string_view text) {
  const auto value = values::parseTheme(text);
  if (!value) return {};
  // Kinds other than named are stored in lower case, so DARK becomes dark. A named theme keeps its
  // spelling and must still pass isThemeName.
  if (value->kind != ThemeValue::Kind::named) return text::lowered(text);
  return values::isThemeName(text) ? Value(text) : Value();
}

Value switchOf(std::string_view text) {
  const auto on = values::parseSwitchWord(text);
  // What is stored is the boolean and not the word: on becomes true.
  return on ? Value(*on) : Value();
}

Value read(const SettingsKey& key, std::string_view text) {
  // These two go by name and must come before the switch, which knows only the kind.
  if (key.name == "theme") return themeOf(text);
  if (key.name == "tool_placement")
    return toolPlacement::parseWord(text) ? Value(text::lowered(text)) : Value();
  switch (key.kind) {
    case Kind::boolean:
    case Kind::switches:
      return switchOf(text);
    case Kind::wholeNumber:
      return wholeNumber(text, key);
    case Kind::effort:
      // Kept as typed, so High stays High, unlike the listed words below.
      return base::parseAutoOrName(text) ? Value(text) : Value();
    default: {
      if (key.shortName) return values::isShortName(text, 100) ? Value(text) : Value();
      // Listed words are matched and stored in lower case, so Dev becomes dev. A key without a
      // list takes any text and keeps its case.
      const std::string word = text::lowered(text);
      const bool known = key.words.empty() || std::ranges::find(key.words, word) != key.words.end();
      return known ? Value(key.words.empty() ? std::string(text) : word) : Value();
    }
  }
}

// What the key accepts.
std::string adviceFor(const SettingsKey& key) {
  if (key.kind == Kind::boolean || key.kind == Kind::switches) return "true or false";
  if (!key.advice.empty()) return std::string(key.advice);
  if (key.kind == Kind::wholeNumber)
    return fmt::format("a whole number from {} to {}", key.least.value_or(0), key.most.value_or(UINT32_MAX));
  if (key.shortName) return "1 to 100 letters, digits, -, _, or .; the names . and .. are not allowed";
  return fmt::format("{}", fmt::join(key.words, " or "));
}

// What to do about a key that the command line does not set.
std::string hintFor(const SettingsKey* key, std::string_view path) {
  // The key was found by its head alone, so a longer path names a member, as in
  // experimental.workspace_capture, which the advice for the whole key would not fit.
  if (key && key->name == "experimental" && key->name != path) return "edit " + fileLabel();
  if (key && key->name == "tool_placement")
    return fmt::format("set tool_placement.<tool> to always or on_demand, for one of {}",
                       fmt::join(movableTools, ", "));
  // "~/.tarv" stands for the home folder.
  return key && !key->advice.empty() && !key->settable ? fs::abbreviateHome(key->advice)
                                                       : "edit " + fileLabel();
}

// tool_placement needs a tool after it, as in tool_placement.shell. A group of switches goes by
// its sub-key and is refused under an older name. Every other key is set only as a whole, with
// nothing after its name.
bool isSettable(const SettingsKey& key, std::string_view path) {
  const std::string_view rest = splitKeyPath(path).rest;
  if (key.name == "tool_placement") return parseToolPlacementKey(path).has_value();
  if (key.kind != Kind::switches) return key.settable && rest.empty();
  const SettingsSubKey* subKey = key.findSubKey(rest);
  return key.olderNameOf.empty() && (subKey ? subKey->settable : key.hasSubKey(rest));
}

std::unexpected<SetRefusal> badValue(std::string_view advice) {
  return std::unexpected(SetRefusal{true, fs::abbreviateHome(advice)});
}

// The chord of "shortcuts.ctrl+1"; empty for every other key.
std::string_view chordOf(std::string_view path) {
  const auto [head, rest] = splitKeyPath(path);
  return head == "shortcuts" ? rest : std::string_view();
}

// A command line, or a model preset as JSON.
std::expected<json::Value, SetRefusal> parseShortcut(std::string_view chord, std::string_view text) {
  json::Value action = text;
  // Text that opens with a brace is meant as a preset. If it isn't valid JSON it becomes null, so
  // that it can't pass as a command line.
  if (text::trim(text).starts_with('{')) action = json::parse(text).value_or(nullptr);
  const auto parsed =
      shortcuts::parse(json::Object{{std::string(chord), action}}, shortcuts::isAllowedCommand);
  // The action is returned as given; the parsed form serves only as the check.
  if (parsed) return action;
  switch (parsed.error().error) {
    case Error::UnknownChord:
      return badValue("a key chord such as ctrl+1 or alt+m");
    case Error::ReservedChord:
      // Not marked as a bad value, since no other text would make this chord free.
      return std::unexpected(
          SetRefusal{false, fmt::format("{} is reserved for tarv: it {}", parsed.error().reserved->spelling,
                                        parsed.error().reserved->description)});
    case Error::RefusedCommand:
      return std::unexpected(SetRefusal{
          false, "this command is not available from shortcuts; type it yourself if you intend to run it"});
    default:
      return badValue(
          R"(an tarv command line such as "/fast", or a model preset {"provider","model","effort","fast_mode"})");
  }
}

}  // namespace

std::expected<json::Value, SetRefusal> parseSetValue(std::string_view path, std::string_view text) {
  // A bare "shortcuts" has an empty chord and goes on to the table like any other key.
  if (const std::string_view chord = chordOf(path); !chord.empty()) return parseShortcut(chord, text);
  const SettingsKey* key = findKey(splitKeyPath(path).head);
  if (!key || !isSettable(*key, path)) return std::unexpected(SetRefusal{false, hintFor(key, path)});
  Value value = read(*key, text);
  if (!value) return badValue(adviceFor(*key));
  return std::move(*value);
}

std::optional<SetRefusal> refuseUnset(std::string_view path) {
  const SettingsKey* key = findKey(splitKeyPath(path).head);
  // Any chord may be removed, even one that could not be set, so that an entry that doesn't load
  // can still be taken out.
  if (!chordOf(path).empty() || (key && isSettable(*key, path))) return {};
  return SetRefusal{false, hintFor(key, path)};
}

std::string describeRefusal(const SetRefusal& refusal, std::string_view key, std::string_view text,
                            std::string_view source) {
  const std::string name = text::sanitized(key);
  if (refusal.badValue)
    return fmt::format("invalid value for {}: {} (use {})", name, text::sanitized(text), refusal.advice);
  return fmt::format("can't change {} with {}; {}", name, source, refusal.advice);
}

}  // namespace tarv::settings
