// Changes the saved additional folders of a workspace.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "engine/config/settings/settings_notice.h"
#include "engine/config/settings/settings_update.h"
#include "engine/config/values/workspace_dirs.h"

namespace tarv::workspace {

using Operation = WorkspaceDirectoryPatch::Operation;

struct State {
  std::string primary;
  WorkspaceDirectories directories;
  std::vector<SettingsNotice> notices;
};
Result<State> load();

struct Change {
  std::string_view word;  // "add"
  Operation operation;
  std::string_view path;  // as typed; of add and remove
};

struct Outcome {
  State now;
  bool savedChanged = false;
  bool runtimeChanged = false;  // other folders are open to a run now
  std::string uncertain;        // the new file may not survive a power cut: what it says now
};

// Errors: those of workspaceDirs::resolveExisting and of the settings' update; TooManyDirectories,
// UnknownAdditionalDirectory; InvalidSettingsFormat when the saved list still can't be used.
Result<Outcome> apply(const State& before, const Change& change);

}  // namespace tarv::workspace
