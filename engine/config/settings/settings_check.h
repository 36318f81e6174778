// What tarv may write into settings.json: nothing that it would refuse to read.
#pragma once

#include "engine/config/settings/settings_update.h"

namespace tarv::settings {

// What a patch must keep to before anything is read. Errors: InvalidDurableField, InvalidSettingsFormat.
Result<> checkPatch(const SettingsPatch& patch);

// Whether the folders of a workspace's entry can be read back. Error: InvalidSettingsFormat.
Result<> checkDirectories(const json::Value& workspaceEntry);

}  // namespace tarv::settings
