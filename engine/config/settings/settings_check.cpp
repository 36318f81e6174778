/*
 * Tests a patch by itself, before it is applied to a document. checkPatch sends each kind of patch
 * to its own `check`; for the user's settings and for connections, that wraps the new value in a
 * small object and runs the parser for such settings on it, so the rules for writing follow those
 * for reading. checkDirectories instead looks at a finished workspace entry.
 */
#include "engine/config/settings/settings_check.h"

#include <algorithm>
#include <set>

#include "engine/base/text/utf8.h"
#include "engine/config/connections/provider_definition.h"
#include "engine/config/settings/settings_keys.h"
#include "engine/config/settings/settings_object.h"
#include "engine/config/values/shortcuts.h"
#include "engine/config/values/theme_value.h"
#include "engine/config/values/workspace_dirs.h"

namespace tarv::settings {
namespace {

// Whether the reader of settings takes this one key.
bool isReadable(std::string_view key, const json::Value& value) {
  return parseObject(json::Object{{std::string(key), value}}, SettingsSource::user).has_value();
}

// At most 16 absolute paths, each once.
bool isDirectoryList(const json::Value& value) {
  const json::Array* items = value.array();
  if (!items || items->size() > workspaceDirs::mostDirectories) return false;
  // The views point into the items, which outlive the set. A repeated text fails the insert, so
  // `["/a", "/a"]` is refused, while an empty list passes.
  std::set<std::string_view> texts;
  return std::ranges::all_of(*items, [&](const json::Value& item) {
    return item.string() && workspaceDirs::isDirectoryText(*item.string()) &&
           texts.insert(*item.string()).second;
  });
}

Result<> check(const UserPatch& patch) {
  for (const json::Member& member : patch.set) {
    const auto [head, rest] = splitKeyPath(member.key);
    const SettingsKey* key = findKey(head);
    const bool map = head == "models" || head == "tool_placement" || head == "shortcuts";
    // A map, or a key with sub-keys, needs something after its head, and a plain key must have
    // nothing there: `models` alone is refused, and so is `theme.x`.
    const bool named = key && (map || !key->subKeys.empty()) == !rest.empty();
    const bool wrongKind = key && key->kind == SettingsValueKind::switches && !member.value.boolean();
    if (!named || wrongKind || checkKeyPath(member.key) || (key->keyedMap && !map) || key->workspaceOnly) {
      return fail(Error::InvalidSettingsFormat);
    }
    // Rebuilds the nesting the reader expects: `models.gateway` becomes an object with the one
    // member `gateway`, which isReadable then puts under `models`.
    json::Value value =
        rest.empty() ? member.value : json::Value(json::Object{{std::string(rest), member.value}});
    if (head == "shortcuts" ? !shortcuts::parse(value) : !isReadable(head, value)) {
      return fail(Error::InvalidSettingsFormat);
    }
    if (head == "theme") {
      // Reading the string without a test relies on isReadable having refused other kinds. A named
      // theme must also be a known one.
      const auto theme = values::parseTheme(*value.string());
      if (!theme || (theme->kind == ThemeValue::Kind::named && !values::isThemeName(theme->name))) {
        return fail(Error::InvalidSettingsFormat);
      }
    }
  }
  for (const std::string& written : patch.unset) {
    const std::string path = matchKnownKey(written);
    const auto [head, rest] = splitKeyPath(path);
    if (checkKeyPath(path)) return fail(Error::InvalidSettingsFormat);
    const SettingsKey* key = findKey(head);
    if (!rest.empty() && key->keyedMap && head != "shortcuts" && !parseToolPlacementKey(path))
      return fail(Error::InvalidSettingsFormat);
  }
  return {};
}

bool isWorkspaceKey(std::string_view path) {
  return workspaceDirs::isDirectoryText(path);
}

Result<> check(const WorkspaceDirectoryPatch& patch) {
  // Clearing needs no folder, so the field is not looked at then.
  const bool named = patch.operation == WorkspaceDirectoryPatch::Operation::clear ||
                     workspaceDirs::isDirectoryText(patch.directory);
  return isWorkspaceKey(patch.workspace) && named ? Result<>() : fail(Error::InvalidDurableField);
}

Result<> check(const PermissionPatch& patch) {
  return !patch.workspace || isWorkspaceKey(*patch.workspace) ? Result<>() : fail(Error::InvalidDurableField);
}

Result<> check(const ProjectMcpPatch& patch) {
  // Relies on the order of the enum: the operations that name a server must come no later than
  // `reject`.
  const bool namesServer = patch.operation <= ProjectMcpPatch::Operation::reject;
  const bool named = !namesServer || (!patch.server.empty() && patch.server.size() <= 1024 &&
                                      text::isValidUtf8(patch.server));
  return isWorkspaceKey(patch.workspace) && named ? Result<>() : fail(Error::InvalidDurableField);
}

Result<> check(const ConnectionPatch& patch) {
  // Without a definition the patch removes a connection, and there is nothing to parse.
  if (!patch.definition) return {};
  ConfigPath path;
  const json::Value alone = json::Object{{patch.name, *patch.definition}};
  TRY(connections::parseObject(alone, nullptr, path));
  return {};
}

}  // namespace

Result<> checkPatch(const SettingsPatch& patch) {
  return std::visit([](const auto& kind) { return check(kind); }, patch);
}

Result<> checkDirectories(const json::Value& workspaceEntry) {
  const json::Value* directories = workspaceEntry.find("additional_directories");
  return !directories || isDirectoryList(*directories) ? Result<>() : fail(Error::InvalidSettingsFormat);
}

}  // namespace tarv::settings
