/*
 * Passes changes of the settings to the engine's writer and turns its errors into sentences for
 * the user. store_connection checks its patch first, for a precise reason, and then takes the same
 * path as other changes.
 */
#include "src/config/connections.h"

#include "engine/base/system/env.h"
#include "engine/config/connections/provider_errors.h"
#include "engine/config/settings/settings_check.h"

namespace tarv::config {

Outcome<> change_settings(const SettingsPatch& patch) {
  const auto home = HomeDir::open(env::homeDir().value_or(""), HomeDir::Access::own);
  if (!home)
    return told(i18n::tr_args("The settings can't be saved: {error}", {{"error", reason_of(home.error())}}));
  const auto changed = settings::applyPatch(*home, patch);
  if (changed) return {};
  // The first two cases tell the user what to do; the others only carry the reason.
  switch (changed.error()) {
    case Error::SettingsLockBusy:
      return told("Another Tarv is saving settings. Try again.");
    case Error::InvalidSettingsFormat:
      return told("settings.json has a mistake that must be mended first. Tarv left the file as it is.");
    default:
      return told(
          i18n::tr_args("The settings can't be saved: {error}", {{"error", errorMessage(changed.error())}}));
  }
}

Outcome<> store_connection(std::string_view name, json::Value definition) {
  ConnectionPatch patch{.name = std::string(name), .definition = std::move(definition)};
  if (const auto checked = settings::checkPatch(patch); !checked) {
    // The explanation is drawn from a settings object that holds this connection alone. When there
    // is none for the error, its general message is used.
    const json::Value alone = json::Object{{"providers", json::Object{{patch.name, *patch.definition}}}};
    return told(connections::describeRefusal(alone, checked.error()).value_or(errorMessage(checked.error())));
  }
  return change_settings(patch);
}

}  // namespace tarv::config
