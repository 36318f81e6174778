// What a run works with: its settings, and what they open.
#pragma once

#include "engine/agent/run_settings.h"
#include "engine/auth/command_auth.h"
#include "engine/conversation/provider.h"
#include "engine/providers/catalog.h"

namespace tarv {

namespace hooks {
class Registry;
}

struct RunBase {
  LoadedSettings settings;
  std::vector<std::string> addedFolders;  // beside the workspace
  CommandAuth tokens;
  std::shared_ptr<ProviderBackend> provider;
  ModelCatalog catalog;
  std::atomic<std::shared_ptr<hooks::Registry>> hooks;  // once they were opened

  // The folders of the settings and those of the command line. Errors: those of workspaceDirs::build.
  Result<> openFolders(std::span<const std::string> addDirs, bool noSavedDirs);
  // After the settings' provider was set. Error: AgentStreamProviderUnavailable.
  Result<> openProvider();

  // The user's hooks as they are now; null where none shall run. On any thread.
  std::shared_ptr<hooks::Registry> openHooks();

  SessionBinding binding() const;
  // Custom connections say themselves what their models can do; a list would cost a request.
  bool listsModels() const { return settings.model.provider.kind != ProviderKind::custom; }
  // What is known of a model by now; with `wait` the provider's list is waited for a moment.
  Result<ModelCapabilities> modelInfo(std::string_view model, bool wait);
  ModelListRequest listRequest(CancelToken cancel = {}) const;
};

}  // namespace tarv
