/*
 * Opens what the settings of a run name: the added folders, the provider, the hooks and the list
 * of models. The settings must be complete first, and the provider open before modelInfo is asked,
 * which uses it without a check. Hooks are opened at the first request and shared afterwards.
 */
#include "engine/run/run_base.h"

#include "engine/base/system/env.h"
#include "engine/config/connections/gateway_endpoint.h"
#include "engine/config/connections/models.h"
#include "engine/config/values/workspace_dirs.h"
#include "engine/hooks/registry.h"
#include "engine/net/http.h"
#include "engine/providers/open_backend.h"

namespace tarv {

Result<> RunBase::openFolders(std::span<const std::string> addDirs, bool noSavedDirs) {
  const auto folders =
      TRY(workspaceDirs::build(settings.workspace, settings.additionalDirectories, addDirs, noSavedDirs));
  // Cleared only after the build succeeded, so an error leaves the former folders in place.
  addedFolders.clear();
  for (const auto& folder : folders.entries) {
    if (folder.active) addedFolders.push_back(folder.path);
  }
  return {};
}

Result<> RunBase::openProvider() {
  // Starts before the backend is opened, so that connecting can overlap with that work.
  if (!env::get("TARV_BENCH"))
    net::warmUp(settings.connection ? settings.connection->baseUrl : connections::gatewayBaseUrl());
  provider = TRY(providers::openBackend(settings.model.provider, settings.connection, &tokens));
  return {};
}

std::shared_ptr<hooks::Registry> RunBase::openHooks() {
  if (!settings.experimentalHooks) return nullptr;
  auto open = hooks.load();
  if (open && open->workspace() == settings.workspace) {
    open->reloadIfChanged();
    return open;
  }
  auto opened = std::make_shared<hooks::Registry>(settings.userHome, settings.workspace);
  // Another thread may have been faster; then its hooks are those of the session.
  return hooks.compare_exchange_strong(open, opened) ? opened : open;
}

SessionBinding RunBase::binding() const {
  return {settings.model, settings.effort, settings.fastMode, settings.ultrafastMode};
}

Result<ModelCapabilities> RunBase::modelInfo(std::string_view model, bool wait) {
  if (listsModels()) {
    // With `wait` an error of the list ends the call; a refresh in the background leaves the
    // answer to what is known already.
    if (wait)
      TRY(catalog.ensureFresh(provider, listRequest()));
    else
      catalog.refresh(provider, listRequest());
  }
  return connections::capabilitiesFor(catalog.models(), model, provider->capabilities(model));
}

ModelListRequest RunBase::listRequest(CancelToken cancel) const {
  const std::optional<Credential>& credential = settings.credential.credential;
  return {.credential = credential,
          .hostManaged = credential && credential->kind == CredentialKind::hostManaged,
          .control = {.cancel = std::move(cancel)}};
}

}  // namespace tarv
