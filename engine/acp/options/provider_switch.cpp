/*
 * Moves a session to another provider in two stages. The first loads the settings, checks the
 * credential, opens the backend, loads the model list and picks a model, and any of these steps
 * can refuse while the session still works as before. The second stores the new binding and, once
 * that has succeeded, moves the prepared parts into the session. Model lists of built-in providers
 * are parked in `pickers.others` by kind while the session is elsewhere, so a return can reuse
 * them.
 */
#include "engine/acp/options/provider_switch.h"

#include <algorithm>

#include "engine/acp/options/change_hooks.h"
#include "engine/acp/options/session_settings.h"
#include "engine/acp/options/speed.h"
#include "engine/auth/credential_check.h"
#include "engine/config/connections/provider_errors.h"
#include "engine/providers/open_backend.h"
#include "engine/providers/switch_failure.h"

namespace tarv::acp {
namespace {

// These errors mean that the provider asked for doesn't match the settings, so they become a
// refusal of the params; others keep their own error.
bool isUnknownConnection(Error error) {
  return error == Error::UnknownConfiguredProvider || error == Error::ConfiguredProviderChanged ||
         error == Error::ConfiguredProviderRemoved;
}

std::expected<LoadedSettings, RpcError> settingsWith(const AcpServer& server, const ProviderRef& provider) {
  RunRequest request = server.options;
  request.workspace = server.session->settings.workspace;
  request.provider = provider;
  // A provider without a saved model must still load; `chooseModel` deals with that case later.
  request.needsModel = false;
  auto loaded = run::loadCommandSettings(request);
  if (loaded) return std::move(*loaded);
  if (isUnknownConnection(loaded.error()))
    return refuse(rpc::invalidParams, "Unknown or changed configured provider");
  return std::unexpected(RpcError(loaded.error()));
}

// Moves the credential out of `settings`, which must not be asked for it afterwards. There are
// three results: a failed check, no credential at all, which gives advice on signing in, and a
// usable one.
std::expected<Credential, RpcError> credentialFor(LoadedSettings& settings) {
  const ProviderKind kind = settings.model.provider.kind;
  auto found = auth::checkCredential(kind, std::move(settings.credential));
  if (!found) {
    auto words = connections::runFailureText(found.error());
    if (!words) return std::unexpected(RpcError(found.error()));
    return refuse(rpc::invalidRequest, std::move(*words));
  }
  if (!*found) return refuse(rpc::invalidRequest, std::string(signInAdvice(kind)));
  return std::move(**found);
}

// A custom connection takes the wanted model or else the saved one without looking at the list,
// which may be empty. A built-in provider refuses a wanted model that isn't listed, but passes
// over an unlisted saved one. With the list "openai/quick", "maker/plain" and neither wanted nor
// saved, the result is "openai/quick".
std::expected<std::string, RpcError> chooseModel(const LoadedSettings& settings,
                                                 const std::vector<ModelEntry>& models,
                                                 const std::optional<std::string>& wanted) {
  const auto isListed = [&](const std::string& id) {
    return std::ranges::find(models, id, &ModelEntry::id) != models.end();
  };
  const std::optional<std::string>& saved = settings.savedModel;
  if (settings.model.provider.kind == ProviderKind::custom) {
    if (wanted) return *wanted;
    if (saved) return *saved;
    return refuse(rpc::invalidRequest, "Configure a model for the selected provider");
  }
  if (wanted && !isListed(*wanted))
    return refuse(rpc::invalidParams, "Model is not available for the selected provider");
  if (wanted) return *wanted;
  // `front()` needs a list with entries; `loadModels` has refused an empty one for built-in
  // providers.
  return saved && isListed(*saved) ? *saved : models.front().id;
}

// The user waits for it with the picker open.
std::expected<void, RpcError> loadModels(ModelCatalog& catalog,
                                         const std::shared_ptr<ProviderBackend>& backend,
                                         const Credential& credential) {
  TRY(catalog.ensureFresh(backend, {.credential = credential}, std::chrono::seconds(15)));
  if (backend->provider().kind == ProviderKind::custom) return {};  // it may have none to tell
  const auto refuseFor = [&](const ModelListFailure& failure) {
    return refuse(rpc::invalidRequest,
                  providers::describeSwitchFailure(backend->provider(), failure, credential.kind,
                                                   providers::SwitchSurface::otherClient));
  };
  if (catalog.failure()) return refuseFor(*catalog.failure());
  // A list that has neither failed nor arrived within the wait is reported as an unavailable
  // gateway.
  if (!catalog.loaded()) return refuseFor({.reason = CatalogFailureReason::gatewayUnavailable});
  if (catalog.models().empty()) return refuse(rpc::invalidRequest, "Provider returned no supported models");
  return {};
}

// The list of a built-in provider outlives the time in which a session uses it.
void swapCatalog(AcpServer& server, ProviderKind before, ModelCatalog next) {
  AcpSession& session = *server.session;
  // `others` has one place for each built-in kind. Custom connections share a single kind, so
  // their list is dropped instead.
  if (before != ProviderKind::custom)
    server.pickers.others[static_cast<std::size_t>(before)] = std::move(session.catalog);
  session.catalog = std::move(next);
}

}  // namespace

std::expected<void, RpcError> switchProvider(AcpServer& server, const ProviderRef& provider,
                                             const std::optional<std::string>& model) {
  AcpSession& session = *server.session;
  LoadedSettings settings = TRY(settingsWith(server, provider));
  Credential credential = TRY(credentialFor(settings));
  auto backend = providers::openBackend(settings.model.provider, settings.connection, &session.tokens);
  if (!backend) return refuse(rpc::invalidRequest, "Selected provider is unavailable in this host");

  ModelCatalog ownCatalog;
  // A built-in provider's list is loaded right in its parked place, so it stays there for the next
  // attempt even if a later step refuses.
  ModelCatalog& catalog = provider.kind == ProviderKind::custom
                              ? ownCatalog
                              : server.pickers.others[static_cast<std::size_t>(provider.kind)];
  TRY(loadModels(catalog, *backend, credential));

  // Starts from the present binding, so whatever the switch doesn't touch is carried over; speeds
  // that the new model lacks are then removed.
  SessionBinding next = session.binding();
  const std::string modelBefore = next.model.model;
  next.model = {settings.model.provider, TRY(chooseModel(settings, catalog.models(), model))};
  dropUnsupportedSpeeds(next, connections::capabilitiesFor(catalog.models(), next.model.model,
                                                           (*backend)->capabilities(next.model.model)));
  // The last step that can refuse before anything is stored.
  TRY(askModelHooks(server, modelBefore, next.model.model));
  // Noted before the binding changes, because `swapCatalog` needs the kind that the session's
  // present list belongs to.
  const ProviderKind before = session.settings.model.provider.kind;
  if (!changeBinding(session, next)) return refuse(rpc::internalError, "Failed to persist session provider");

  // `exchange` empties the parked place before `swapCatalog` runs. If the old and the new kind are
  // the same, the old list then goes into that place without overwriting the new one.
  swapCatalog(server, before, std::exchange(catalog, ModelCatalog()));
  session.provider = std::move(*backend);
  session.settings.connection = std::move(settings.connection);
  session.settings.savedModel = std::move(settings.savedModel);
  session.settings.credential = {.credential = std::move(credential)};
  session.settings.missingCredential.reset();
  // Told last, when the session already has its new backend and credential.
  tellModelHooks(server, modelBefore, next.model.model);
  return {};
}

}  // namespace tarv::acp
