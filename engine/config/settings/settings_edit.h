// Changes a parsed settings.json as a patch says. Whoever calls this writes the result, or throws it away.
#pragma once

#include "engine/config/settings/settings_update.h"

namespace tarv::settings {

struct EditReport {
  std::vector<std::string_view> movedPreferences;  // by the names of their snapshots, each once
  std::uint64_t movedCount = 0;
  std::uint64_t touchedWorkspaces = 0;
  std::uint64_t removedRules = 0;
  bool droppedApprovals = false;
};

// Keeps the order of the keys; new ones come last. After an error the document is half changed.
Result<EditReport> applyToDocument(json::Value& document, const SettingsPatch& patch);

// The workspace's entry, made when missing. Error: InvalidSettingsFormat.
Result<json::Value*> workspaceEntry(json::Value& document, std::string_view workspace);

}  // namespace tarv::settings
