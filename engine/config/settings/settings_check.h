// What tarv may write into settings.json: nothing that it would refuse to read.
#pragma once

#include "engine/config/settings/settings_update.h"

namespace tarv::settings {

// What a patch must keep to before anything is read. Errors: InvalidDurableField, InvalidSettingsFormat.
Result<> checkPatch(const SettingsPatch& patch);

// Whether the keys that tarv writes hold what it would read back. Error: InvalidSettingsFormat.
Result<> checkDocument(const json::Value& document, bool workspaceEntry);

}  // namespace tarv::settings
