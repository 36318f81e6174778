/*
 * Changes which provider and model new chats use and saves that in the user's settings.
 * switchProvider runs a Switch, which loads the settings and takes one of two paths. A configured
 * connection offers the models its settings name, while a built-in provider needs a credential,
 * perhaps by signing in, and a model list from its backend. Both paths end in finish, which saves
 * through saveChoice. A refusal is told to the user and returned as an outcome not in effect;
 * errors go up to the caller.
 */
#include "engine/commands/provider_switch.h"

#include <fmt/format.h>

#include "engine/auth/status.h"
#include "engine/base/files/paths.h"
#include "engine/base/system/env.h"
#include "engine/base/system/trace.h"
#include "engine/base/text/display_text.h"
#include "engine/commands/earlier_sign_outs.h"
#include "engine/commands/terminal_sign_in.h"
#include "engine/config/connections/gateway_endpoint.h"
#include "engine/config/connections/models.h"
#include "engine/config/connections/provider_errors.h"
#include "engine/config/connections/provider_names.h"
#include "engine/config/settings/settings_update.h"
#include "engine/providers/open_backend.h"
#include "engine/providers/switch_failure.h"

namespace tarv::commands {
namespace {

// Used when the credential lookup gives no reason of its own.
std::string_view missingCredentialText(ProviderKind kind) {
  switch (kind) {
    case ProviderKind::codex:
      return "Codex credential is unavailable";
    case ProviderKind::grok:
      return "Grok credential is unavailable";
    case ProviderKind::google:
      return "configure a Google credential first: run tarv login google to use your Google AI Ultra plan, "
             "or, for a Gemini API key, run tarv login google --api-key or set GEMINI_API_KEY";
    default:
      return "configure a Gateway credential first";
  }
}

// "New chats now use Codex with gpt-5. To go back, run tarv provider gateway."
std::string switchNotice(const ProviderRef& before, const ProviderRef& now, std::string_view model) {
  // Choosing the same provider again gives an empty notice, even if the model changes, as there is
  // nothing to go back to.
  if (base::providerName(before) == base::providerName(now)) return {};
  return fmt::format("New chats now use {} with {}. To go back, run tarv provider {}.",
                     text::sanitized(connections::displayName(now)), text::sanitized(model),
                     text::sanitized(base::providerName(before)));
}

// Keeps references to the call and the request, so both must outlive it. run fills settings_
// before either path reads it.
class Switch {
 public:
  Switch(const CommandCall& call, const SwitchRequest& request) : call_(call), request_(request) {}

  Result<SwitchOutcome> run() {
    auto settings = loadForSwitch();
    if (!settings) {
      // The trace gets the error's name, while the user gets a sentence, a general one if the
      // error has no description.
      log::trace("provider", "settings not loaded: {}", errorName(settings.error()));
      return refuse(connections::describeConfigError(settings.error()).value_or("could not load settings"));
    }
    settings_ = std::move(*settings);
    if (request_.target.kind == ProviderKind::custom) return chooseConnection();
    return chooseBuiltIn();
  }

 private:
  Result<SwitchOutcome> refuse(std::string_view message) {
    TRY(tellFailure(call_, message));
    return SwitchOutcome{};
  }

  // A connection of the user's own is taken at its word: nothing is asked over the network.
  Result<SwitchOutcome> chooseConnection() {
    const auto resolved = settings_.resolveProvider(request_.target);
    if (!resolved) return refuse(connections::unknownProviderMessage(text::sanitized(request_.target.name)));
    const ConfiguredProvider* connection = settings_.connectionOf(*resolved);
    std::vector<ModelEntry> models;
    for (const ModelSpec& spec : connection->modelMetadata) {
      // An entry without an id can't be saved as a choice, so it is left out.
      if (!spec.id.empty()) models.push_back({.id = spec.id});
    }
    // The saved model goes first: with a and b in the metadata and c saved, the list is c, a, b.
    // It may then occur twice, which does no harm, as saveChoice only looks for a match or takes
    // the first.
    const std::string* saved = settings_.settings.modelFor(connection->name);
    if (saved) models.insert(models.begin(), {.id = *saved});
    if (models.empty()) return fail(Error::ConfiguredModelNotSelected);
    return finish(models);
  }

  Result<SwitchOutcome> chooseBuiltIn() {
    const ProviderKind kind = request_.target.kind;
    ModelListRequest list{.hostManaged = connections::hostManaged(), .control = {.cancel = request_.cancel}};
    // With a connection managed by the host no credential is looked up, and the model list is
    // requested without one.
    if (!list.hostManaged) {
      const auto& chosen = settings_.settings.credentialSource;
      // The credential the caller has just signed in with goes before the source saved in the
      // settings.
      const CredentialRequest wanted{.provider = request_.target,
                                     .selected = request_.signedInWith ? request_.signedInWith : chosen,
                                     .cancel = request_.cancel};
      auto found = TRY(auth::resolveCredential(wanted));
      // signIn returns no credential, so the same lookup runs again after it. If that finds
      // nothing either, the refusal below applies.
      if (!found.credential && maySignIn()) {
        if (!TRY(signIn())) return SwitchOutcome{};
        found = TRY(auth::resolveCredential(wanted));
      }
      if (!found.credential) {
        // The text stays in `reason` because refuse receives only a view of it.
        const auto reason = found.failure ? auth::describeMissingCredential(wanted, found) : std::nullopt;
        return refuse(reason ? std::string_view(*reason) : missingCredentialText(kind));
      }
      list.credential = std::move(found.credential);
    }
    // This comes after the credential check, so a selected provider without a credential is not
    // reported as fine, and before the model list, which is then not needed.
    if (isChosenAlready()) {
      TRY(output::writeLine(call_.out, fmt::format("{} is already selected.", connections::shortName(kind))));
      return SwitchOutcome{.inEffect = true};
    }
    const auto backend = providers::openBackend(request_.target);
    if (!backend) return refuse(fmt::format("{} model catalog is unavailable", connections::shortName(kind)));
    const auto models = (*backend)->listModels(list);
    // Cancelling can make the listing fail, so it is checked before that failure is described as a
    // problem with the provider.
    TRY(checkCancelled(request_.cancel));
    if (!models) {
      const auto credential = list.credential ? std::optional(list.credential->kind) : std::nullopt;
      return refuse(providers::describeSwitchFailure(request_.target, models.error(), credential,
                                                     providers::SwitchSurface::commandLine));
    }
    // saveChoice takes the first model when it finds no match, so an empty list must not get that
    // far.
    if (models->empty()) return refuse("target model catalog is empty");
    return finish(*models);
  }

  // Just Codex and Grok can be signed in to from here. A caller that names the credential it
  // signed in with is not sent through a second sign-in.
  bool maySignIn() const {
    const ProviderKind kind = request_.target.kind;
    return !request_.signedInWith && (kind == ProviderKind::codex || kind == ProviderKind::grok);
  }

  // False: it failed, and the user has been told.
  Result<bool> signIn() {
    const ProviderKind kind = request_.target.kind;
    TRY(login::revokeEarlierSignOuts(call_, kind, request_.cancel));
    const auto which = kind == ProviderKind::codex ? Subscription::codex : Subscription::grok;
    const auto signedIn = login::signInToSubscription(call_, which, request_.cancel);
    // Cancelling and a closed output go up as errors, without a failure text; other failures are
    // explained to the user and become false.
    if (!signedIn && (signedIn.error() == Error::Cancelled || signedIn.error() == Error::OutputReaderGone))
      return fail(signedIn.error());
    if (signedIn) {
      TRY(output::writeLine(call_.out, fmt::format("Signed in with {}.", connections::shortName(kind))));
    } else {
      TRY(tellFailure(call_, login::failureText(kind, signedIn.error())));
    }
    return signedIn.has_value();
  }

  // By what settings.json says: a variable that names the provider holds for this process only.
  bool isChosenAlready() const {
    // Without a provider in the file the default one is compared. A start model is needed too, or
    // the switch goes on to pick one. After a sign-in it also goes on, so that the credential
    // source gets saved.
    const ProviderKind saved = settings_.fileProvider.value_or(ProviderRef()).kind;
    return !request_.signedInWith && saved == request_.target.kind &&
           connections::resolveStartModel(settings_.settings, request_.target);
  }

  Result<SwitchOutcome> finish(const std::vector<ModelEntry>& models) {
    SwitchOutcome outcome = TRY(saveChoice(call_, request_, settings_, models));
    // After a sign-in the confirming line is left out, and the caller has the outcome to report
    // from.
    if (!outcome.inEffect || request_.signedInWith) return outcome;
    const ProviderRef& target = request_.target;
    const std::string name =
        target.kind == ProviderKind::custom ? target.name : std::string(connections::shortName(target.kind));
    TRY(output::writeLine(call_.out, fmt::format("Provider set to {}.", name)));
    return outcome;
  }

  const CommandCall& call_;
  const SwitchRequest& request_;
  SettingsLoadResult settings_;
};

// False: the user has been told that it could not be saved.
Result<bool> save(const CommandCall& call, const UserPatch& patch) {
  const auto userHome = env::homeDir();
  // Each step hands on the error of the one before, so a missing home, one that can't be opened
  // and a failed write all end in the same message; the trace tells them apart.
  const auto home = userHome ? HomeDir::open(*userHome, HomeDir::Access::own) : fail(Error::HomeNotSet);
  const auto saved = home ? settings::applyPatch(*home, patch) : fail(home.error());
  if (saved) return true;
  log::trace("provider", "choice not saved: {}", errorName(saved.error()));
  TRY(tellFailure(call, "failed to save provider selection"));
  return false;
}

}  // namespace

Result<SettingsLoadResult> loadForSwitch() {
  const auto userHome = env::homeDir();
  const std::string workspace = TRY(fs::realPath("."));
  // The current selection is about to be replaced, so parsing is told to ignore it.
  return settings::parseSettings(
      {.userHome = userHome, .workspace = workspace, .ignoreProviderSelection = true});
}

Result<SwitchOutcome> saveChoice(const CommandCall& call, const SwitchRequest& request,
                                 const SettingsLoadResult& settings, const std::vector<ModelEntry>& models) {
  // Needs at least one model. The start model is kept if it is listed, otherwise the first one is
  // taken: with a and b listed, b stays b, but c becomes a.
  const auto before = connections::resolveStartModel(settings.settings, request.target);
  const bool listed = before && std::ranges::find(models, *before, &ModelEntry::id) != models.end();
  const std::string model = listed ? *before : models.front().id;
  const std::string name(base::providerName(request.target));
  // Provider and model go into one patch; provider x with model m sets "provider" to x and
  // "models.x" to m. The credential source is added only after a sign-in and is otherwise left as
  // saved.
  UserPatch patch{.set = {{"provider", name}, {"models." + name, model}}};
  if (request.signedInWith)
    patch.set.push_back({"credential_source", credentialKindName(*request.signedInWith)});
  if (!TRY(save(call, patch))) return SwitchOutcome{};
  // These settings were loaded before the save, so they still name the earlier provider, which the
  // notice needs for the way back.
  const ProviderRef old = settings.fileProvider.value_or(ProviderRef());
  return SwitchOutcome{.inEffect = true, .notice = switchNotice(old, request.target, model)};
}

// Saves the credential source alone; provider and models stay as they are. As with save, false
// means the user has been told.
Result<bool> rememberCredential(const CommandCall& call, CredentialKind kind) {
  return save(call, {.set = {{"credential_source", credentialKindName(kind)}}});
}

Result<SwitchOutcome> switchProvider(const CommandCall& call, const SwitchRequest& request) {
  return Switch(call, request).run();
}

}  // namespace tarv::commands
