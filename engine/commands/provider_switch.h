// Makes a provider the one that new chats use, once it has shown that it answers.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "engine/commands/command.h"
#include "engine/config/settings/settings.h"
#include "engine/providers/backend.h"

namespace tarv {

struct SwitchRequest {
  ProviderRef target;
  // Set by `tarv login`: what the user has just signed in with. Runs use it from then on.
  std::optional<CredentialKind> signedInWith;
  CancelToken cancel;
};

struct SwitchOutcome {
  bool inEffect = false;  // else the user has been told why
  std::string notice;     // after a sign-in that changed the provider: how to go back
};

namespace commands {

// Tells the user what came of it; after a sign-in only what went wrong. Error: ConfiguredModelNotSelected,
// Cancelled, and those of the output.
Result<SwitchOutcome> switchProvider(const CommandCall& call, const SwitchRequest& request);

// The settings as a command sees them that chooses a provider itself.
Result<SettingsLoadResult> loadForSwitch();
// Runs use this credential from now on, whichever others there are. False: it could not be saved, and the
// user knows.
Result<bool> rememberCredential(const CommandCall& call, CredentialKind kind);
// Saves the choice, with the model that the provider keeps or begins with. False: the user has been told.
Result<SwitchOutcome> saveChoice(const CommandCall& call, const SwitchRequest& request,
                                 const SettingsLoadResult& settings, const std::vector<ModelEntry>& models);

}  // namespace commands

}  // namespace tarv
