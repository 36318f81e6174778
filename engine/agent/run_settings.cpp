/*
 * Settles what a run works with by laying flags, environment, profile and saved settings over one
 * another. load does this in a fixed order: profile, settings file, provider, model, the remaining
 * options, then the credential, since the later steps read what the earlier ones put into the
 * result. loadCommandSettings wraps it so that the notices reach the caller on success and on
 * failure. goOnWith fills the gaps of a request from an earlier session before the load, and
 * renewCredential replaces the secret of settings already loaded.
 */
#include "engine/agent/run_settings.h"

#include "engine/base/text/url.h"
#include "engine/net/url.h"

#include "engine/auth/credential_check.h"
#include "engine/auth/status.h"
#include "engine/base/files/paths.h"
#include "engine/base/system/clock.h"
#include "engine/base/system/env.h"
#include "engine/config/connections/models.h"
#include "engine/config/settings/env.h"
#include "engine/mods/profiles/find.h"

namespace tarv {
namespace {

// The first of the places that says something, else what stands there already.
template <class T, class... More>
void choose(T& out, const std::optional<T>& first, const More&... more) {
  if (first) {
    out = *first;
  } else if constexpr (sizeof...(more) > 0) {
    choose(out, more...);
  }
}

// An invalid override counts as none: the load has told the user already.
template <class T>
std::optional<T> valid(Result<std::optional<T>> reading) {
  return reading ? std::move(*reading) : std::nullopt;
}

// Needs out.profile to be settled, because the profile's permission mode and effort rank between
// the flags and the saved settings.
void applyOptions(LoadedSettings& out, const Settings& settings, const RunRequest& request,
                  std::optional<bool> ultrafastOverride) {
  // Has to come first: it overwrites the whole PlainSettings part, the sound choices included,
  // which the end of this function changes again.
  static_cast<PlainSettings&>(out) = settings;
  const Profile profile = out.profile.value_or(Profile());
  choose(out.permissionMode, request.permissionMode, valid(settings::envPermissionMode()),
         profile.permissionMode, settings.permissionMode);
  // The lowest choice is written first, because choose leaves the value alone when no source has
  // one. With 0 here, no override, 9 in the environment and 5 saved, the result is 9.
  out.maxAgentSteps = request.maxAgentSteps;
  choose(out.maxAgentSteps, request.overrides.maxAgentSteps, valid(settings::envMaxAgentSteps()),
         settings.maxAgentSteps);
  // The overrides are already laid over settings by now. Naming them again in front lifts them
  // above the environment, which would otherwise win over them.
  choose(out.autoCompactPercent, request.overrides.autoCompactPercent,
         valid(settings::envAutoCompactPercent()), settings.autoCompactPercent);
  choose(out.maxToolResultBytes, settings.maxToolResultBytes);
  out.fullAccessConfirmed = settings.yoloAcknowledged;
  choose(out.effort, request.effort, profile.effort, settings.effort);
  out.fastMode = request.fastMode.value_or(settings.fastMode);
  choose(out.ultrafastMode, request.ultrafastMode, ultrafastOverride, settings.ultrafastMode.chosen);
  choose(out.providerOrder, request.providerOrder, settings.providerOrder);
  out.providerStrict = request.providerStrict.value_or(settings.providerStrict);
  choose(out.firstCallToolChoice, settings.firstCallToolChoice);
  out.projectInstructions = settings.context;
  out.projectsOwnInstructions = settings.projectContext;
  choose(out.skillSymlinkAuthorities, settings.skillSymlinkAuthorities);

  for (std::size_t i = 0; i < out.contextLimits.size(); ++i)
    choose(out.contextLimits[i], settings.contextLimits[i]);
  // Applied after the saved limits, so an argument replaces the saved value of its kind.
  for (const ContextLimitArgument& limit : request.contextLimits)
    contextLimits::apply(out.contextLimits, limit);
  out.toolPlacements = settings.toolPlacement;
  // For a tool that is named twice the last placement stands.
  for (const ToolPlacementArgument& moved : request.toolPlacements) {
    out.toolPlacements[moved.tool] = moved.word.placement;
  }

  choose(out.shortcuts, settings.shortcuts);
  choose(out.updateChannel, settings.updateChannel);
  // The variable decides all three choices at once: off gives false, false, false; on gives true,
  // true, false; max gives true, true, true. So "on" also takes back a saved max.
  if (const auto sound = settings::envSound()) {
    out.soundTurnEnd.chosen = out.soundAttentionRequired.chosen = *sound != settings::SoundOverride::off;
    out.soundMax.chosen = *sound == settings::SoundOverride::max;
  }
}

// Whether requests would go another way than the user's variables say.
bool goesAstray(const LoadedSettings& out, const std::vector<SettingsNotice>& notices) {
  // A proxy that can't be used doesn't matter when the connection's host is loopback. A refused
  // gateway address matters only to a run that uses the gateway.
  const auto address = out.connection ? url::splitUrl(out.connection->baseUrl) : url::splitUrl("");
  const bool local = address && net::hostIsLoopback(address->host);
  return std::ranges::any_of(notices, [&](const SettingsNotice& notice) {
    return (notice.kind == SettingsNoticeKind::unsupportedProxy && !local) ||
           (notice.kind == SettingsNoticeKind::refusedGatewayBaseUrl &&
            out.model.provider.kind == ProviderKind::gateway);
  });
}

// The order is the flag, TARV_MODEL, the profile, then the saved model. modelSource is set for the
// environment and the saved model only; a model from a flag or a profile leaves it at none.
Result<> chooseModel(LoadedSettings& out, const SettingsLoadResult& loaded, const RunRequest& request) {
  // Looked up even when another model wins, because savedModel reports it. A failure is held back
  // until no other place names a model, and then counts only if the run needs one; otherwise the
  // model id stays as it is.
  const auto saved = connections::resolveStartModel(loaded.settings, out.model.provider);
  if (saved) out.savedModel = *saved;
  if (request.model) {
    out.model.model = *request.model;
    return {};
  }
  if (const auto model = settings::envText("TARV_MODEL")) {
    out.model.model = *model;
    out.modelSource = ProvenanceLayer::environment;
    return {};
  }
  if (out.profile && out.profile->model) {
    out.model.model = *out.profile->model;
  } else if (saved) {
    out.model.model = *saved;
    out.modelSource = loaded.provenance.ofModel(base::providerName(out.model.provider));
  } else if (request.needsModel) {
    return fail(saved.error());
  }
  return {};
}

Result<> chooseProfile(LoadedSettings& out, const RunRequest& request) {
  if (!request.profile) return {};
  auto profile = profiles::load(profiles::sourcesOf(out.userHome, out.workspace), *request.profile);
  if (!profile) {
    // The words of the error go out through the pointer, since the result carries just the code.
    if (request.problem) *request.problem = std::move(profile.error().text);
    return fail(profile.error().code);
  }
  // Has to read the profile before the next line moves it away.
  out.limits.add(*profile);
  out.profile = std::move(*profile);
  return {};
}

// loaded belongs to the caller, so that what it has gathered is still there when a step in here
// fails.
Result<LoadedSettings> load(const RunRequest& request, SettingsLoadResult& loaded) {
  LoadedSettings out;
  out.workspace = TRY(fs::realPath(request.workspace));
  out.userHome = env::homeDir();
  TRY(chooseProfile(out, request));
  const bool needsProvider = request.needsModel || request.needsCredential;
  // If parsing fails, nothing is assigned to loaded, and the notices still get out through the
  // pointer. A mistake in the saved provider is ignored when a flag names another one or the run
  // needs neither model nor credential.
  loaded = TRY(settings::parseSettings({.userHome = out.userHome,
                                        .workspace = out.workspace,
                                        .ignoreProviderSelection = request.provider || !needsProvider,
                                        .notices = &loaded.notices}));
  // Before the provider is read, so that a provider among the overrides counts.
  loaded.settings.overlay(request.overrides);
  out.model.provider = request.provider ? TRY(loaded.resolveProvider(*request.provider)) : loaded.provider();
  if (const ConfiguredProvider* connection = loaded.connectionOf(out.model.provider))
    out.connection = *connection;
  // Stands before the credential lookup, so a run whose requests would go astray ends without one.
  if (needsProvider && goesAstray(out, loaded.notices)) return fail(Error::RefusedConfigSetting);
  TRY(chooseModel(out, loaded, request));
  applyOptions(out, loaded.settings, request, loaded.ultrafastOverride);
  // The two sets are never merged. A workspace set that is present but empty still replaces the
  // general rules.
  out.permissionRules = std::move(loaded.workspaceRules).value_or(std::move(loaded.globalRules));
  out.additionalDirectories = std::move(loaded.additionalDirectories);
  out.credentialSource = loaded.settings.credentialSource;
  if (request.needsCredential) {
    const CredentialRequest wanted{.provider = out.model.provider,
                                   .connection = out.connection ? &*out.connection : nullptr,
                                   .selected = loaded.settings.credentialSource,
                                   .allowRefresh = !request.offline};
    out.credential = TRY(auth::resolveCredential(wanted));
    std::optional<Credential>& found = out.credential.credential;
    // Without the network an expired sign-in stays: it can be renewed later.
    const std::int64_t now = request.offline ? 0 : clock::nowMs();
    if (found && !auth::isUsable(*found, wanted.provider.kind, now)) found.reset();
    // After the reset above, so that a credential that was found but can't be used is described as
    // missing too.
    out.missingCredential = auth::describeMissingCredential(wanted, out.credential);
  }
  return out;
}

}  // namespace

void RunRequest::goOnWith(const SessionBinding& last) {
  // A flag only names its provider.
  const bool sameProvider =
      !provider || base::providerName(*provider) == base::providerName(last.model.provider);
  // sameProvider has to be worked out before this line, which would make it true for every
  // request. A session on one provider continued with a flag for another keeps its effort and
  // speed but not its model, which belongs to the old provider.
  if (!provider) provider = last.model.provider;
  if (!model && sameProvider && !last.model.model.empty()) model = last.model.model;
  if (!effort) effort = last.effort;
  if (!fastMode) fastMode = last.fast;
  if (!ultrafastMode) ultrafastMode = last.ultrafast;
}

// The notices go to exactly one place: into the settings when the load succeeds, else to
// request.notices if the caller gave one.
Result<LoadedSettings> run::loadCommandSettings(const RunRequest& request) {
  SettingsLoadResult loaded;
  auto out = load(request, loaded);
  if (out) {
    out->notices = std::move(loaded.notices);
  } else if (request.notices) {
    *request.notices = std::move(loaded.notices);
  }
  return out;
}

// A sign-in that is in use is renewed; in the other cases the credential is looked up afresh for
// the kind asked for. If either fails, the error is returned and the settings keep the old secret.
Result<std::optional<Credential>> run::renewCredential(LoadedSettings& settings, CredentialKind kind,
                                                       CredentialRefresh mode, const CancelToken& cancel) {
  std::optional<Credential>& used = settings.credential.credential;
  std::optional<Credential> now;
  if (used && auth::isSignIn(kind)) {
    const RefreshMode refresh = mode == CredentialRefresh::force    ? RefreshMode::replaceRejected
                                : mode == CredentialRefresh::stored ? RefreshMode::stored
                                                                    : RefreshMode::ifNeeded;
    // The present secret is passed as the rejected one, so the renewal can tell it from a newer
    // one.
    now = TRY(auth::renewCredential(*used, {.mode = refresh, .rejected = used->secret, .cancel = cancel}));
  } else {
    const auto& connection = settings.connection;
    now = TRY(auth::resolveCredential({.provider = settings.model.provider,
                                       .connection = connection ? &*connection : nullptr,
                                       .selected = kind,
                                       .cancel = cancel}))
              .credential;
  }
  // The same secret again counts as nothing found, so a caller isn't handed back what it already
  // had. A new one is stored first, and the next call compares with that.
  if (!now || (used && now->secret == used->secret)) return std::nullopt;
  used = now;
  return now;
}

}  // namespace tarv
