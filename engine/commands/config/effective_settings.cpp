/*
 * Works out which value holds for a config key, or for the keys below it, and which listed entry
 * that value comes from. effectiveEntries gathers the paths, asks valueIn for what the run holds,
 * drops the paths without a value and lets findOrigin look for a listed entry that says the same.
 * Tool placements and the keys of the knownSettings table are read from the run; other keys take
 * the value of their last listed entry. The results point into the listed entries, so that vector
 * must outlive them and stay unchanged.
 */
#include "engine/commands/config/effective_settings.h"

#include <algorithm>

#include "engine/config/settings/env.h"

namespace tarv::config_cli {
namespace {

using json::Value;

struct KnownSetting {
  std::string_view path;
  Value (*read)(const LoadedSettings& run);  // null when nothing is set
};

template <auto member>
Value isOn(const LoadedSettings& run) {
  return Value(static_cast<bool>(run.*member));
}

// For members that may be empty: an empty one becomes a null Value, and effectiveEntries then
// leaves the key out.
template <auto member>
Value textOf(const LoadedSettings& run) {
  return run.*member ? Value(*(run.*member)) : Value();
}

template <auto member>
Value numberOf(const LoadedSettings& run) {
  // The braces forbid narrowing, so a signed member in the table is ill-formed instead of turning
  // a negative number into a huge one.
  return Value(std::uint64_t{run.*member});
}

Value readContext(const LoadedSettings& run) {
  // Both flags must be on: true and false together read as false.
  return Value(run.projectInstructions && run.projectsOwnInstructions);
}

Value readEffort(const LoadedSettings& run) {
  return Value(run.effort.text());
}

Value readFirstCall(const LoadedSettings& run) {
  return Value(run.firstCallToolChoice == FirstCallToolChoice::none ? "none" : "auto");
}

Value readPermissionMode(const LoadedSettings& run) {
  return Value(values::modeName(run.permissionMode));
}

// No provider is opened for this: as the files and the environment say, which stand before the default.
Value defaultProvider(const LoadedSettings&) {
  // valueIn gets here only when no listed entry names "provider", so the run has nothing to add
  // and is ignored.
  return Value(base::providerName({}));
}

Value readProviderOrder(const LoadedSettings& run) {
  const auto& order = run.providerOrder;
  return order.empty() ? Value() : Value(json::Array(order.begin(), order.end()));
}

Value readTheme(const LoadedSettings& run) {
  // The environment variable wins over the theme in the settings; only when it gives no text does
  // the run's own theme count.
  const auto variable = settings::envText("TARV_THEME");
  return variable ? Value(*variable) : textOf<&LoadedSettings::theme>(run);
}

Value readChannel(const LoadedSettings& run) {
  return Value(run.updateChannel == UpdateChannel::dev ? "dev" : "stable");
}

// The keys whose values a run holds. All others are as the files say.
constexpr KnownSetting knownSettings[] = {
    {"auto_compact_percent", numberOf<&LoadedSettings::autoCompactPercent>},
    {"auto_upgrade", isOn<&LoadedSettings::autoUpgrade>},
    {"cache_warming", isOn<&LoadedSettings::cacheWarming>},
    {"collapse_tool_calls", isOn<&LoadedSettings::collapseToolCalls>},
    {"context", readContext},
    {"effort", readEffort},
    {"experimental.hooks", isOn<&LoadedSettings::experimentalHooks>},
    {"experimental.monitor", isOn<&LoadedSettings::experimentalMonitor>},
    {"experimental.sandbox_execution", isOn<&LoadedSettings::experimentalSandboxExecution>},
    {"experimental.workspace_capture", isOn<&LoadedSettings::experimentalWorkspaceCapture>},
    {"fast_mode", isOn<&LoadedSettings::fastMode>},
    {"first_call_tool_choice", readFirstCall},
    {"max_agent_steps", numberOf<&LoadedSettings::maxAgentSteps>},
    {"max_tool_result_bytes", numberOf<&LoadedSettings::maxToolResultBytes>},
    {"message_background", isOn<&LoadedSettings::messageBackground>},
    {"permission_mode", readPermissionMode},
    {"prompt_history.enabled", isOn<&LoadedSettings::promptHistory>},
    {"provider", defaultProvider},
    {"provider_order", readProviderOrder},
    {"provider_strict", isOn<&LoadedSettings::providerStrict>},
    {"review_model", textOf<&LoadedSettings::reviewModel>},
    {"jorn_resume_rule", isOn<&LoadedSettings::jornResumeRule>},
    {"jorn_session_rename", isOn<&LoadedSettings::jornSessionRename>},
    {"sandbox_project", textOf<&LoadedSettings::sandboxProject>},
    {"sandbox_team", textOf<&LoadedSettings::sandboxTeam>},
    {"session_titles", isOn<&LoadedSettings::sessionTitles>},
    {"slash_menu_categories", isOn<&LoadedSettings::slashMenuCategories>},
    {"sound.attention_required", isOn<&LoadedSettings::soundAttentionRequired>},
    {"sound.max", isOn<&LoadedSettings::soundMax>},
    {"sound.turn_end", isOn<&LoadedSettings::soundTurnEnd>},
    {"status_line.context", isOn<&LoadedSettings::statusLineContext>},
    {"status_line.session", isOn<&LoadedSettings::statusLineSession>},
    {"status_line.workspace", isOn<&LoadedSettings::statusLineWorkspace>},
    {"theme", readTheme},
    {"ultrafast_mode", isOn<&LoadedSettings::ultrafastMode>},
    {"update_channel", readChannel},
};

// Tells whether path is key itself or lies under it. The dot after the prefix matters: "sound.max"
// is below "sound", while "sound_max" would not be. The last test compares the path without its
// final part, because a plain prefix test misses a chord that is spelled differently. A path
// without a dot is compared whole there, as in the first test.
bool isAtOrBelow(std::string_view path, std::string_view key) {
  if (shortcuts::sameKeyPath(path, key)) return true;
  if (path.size() > key.size() && path.starts_with(key) && path[key.size()] == '.') return true;
  // A field of a model preset, its chord written in another way.
  return shortcuts::sameKeyPath(path.substr(0, path.rfind('.')), key);
}

// Each bound chord is turned into a key such as "shortcuts.<chord>", so that the binding itself
// and the fields below it both count as bound.
bool isBound(std::string_view path, const LoadedSettings& run) {
  return std::ranges::any_of(run.shortcuts, [&](const ShortcutBinding& binding) {
    return isAtOrBelow(path, "shortcuts." + chords::spelling(binding.chord));
  });
}

// Later entries override earlier ones, so the search runs to the end and keeps the last match.
// Null when no entry has this path.
const SettingsEntry* findLast(const std::vector<SettingsEntry>& listed, std::string_view path) {
  const SettingsEntry* last = nullptr;
  for (const SettingsEntry& entry : listed) {
    if (shortcuts::sameKeyPath(entry.path, path)) last = &entry;
  }
  return last;
}

// What a run uses; null when that is nothing.
Value valueIn(const LoadedSettings& run, std::string_view path, const SettingsEntry* last) {
  // Placement keys are not in knownSettings, so they must be handled before the lookup; otherwise
  // they would be read as written and have no value when unlisted.
  if (const auto tool = settings::parseToolPlacementKey(path))
    return Value(toolPlacement::word(toolPlacement::placementOf(run.toolPlacements, movableTools[*tool])));
  // A shortcut can be listed and still not be bound in the run. It then counts as unset, whatever
  // its entry says.
  if (path.starts_with("shortcuts.") && !isBound(path, run)) return {};
  const auto known = std::ranges::find(knownSettings, path, &KnownSetting::path);
  // "provider" is in the table only for its default: once an entry names it, that entry is used
  // and defaultProvider is not asked.
  const bool asWritten = known == std::end(knownSettings) || (last && path == "provider");
  if (asWritten) return last ? last->value : Value();
  return known->read(run);
}

// A word as a run understands it: "yolo" is where "full-access" comes from.
Value understood(std::string_view path, const Value& value) {
  // Brings a written value into the form valueIn returns, so that findOrigin can compare the two.
  // Values that are not strings, and words that do not parse, come back unchanged.
  const std::string* text = value.string();
  if (!text) return value;
  if (path == "permission_mode") {
    if (const auto mode = values::parseMode(*text)) return Value(values::modeName(*mode));
  } else if (path == "effort") {
    if (const auto effort = base::parseAutoOrName(*text)) return Value(effort->text());
  } else if (settings::parseToolPlacementKey(path)) {
    if (const auto word = toolPlacement::parseWord(*text)) return Value(toolPlacement::word(word->placement));
  }
  return value;
}

// The last entry that says the same.
const SettingsEntry* findOrigin(const std::vector<SettingsEntry>& listed, std::string_view path,
                                const Value& value) {
  // Comparing values and not just paths keeps an overridden entry from being named as the source.
  // If two entries give the value that holds, the later one is the origin; if none does, the
  // answer is null.
  const SettingsEntry* origin = nullptr;
  for (const SettingsEntry& entry : listed) {
    const bool same = shortcuts::sameKeyPath(entry.path, path);
    if (same && json::valuesEqual(understood(path, entry.value), value)) origin = &entry;
  }
  return origin;
}

// Each once.
std::vector<std::string> pathsAtOrBelow(const std::vector<SettingsEntry>& listed, std::string_view key,
                                        bool withDefaults) {
  std::vector<std::string> paths;
  // Two spellings of one key count as the same path, and the spelling met first is kept. Listed
  // entries are added before the defaults, so their order and spelling win.
  const auto add = [&](std::string path) {
    const bool known = std::ranges::any_of(
        paths, [&](const std::string& earlier) { return shortcuts::sameKeyPath(earlier, path); });
    if (!known && isAtOrBelow(path, key)) paths.push_back(std::move(path));
  };
  for (const SettingsEntry& entry : listed) add(entry.path);
  // Without a run there are no defaults to show, and each path returned comes from a listed entry.
  // effectiveEntries relies on that.
  if (!withDefaults) return paths;
  for (const KnownSetting& known : knownSettings) add(std::string(known.path));
  for (const std::string_view tool : movableTools) add(std::string("tool_placement.").append(tool));
  return paths;
}

}  // namespace

std::vector<EffectiveEntry> effectiveEntries(const std::vector<SettingsEntry>& listed, std::string_view key,
                                             const LoadedSettings* run) {
  std::vector<EffectiveEntry> out;
  for (std::string& path : pathsAtOrBelow(listed, key, run)) {
    const SettingsEntry* last = findLast(listed, path);
    // Without a run, last cannot be null here, as the path was itself taken from listed. With a
    // run it is null for a key that only has a default, and valueIn allows for that.
    Value value = run ? valueIn(*run, path, last) : last->value;
    if (run && value.isNull()) continue;
    const SettingsEntry* origin = run ? findOrigin(listed, path, value) : last;
    // The path and the value are moved out only now, after findOrigin has used both.
    out.push_back({std::move(path), std::move(value), origin});
  }
  return out;
}

}  // namespace tarv::config_cli
