// What the desktop changes in settings.json: the engine's own writer does it, locked, checked and with a copy
// of what stood there before.
#pragma once

#include "engine/config/settings/settings_update.h"
#include "src/text/outcome.h"

namespace tarv::config {

Outcome<> change_settings(const SettingsPatch& patch);

// Adds a connection under `providers`, or replaces it. Refuses what the engine would, with its reason.
Outcome<> store_connection(std::string_view name, json::Value definition);

// Brings connections up to date that an older Tarv wrote, or one that stood in another place.
void repair_connections();

}  // namespace tarv::config
