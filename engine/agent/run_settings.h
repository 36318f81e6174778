// Everything that a run takes from the user's settings and the environment, its model and its credential
// included.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "engine/agent/turn/turn_host.h"
#include "engine/auth/credentials.h"
#include "engine/config/settings/run_flags.h"
#include "engine/config/settings/settings.h"
#include "engine/conversation/provider.h"
#include "engine/mods/profiles/limits.h"

namespace tarv {

// What the command line asks of a run; it stands above settings and environment.
struct RunRequest : AgentRunFlags {
  std::string workspace = ".";
  std::vector<ContextLimitArgument> contextLimits;
  std::vector<ToolPlacementArgument> toolPlacements;
  Settings overrides;               // of --config
  std::uint64_t maxAgentSteps = 0;  // when neither settings nor environment say; 0: no limit

  std::vector<SettingsNotice>* notices = nullptr;  // takes them when the load fails
  std::string* problem = nullptr;                  // takes the words of an error that has some of its own

  bool needsModel = true;       // else a run without one has an empty model id
  bool offline = false;         // no credential is renewed over the network
  bool needsCredential = true;  // else none is looked for; without both, no mistake in the provider counts

  // What a session ran with last stands below the flags and above everything else.
  void goOnWith(const SessionBinding& last);
};

struct LoadedSettings : PlainSettings {
  std::string workspace;  // absolute, without links
  std::optional<std::string> userHome;

  ModelRef model;
  ProvenanceLayer modelSource = ProvenanceLayer::none;  // which settings layer named it; none for a default
  std::optional<std::string> savedModel;         // of the provider: what a run uses that is not told another
  std::optional<ConfiguredProvider> connection;  // when the provider is a custom one
  CredentialResolution credential;
  std::optional<CredentialKind> credentialSource;  // the user's choice
  std::optional<std::string>
      missingCredential;  // one was looked for in vain: the sentence that says what to do

  ReasoningEffort effort;
  bool fastMode = false;
  bool ultrafastMode = false;
  std::vector<std::string> providerOrder;
  bool providerStrict = false;
  FirstCallToolChoice firstCallToolChoice = FirstCallToolChoice::automatic;

  std::optional<Profile> profile;  // that the user has chosen
  profiles::Limits limits;         // of the profile, and of those of the agents that started this one

  PermissionMode permissionMode = PermissionMode::automatic;
  bool fullAccessConfirmed = false;
  std::vector<PermissionRule>
      permissionRules;  // the workspace's own, if it has any, in place of the general ones
  std::uint64_t maxAgentSteps = 0;
  std::uint64_t maxToolResultBytes = 32768;
  std::uint8_t autoCompactPercent = 65;
  ContextLimitTable contextLimits = contextLimits::defaults();
  ToolPlacements toolPlacements;
  bool projectInstructions = true;
  bool projectsOwnInstructions = true;             // else only the user's
  std::vector<std::string> additionalDirectories;  // as saved; workspace_dirs.h resolves them
  std::vector<std::string> skillSymlinkAuthorities;

  std::vector<ShortcutBinding> shortcuts;
  UpdateChannel updateChannel = UpdateChannel::stable;

  std::vector<SettingsNotice> notices;
};

namespace run {

// Errors: those of parseSettings, profiles::load, resolveStartModel and resolveCredential; a missing
// credential is none.
Result<LoadedSettings> loadCommandSettings(const RunRequest& request);
// TurnHost::refreshCredential for a run with these settings, which keep what it finds: the user's
// environment, a sign-in elsewhere or the provider may have another secret by now. Nothing when there is
// none.
Result<std::optional<Credential>> renewCredential(LoadedSettings& settings, CredentialKind kind,
                                                  CredentialRefresh mode, const CancelToken& cancel);

}  // namespace run
}  // namespace tarv
