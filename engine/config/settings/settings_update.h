// The one road by which the engine changes settings.json: locked, checked, backed up, replaced whole.
#pragma once

#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "engine/base/files/home.h"
#include "engine/base/json/json.h"
#include "engine/config/values/permission_types.h"

namespace tarv {

// Settings of the user, by dotted key path: {"models.codex", "m"}, {"sound.max", true}, {"shortcuts.ctrl+1",
// "/fast"}. What is set here disappears from the workspaces' entries, so that it counts everywhere.
struct UserPatch {
  std::vector<json::Member> set;
  std::vector<std::string> unset;
};

struct WorkspaceDirectoryPatch {
  enum class Operation : std::uint8_t { add, remove, clear };
  std::string workspace;
  Operation operation;
  std::string directory;  // absolute
};

struct PermissionPatch {
  enum class Operation : std::uint8_t { set, remove, removeClass };
  enum class Class : std::uint8_t { all, commands, tools, browsing, fetching };
  std::optional<std::string> workspace;  // nothing: the user's own rules
  Operation operation;
  std::string permission;  // "bash"
  std::string pattern;
  RuleAction action = RuleAction::ask;
  Class ruleClass = Class::all;  // for removeClass
};

// Which servers of the project's .mcp.json may start.
struct ProjectMcpPatch {
  enum class Operation : std::uint8_t { approve, reject, approveAll, withdrawApproveAll, reset };
  std::string workspace;
  Operation operation;
  std::string server;  // to approve or reject
  std::string digest;  // of the entry that is approved
};

// A custom connection, added or replaced; without a definition it is removed with its model, and when it was
// the one in use, the next one is.
struct ConnectionPatch {
  std::string name;
  std::optional<json::Value> definition;
};

using SettingsPatch =
    std::variant<UserPatch, WorkspaceDirectoryPatch, PermissionPatch, ProjectMcpPatch, ConnectionPatch>;

struct SettingsUpdateResult {
  bool committed = false;              // false: everything was so already, and the file was not touched
  std::uint64_t movedPreferences = 0;  // taken out of workspaces' entries
  std::uint64_t touchedWorkspaces = 0;
  std::vector<std::string> snapshots;  // paths of copies made before preferences were moved
  std::uint64_t removedRules = 0;
  bool droppedApprovals = false;  // a reset found some
};

namespace settings {

// `home` is opened to own. On any error but SettingsCommitIndeterminate (the new file stands, but may not
// survive a power cut) the file is as it was. Errors:
//   SettingsStoreUnavailable, SettingsLockBusy (another tarv saves), SettingsLockUnsupported;
//   what parseDefinition refuses a connection with;
//   InvalidDurableField and InvalidSettingsFormat for a patch that breaks a rule, or a file that is no
//   settings object (a copy of it is kept in `backups`); ShortcutsMalformed, ShortcutOccupied,
//   ShortcutInvalid; SettingsPrimaryTooLarge and SettingsTooLarge, before and after the change;
//   SettingsMigrationSnapshotFailed; SettingsConcurrentModification (somebody else kept writing),
//   SettingsCommitFailed.
Result<SettingsUpdateResult> applyPatch(const HomeDir& home, const SettingsPatch& patch);

}  // namespace settings
}  // namespace tarv
