/*
 * Gathers the models of the session's provider, of the other built-in ones and of the user's
 * connections into the groups that a client can pick from. `refreshModels` starts the loads, may
 * wait for them, and has `offerModels` rebuild the pickers from what the catalogs hold by then. If
 * lists are still on their way it marks them as awaited, and `hasModelNews` later tells when
 * another round is due. The session's provider uses the session's catalog, the other built-in ones
 * a slot in `pickers.others`.
 */
#include "engine/acp/options/model_groups.h"

#include <algorithm>

#include "engine/acp/options/session_settings.h"
#include "engine/auth/credential_check.h"
#include "engine/base/system/env.h"
#include "engine/base/text/text.h"
#include "engine/config/connections/provider_errors.h"
#include "engine/config/connections/provider_names.h"
#include "engine/providers/configured_model.h"
#include "engine/providers/open_backend.h"

namespace tarv::acp {
namespace {

// The groups are offered in this order. The kind's value is also the index into `pickers.others`,
// so each kind added here needs a slot there.
constexpr ProviderKind builtIn[] = {ProviderKind::gateway, ProviderKind::google, ProviderKind::codex,
                                    ProviderKind::grok};

// Just the kind and the name count; the rest of a ProviderRef may differ.
bool isSame(const ProviderRef& a, const ProviderRef& b) {
  return a.kind == b.kind && a.name == b.name;
}

// The first entry with an id stays, with its place and its efforts; a later one with the same id
// is dropped, even if its efforts differ.
void addModel(ModelGroup& group, OfferedModel model) {
  if (std::ranges::find(group.models, model.id, &OfferedModel::id) == group.models.end())
    group.models.push_back(std::move(model));
}

// The catalog is borrowed from the session or from the pickers, so a Load must not outlive them.
struct Load {
  ModelCatalog& catalog;
  std::shared_ptr<ProviderBackend> backend;
  ModelListRequest request;
};

ModelListRequest listWith(const Credential& stored, const ProviderRef& provider,
                          std::optional<CredentialKind> source) {
  ModelListRequest request{.credential = stored};
  // Only a sign-in gets a way to be renewed. The lambda holds copies of the provider and the
  // source, so it doesn't depend on this call's arguments when it runs later.
  if (auth::isSignIn(stored.kind)) {
    request.renewCredential = [provider, source]() -> std::optional<Credential> {
      auto found = auth::resolveCredential({.provider = provider, .selected = source});
      return found ? std::move(found->credential) : std::nullopt;
    };
  }
  return request;
}

// Nothing for a provider that the user has no credential for, or that tarv can't call.
std::optional<Load> loadOf(ProviderKind kind, ModelCatalog& catalog) {
  const ProviderRef provider{.kind = kind};
  // The look-up itself must not refresh. A sign-in that needs it is renewed through the request
  // instead.
  const auto found = auth::resolveCredential({.provider = provider, .allowRefresh = false});
  if (!found || !found->credential) return {};
  auto backend = providers::openBackend(provider);
  if (!backend) return {};
  return Load{catalog, std::move(*backend), listWith(*found->credential, provider, {})};
}

// Unlike the other providers, the session's own one is loaded even without a credential, then with
// an empty request. The chosen source goes along, so that a renewal looks for the same kind of
// credential.
Load loadOf(AcpSession& session) {
  const LoadedSettings& settings = session.settings;
  const auto& credential = settings.credential.credential;
  return {session.catalog, session.provider,
          credential ? listWith(*credential, settings.model.provider, settings.credentialSource)
                     : ModelListRequest()};
}

ModelGroup currentGroup(const AcpSession& session) {
  const ProviderRef& provider = session.settings.model.provider;
  ModelGroup group{.provider = provider, .name = groupName(provider)};
  const auto add = [&](const std::string& id) {
    addModel(group, {id, connections::capabilitiesFor(session.catalog.models(), id,
                                                      session.provider->capabilities(id))
                             .efforts});
  };
  // The connection's own models come first, then those of the catalog, then the chosen one if
  // neither has it. With a and b defined, b and c listed and d chosen, the group is a, b, c, d, so
  // the model in use can always be picked.
  if (const auto& connection = session.settings.connection) {
    for (const ModelSpec& model : connection->modelMetadata) {
      if (!model.id.empty()) add(model.id);
    }
  }
  for (const ModelEntry& model : session.catalog.models()) add(model.id);
  if (!session.settings.model.model.empty()) add(session.settings.model.model);
  return group;
}

// Of a connection that the session doesn't use: what its definition says, without asking its server.
ModelGroup connectionGroup(const ConfiguredProvider& connection) {
  ModelGroup group{.provider = {ProviderKind::custom, connection.name, {}}, .name = connection.name};
  // Only bearer connections need the variable, and a blank value counts as missing. The group then
  // stays empty, and `offerModels` leaves it out.
  const bool keyMissing =
      connection.auth == ConnectionAuth::bearer && text::isBlank(env::get(connection.authEnv).value_or(""));
  if (keyMissing) return group;
  for (const ModelSpec& model : connection.modelMetadata) {
    if (!model.id.empty())
      addModel(group, {model.id, providers::modelCapabilities(connection, model.id).efforts});
  }
  return group;
}

void offerModels(AcpServer& server) {
  const AcpSession& session = *server.session;
  const ProviderRef& current = session.settings.model.provider;
  Pickers& pickers = server.pickers;
  // Everything is built anew, so a pointer from an earlier `findModel` must not be used after
  // this.
  pickers.groups.clear();
  pickers.connections.clear();
  bool hasCurrent = false;
  const auto offer = [&](ModelGroup group) {
    if (!group.models.empty()) pickers.groups.push_back(std::move(group));
  };

  for (const ProviderKind kind : builtIn) {
    const ProviderRef provider{.kind = kind};
    if (isSame(provider, current)) {
      offer(currentGroup(session));
      hasCurrent = true;
      continue;
    }
    ModelGroup group{.provider = provider, .name = groupName(provider)};
    // Whatever the catalog holds right now; a provider that was never loaded has no models here
    // and so gets no group.
    for (const ModelEntry& model : pickers.others[static_cast<std::size_t>(kind)].models()) {
      addModel(group, {model.id, model.reasoningEfforts});
    }
    offer(std::move(group));
  }
  // Connections that can't be read count as none. If the session uses one of them, its group is
  // still added further down.
  const auto configured = connections::loadConfigured();
  for (const ConfiguredProvider& connection :
       configured ? configured->providers : std::vector<ConfiguredProvider>()) {
    // The name is kept even when the connection has no models to offer and its group is left out.
    pickers.connections.push_back(connection.name);
    const bool isCurrent = current.kind == ProviderKind::custom && connection.name == current.name;
    offer(isCurrent ? currentGroup(session) : connectionGroup(connection));
    hasCurrent |= isCurrent;
  }
  // The session's provider may be neither built in nor among the configured ones, for example when
  // its connection has since been removed. Its group then goes to the front.
  if (!hasCurrent) pickers.groups.insert(pickers.groups.begin(), currentGroup(session));

  const std::string& model = session.settings.model.model;
  pickers.model =
      connections::capabilitiesFor(session.catalog.models(), model, session.provider->capabilities(model));
}

}  // namespace

std::string groupName(const ProviderRef& provider) {
  return provider.kind == ProviderKind::custom ? provider.name
                                               : std::string(connections::accountLabel(provider.kind));
}

void refreshModels(AcpServer& server, std::chrono::milliseconds wait) {
  AcpSession& session = *server.session;
  std::vector<Load> loads;
  loads.push_back(loadOf(session));
  for (const ProviderKind kind : builtIn) {
    // The session's own load is already in the list, with its own catalog.
    if (kind == session.settings.model.provider.kind) continue;
    if (auto load = loadOf(kind, server.pickers.others[static_cast<std::size_t>(kind)]))
      loads.push_back(std::move(*load));
  }
  // All loads are started before any is waited for, so they run side by side and a slow provider
  // doesn't hold up the start of the next.
  for (const Load& load : loads) load.catalog.refresh(load.backend, load.request);
  if (wait.count() > 0) {
    // The result is ignored on purpose: when a list doesn't come in time, what its catalog already
    // holds is offered.
    for (const Load& load : loads) (void)load.catalog.ensureFresh(load.backend, load.request, wait);
  }
  offerModels(server);
  // Without a client that takes updates there is nobody to tell, so nothing is awaited and
  // `hasModelNews` stays false.
  server.pickers.awaited =
      server.client.configOptionUpdates &&
      std::ranges::any_of(loads, [](const Load& load) { return load.catalog.loading(); });
}

bool hasModelNews(const AcpServer& server) {
  if (!server.pickers.awaited) return false;
  // True as soon as one catalog has news, or when none is loading any more. If one load has ended
  // without news while another still runs, the answer is false and the wait goes on.
  const auto isHere = [](const ModelCatalog& catalog) { return catalog.hasNews(); };
  const auto isLoading = [](const ModelCatalog& catalog) { return catalog.loading(); };
  const ModelCatalog& own = server.session->catalog;
  const auto& others = server.pickers.others;
  // A turn may have taken the last one up already.
  return isHere(own) || std::ranges::any_of(others, isHere) ||
         (!isLoading(own) && std::ranges::none_of(others, isLoading));
}

// When several providers offer the same id, the group that comes first wins. The pointer leads
// into `pickers.groups`.
const ModelGroup* findModel(const Pickers& pickers, std::string_view model) {
  const auto group = std::ranges::find_if(pickers.groups, [&](const ModelGroup& offered) {
    return std::ranges::find(offered.models, model, &OfferedModel::id) != offered.models.end();
  });
  return group == pickers.groups.end() ? nullptr : &*group;
}

}  // namespace tarv::acp
