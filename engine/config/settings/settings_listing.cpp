/*
 * Turns the settings files and the environment into a flat list of dotted paths with values and
 * sources, and gathers the names that the key table doesn't know. collectListing reads the files,
 * then appends entries in the order project, global, workspace, environment. The environment comes
 * last because listOverrides searches the earlier entries for the provider. Nothing is merged, so
 * a path may appear once for each source that sets it. A file that can't be read or parsed ends
 * the listing with an error, not a partial result.
 */
#include "engine/config/settings/settings_listing.h"

#include <fmt/format.h>

#include <algorithm>

#include "engine/base/provider_ref.h"
#include "engine/base/system/args.h"
#include "engine/base/system/env.h"
#include "engine/base/text/display_text.h"
#include "engine/base/text/text.h"
#include "engine/config/settings/env.h"
#include "engine/config/settings/settings_file.h"

namespace tarv::settings {
namespace {

using Source = SettingsEntry::Source;

// Walks into objects until something else, or an empty one, is found.
void flatten(std::vector<SettingsEntry>& out, const std::string& path, const json::Value& value,
             Source source, const SettingsKey* key) {
  const json::Object* members = value.object();
  // An empty object is listed as a value itself; otherwise its key would vanish from the listing.
  if (!members || members->empty()) {
    out.push_back({path, value, source, {}});
    return;
  }
  for (const json::Member& member : *members) {
    // Sub-keys that the table doesn't know are left to findUnknown.
    if (key && !key->subKeys.empty() && !key->hasSubKey(member.key)) continue;
    // The table describes one level of sub-keys, so deeper levels go without a key and are listed
    // whole: {"a": {"b": {"c": 1}}} gives "a.b.c".
    flatten(out, fmt::format("{}.{}", path, member.key), member.value, source, nullptr);
  }
}

// The value passed as object must be a JSON object, since its members are used without a check.
void findUnknownInObject(std::vector<UnknownSetting>& out, const json::Value& object,
                         const std::optional<std::string>& workspace) {
  for (const json::Member& member : *object.object()) {
    const SettingsKey* key = findKey(member.key);
    // A retired key is still in the table, so its name isn't reported.
    if (!key) {
      out.push_back({.key = member.key, .workspace = workspace, .candidates = currentKeyNames()});
      continue;
    }
    if (!member.value.object()) continue;
    std::vector<std::string_view> known;
    for (const SettingsField& field : key->fields) known.push_back(field.name);
    for (const SettingsSubKey& subKey : key->subKeys) known.push_back(subKey.name);
    // Without fields or described sub-keys there is nothing to compare the inner names with.
    if (known.empty()) continue;
    for (const json::Member& inner : *member.value.object()) {
      // hasSubKey also accepts the extra sub-key, which known leaves out, so that one passes but
      // is never suggested.
      if (std::ranges::find(known, inner.key) != known.end() || key->hasSubKey(inner.key) ||
          inner.key == key->toleratedSubKey) {
        continue;
      }
      out.push_back({.key = inner.key, .parent = member.key, .workspace = workspace, .candidates = known});
    }
  }
}

void addOverride(std::vector<SettingsEntry>& out, std::string_view variable, std::string path,
                 json::Value value) {
  out.push_back({std::move(path), std::move(value), Source::environment, variable});
}

// Only what holds: an invalid value overrides nothing.
void listOverrides(std::vector<SettingsEntry>& out) {
  // Models are kept by provider, so TARV_MODEL needs to know which one applies. The last provider
  // entry wins over earlier ones, and a valid TARV_PROVIDER over them all. If a workspace sets "x"
  // and TARV_PROVIDER isn't set, the model is listed as "models.x".
  std::string provider = "gateway";
  for (const SettingsEntry& entry : out) {
    if (entry.path == "provider" && entry.value.string()) provider = *entry.value.string();
  }
  if (const auto name = envText("TARV_PROVIDER")) {
    if (const auto chosen = base::parseProviderName(*name)) {
      provider = base::providerName(*chosen);
      addOverride(out, "TARV_PROVIDER", "provider", provider);
    }
  }
  if (const auto model = envText("TARV_MODEL")) {
    addOverride(out, "TARV_MODEL", fmt::format("models.{}", provider), *model);
  }
  // A reading wraps its value twice, and both layers must hold something before it is listed.
  const auto add = [&](std::string_view variable, const char* path, const auto& reading) {
    if (reading && *reading) addOverride(out, variable, path, json::Value(**reading));
  };
  add("TARV_ULTRAFAST", "ultrafast_mode", envUltrafast());
  add("TARV_REVIEW_MODEL", "review_model", envReviewModel());
  if (const auto order = envProviderOrder(); order && *order) {
    addOverride(out, "TARV_PROVIDER_ORDER", "provider_order",
                json::Array((*order)->begin(), (*order)->end()));
  }
  add("TARV_PROVIDER_STRICT", "provider_strict", envProviderStrict());
  if (const auto mode = envPermissionMode(); mode && *mode) {
    addOverride(out, "TARV_PERMISSION_MODE", "permission_mode", values::modeName(**mode));
  }
  add("TARV_MAX_AGENT_STEPS", "max_agent_steps", envMaxAgentSteps());
  if (const auto percent = envAutoCompactPercent(); percent && *percent) {
    addOverride(out, "TARV_AUTO_COMPACT_PERCENT", "auto_compact_percent", int{**percent});
  }
  if (const auto theme = envText("TARV_THEME")) addOverride(out, "TARV_THEME", "theme", *theme);
  // One variable stands for three settings: off makes all of them false, max makes all of them
  // true, and any other accepted value leaves only sound.max false.
  if (const auto sound = envSound()) {
    const bool on = *sound != SoundOverride::off;
    addOverride(out, "TARV_SOUND", "sound.turn_end", on);
    addOverride(out, "TARV_SOUND", "sound.attention_required", on);
    addOverride(out, "TARV_SOUND", "sound.max", *sound == SoundOverride::max);
  }
  // The variable can only turn upgrades off: "0" and "FALSE" are listed, while "1" adds nothing.
  const auto upgrade = envText("TARV_AUTO_UPGRADE");
  if (upgrade && (*upgrade == "0" || text::equalsIgnoreCase(*upgrade, "false"))) {
    addOverride(out, "TARV_AUTO_UPGRADE", "auto_upgrade", false);
  }
}

// No text, or JSON such as [] that isn't an object, gives an empty object, so callers can look up
// members at once. Text that doesn't parse is an error.
Result<json::Value> parseDocument(const std::optional<std::string>& text) {
  if (!text) return json::Value(json::Object());
  json::Value document = TRY(json::parse(*text));
  return document.object() ? std::move(document) : json::Value(json::Object());
}

Result<json::Value> readGlobal(const std::optional<std::string>& userHome) {
  if (!userHome) return json::Value(json::Object());
  // Opened to repair, so even a listing may change the file's permissions.
  const HomeDir home = TRY(HomeDir::open(*userHome, HomeDir::Access::repair));
  return parseDocument(TRY(readHomeFile(home)).text);
}

Result<json::Value> readProject(std::string_view workspace) {
  auto text =
      fs::ifExists(fs::readFile(fs::here, paths::join({workspace, ".tarv.json"}), {.limit = mostFileBytes}));
  // The mark has to go before parsing. An error in text is left for TRY to pass on, and an absent
  // file becomes an empty object.
  if (text && *text) **text = withoutMark(std::move(**text));
  return parseDocument(TRY(text));
}

// Each reason follows a file name in unreadableText, as in ".tarv.json is larger than 64 KiB", so
// it starts with a verb and has no full stop.
std::string_view readFailureReason(Error error) {
  switch (error) {
    case Error::AccessDenied:
    case Error::PermissionDenied:
      return "can't be read: permission denied";
    case Error::NotDir:
      return "can't be read: a folder in its path is a file";
    case Error::DurablePathUnsafe:
      return "can't be read: tarv keeps settings only in a regular file in a folder it owns, not through a "
             "symlink";
    case Error::SyntaxError:
    case Error::TooDeep:
      return "isn't valid JSON";
    case Error::StreamTooLong:
      return "is larger than 64 KiB";
    default:
      return "can't be read";
  }
}

}  // namespace

std::vector<SettingsEntry> listEntries(const json::Value& document, Source source) {
  std::vector<SettingsEntry> entries;
  if (!document.object()) return entries;
  for (const json::Member& member : *document.object()) {
    const SettingsKey* key = findKey(member.key);
    // A project file lists only the keys it may set; the other sources list user keys as well.
    // Retired and schema keys never appear. The workspaces object is passed over too, as
    // collectListing lists the wanted entry by itself.
    const bool listed = key && (key->status == SettingsKeyStatus::project ||
                                (key->status == SettingsKeyStatus::user && source != Source::project));
    if (!listed || key->kind == SettingsValueKind::workspaces) continue;
    if (key->olderNameOf.empty()) {
      flatten(entries, member.key, member.value, source, key);
      continue;
    }
    // Under an older name only what the current one doesn't say.
    const json::Value* current = document.find(key->olderNameOf);
    if (!member.value.object()) continue;
    for (const json::Member& inner : *member.value.object()) {
      // With sound.max set, notifications.max is dropped, while notifications.turn_end still
      // appears as "sound.turn_end" if sound lacks it. This keeps a path from being listed twice
      // for one source.
      if (!key->hasSubKey(inner.key) || (current && current->find(inner.key))) continue;
      entries.push_back({fmt::format("{}.{}", key->olderNameOf, inner.key), inner.value, source, {}});
    }
  }
  return entries;
}

std::vector<UnknownSetting> findUnknown(const json::Value& document, bool project) {
  std::vector<UnknownSetting> unknown;
  if (!document.object()) return unknown;
  findUnknownInObject(unknown, document, {});
  // Workspace entries are searched only in the user's file.
  const json::Value* workspaces = project ? nullptr : document.find("workspaces");
  if (!workspaces || !workspaces->object()) return unknown;
  for (const json::Member& entry : *workspaces->object()) {
    // Keeps to the rule that findUnknownInObject gets an object. The entry's key goes along, so
    // that a message can name the workspace.
    if (entry.value.object()) findUnknownInObject(unknown, entry.value, entry.key);
  }
  return unknown;
}

std::string suggestionFor(const UnknownSetting& unknown) {
  args::DidYouMean meant(unknown.key);
  for (const std::string_view candidate : unknown.candidates) meant.offer(candidate);
  // A best match that is an older name is given by its current one, "notifications" as "sound".
  return matchKnownKey(meant.best());
}

std::string unreadableText(const UnreadableSettings& unreadable) {
  return fmt::format("{} {}", unreadable.file, readFailureReason(unreadable.error));
}

std::string unknownText(const UnknownSetting& unknown, std::string_view file) {
  std::string text = "unknown setting ";
  const bool nested = !unknown.parent.empty();
  text::writeKeyPath(text, nested ? std::optional<std::string_view>(unknown.parent) : std::nullopt,
                     unknown.key);
  if (!file.empty()) text.append(" in ").append(file);
  // The workspace's name is text from the file, so it is sanitized before it goes into a message.
  if (unknown.workspace) text.append(" for workspace ").append(text::sanitized(*unknown.workspace));
  const std::string meant = suggestionFor(unknown);
  if (!meant.empty()) text += fmt::format(" (did you mean {}?)", meant);
  return text;
}

std::expected<SettingsListing, UnreadableSettings> collectListing(std::string_view workspace,
                                                                  ListScope scope) {
  SettingsListing out;
  const auto userHome = env::homeDir();
  // Needed in every scope, since the workspace entries stand in this file too.
  const auto global = readGlobal(userHome);
  if (!global) return std::unexpected(UnreadableSettings{global.error(), fileLabel()});
  const auto add = [&](const json::Value& document, Source source) {
    std::ranges::move(listEntries(document, source), std::back_inserter(out.entries));
  };
  const auto addUnknown = [&](const json::Value& document, bool project) {
    for (UnknownSetting& unknown : findUnknown(document, project)) {
      // Top-level names are left out of the workspace scope, and names inside an entry out of the
      // global scope.
      const bool inScope = unknown.workspace ? scope != ListScope::global && *unknown.workspace == workspace
                                             : scope != ListScope::workspace;
      if (inScope) out.unknown.push_back({std::move(unknown), project ? ".tarv.json" : fileLabel()});
    }
  };
  // Outside the full scope .tarv.json isn't opened, so a broken one can't make a narrower listing
  // fail.
  const auto project = scope == ListScope::all ? readProject(workspace) : json::Value();
  if (!project) return std::unexpected(UnreadableSettings{project.error(), ".tarv.json"});

  add(*project, Source::project);
  if (scope != ListScope::workspace) add(*global, Source::global);
  const json::Value* workspaces = global->find("workspaces");
  // Points into global, which must stay unchanged until the entry is listed.
  const json::Value* entry = workspaces ? findWorkspaceEntry(*workspaces, workspace, userHome) : nullptr;
  if (entry && scope != ListScope::global) add(*entry, Source::workspace);
  if (scope == ListScope::all) listOverrides(out.entries);
  addUnknown(*global, false);
  addUnknown(*project, true);
  return out;
}

}  // namespace tarv::settings
