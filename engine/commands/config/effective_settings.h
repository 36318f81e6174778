// The values that tarv really uses: of several files, the environment and its own defaults, the one that
// holds.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "engine/agent/run_settings.h"
#include "engine/config/settings/settings_listing.h"

namespace tarv::config_cli {

struct EffectiveEntry {
  std::string path;
  json::Value value;
  const SettingsEntry* origin = nullptr;  // among the listed ones; null pointer for a default
};

// The key, or all that stand below it: first the listed ones in their order, then those that only have a
// default. Without the settings of a run each is as the last listed entry says.
std::vector<EffectiveEntry> effectiveEntries(const std::vector<SettingsEntry>& listed, std::string_view key,
                                             const LoadedSettings* run);

}  // namespace tarv::config_cli
