// Loads the settings of a run: .tarv.json of the workspace, settings.json of the user, the workspace's entry
// in it, then the environment, each over the ones before. What cannot be used is left out and told in a
// notice.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "engine/config/settings/provenance.h"
#include "engine/config/settings/settings_notice.h"
#include "engine/config/settings/settings_object.h"

namespace tarv {

struct SettingsLoadResult {
  Settings settings;
  std::vector<SettingsNotice> notices;

  std::vector<PermissionRule> globalRules;
  // Nothing when the workspace's entry has none of its own.
  std::optional<std::vector<PermissionRule>> workspaceRules;

  // The workspace's saved folders as written; workspace_dirs.h resolves them.
  std::vector<std::string> additionalDirectories;

  Provenance provenance;
  std::optional<ProviderRef> fileProvider;  // what settings.json chose, whatever the environment says
  std::optional<bool> ultrafastOverride;    // TARV_ULTRAFAST
  bool homeSettingsUsable = false;
  // Why the custom connections could not be read; None when they could.
  Error connectionsError = Error::None;

  // The chosen provider; the gateway when nobody chose.
  ProviderRef provider() const { return settings.provider.value_or(ProviderRef()); }
  // Null pointer unless the provider is a custom connection of these settings.
  const ConfiguredProvider* connectionOf(const ProviderRef& provider) const;

  // The reference as settings::resolveSelection gives it, or what is wrong with the connections.
  Result<ProviderRef> resolveProvider(const ProviderRef& provider) const;
};

namespace settings {

struct LoadOptions {
  std::optional<std::string_view> userHome;        // without one neither home settings nor mods are read
  std::string_view workspace = ".";                // also the key of its entry in settings.json
  bool ignoreProviderSelection = false;            // for callers that choose the provider themselves
  shortcuts::CommandFilter mayRun;                 // which command lines shortcuts may run
  std::vector<SettingsNotice>* notices = nullptr;  // takes them when the load fails
};

// Errors: InvalidProviderValue (TARV_PROVIDER is no provider's name), UnknownConfiguredProvider (the chosen
// connection is in neither settings.json nor a mod).
Result<SettingsLoadResult> parseSettings(const LoadOptions& options);

}  // namespace settings

namespace settings {

// Finds a reference's connection and gives the reference its digest; built-in providers pass unchanged.
// Errors: UnknownConfiguredProvider; for a reference with a digest, ConfiguredProviderRemoved and
// ConfiguredProviderChanged.
Result<ProviderRef> resolveSelection(const ProviderRef& provider,
                                     const std::vector<ConfiguredProvider>& connections);

}  // namespace settings
}  // namespace tarv
