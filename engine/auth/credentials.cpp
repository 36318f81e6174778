/*
 * Finds the credential for a run by trying sources in a fixed order, and renews one that came from
 * a sign-in. resolveCredential picks the route for the provider; a Resolver then reads one source
 * at a time through readSource and gathers the result, the last failure and the state of two
 * sources in `out`. A source that can't be read is noted there and doesn't fail the call; only
 * Cancelled does. renewCredential skips this search and goes back to the sign-in that the used
 * credential came from.
 */
#include "engine/auth/credentials.h"

#include "engine/base/system/trace.h"
#include "engine/config/connections/gateway_endpoint.h"
#include "engine/config/settings/env.h"

namespace tarv::auth {
namespace {

using Read = Result<std::optional<Credential>>;
using Source = CredentialResolution::Source;

// Gives a credential or nothing, but no error. The Gemini case of readSource and resolveConnection
// rely on that when they dereference the result unchecked.
Read fromVariable(std::string_view variable, CredentialKind kind) {
  const auto value = settings::envText(variable);
  if (!value) return std::nullopt;
  return Credential{.kind = kind, .secret = SecretString(*value)};
}

Read fromStoredKey(storedKey::Key key, CredentialKind kind) {
  auto secret = TRY(storedKey::read(key));
  if (!secret) return std::nullopt;
  return Credential{.kind = kind, .secret = std::move(*secret)};
}

// Compares positions in the enum: the gateway's kinds have to be declared up to storedKey and all
// others after it. A kind added in the wrong half would skip the gateway check or be subject to it
// by mistake.
bool isGatewayKind(CredentialKind kind) {
  return kind <= CredentialKind::storedKey;
}

// Has to cover the same kinds as isSignIn. One that is listed there but not here would end in the
// default and look as if nobody were signed in.
Read readSignIn(CredentialKind kind, const RenewalRequest& request) {
  switch (kind) {
    case CredentialKind::tarvLogin:
      return renewal::tarvLogin(request);
    case CredentialKind::chatgptSubscription:
      return renewal::subscription(Subscription::codex, request);
    case CredentialKind::grokSubscription:
      return renewal::subscription(Subscription::grok, request);
    case CredentialKind::googleSubscription:
      return renewal::google(request);
    default:
      return std::nullopt;
  }
}

Read readSource(CredentialKind kind, const RenewalRequest& request) {
  // resolveGateway has asked this already, but probeSource comes here directly and must get the
  // same refusal.
  if (isGatewayKind(kind)) TRY(connections::checkGatewayCredentialsAllowed());
  switch (kind) {
    case CredentialKind::quorvelOidcToken:
      return fromVariable("QUORVEL_OIDC_TOKEN", kind);
    case CredentialKind::aiGatewayApiKey:
      return fromVariable("AI_GATEWAY_API_KEY", kind);
    case CredentialKind::storedKey:
      return fromStoredKey(storedKey::Key::gateway, kind);
    case CredentialKind::geminiApiKey: {
      auto fromEnvironment = fromVariable("GEMINI_API_KEY", kind);
      // A key in the environment wins, and the stored one isn't even read then, so a damaged key
      // file does no harm while the variable is set.
      return *fromEnvironment ? std::move(fromEnvironment) : fromStoredKey(storedKey::Key::gemini, kind);
    }
    default:
      return readSignIn(kind, request);
  }
}

// Collects the outcome of one search. The resolve functions take it by value and move `out` from
// it at the end, so a Resolver serves a single search.
class Resolver {
 public:
  explicit Resolver(const CredentialRequest& request)
      : renewal_{.mode = request.allowRefresh ? RefreshMode::ifNeeded : RefreshMode::stored,
                 .cancel = request.cancel} {}

  // Tries one source. True ends the search: a credential was found.
  Result<bool> take(CredentialKind kind) {
    auto credential = readSource(kind, renewal_);
    // Cancelling is the one error that leaves the search. Noted as a failure, it would let the
    // loop go on to the next source.
    if (!credential && credential.error() == Error::Cancelled) return fail(Error::Cancelled);
    if (!credential) {
      log::trace("auth", "credential source {} failed err={}", credentialKindName(kind),
                 errorName(credential.error()));
      // A later failure replaces an earlier one, and a credential found afterwards doesn't clear
      // it. So `failure` alone doesn't mean that there is no credential.
      out.failure = {credential.error(), kind};
    } else if (*credential) {
      out.credential = std::move(**credential);
      return true;
    }
    // Reached only without a credential. A source that was found, or not tried because an earlier
    // one was, stays notInvolved: with AI_GATEWAY_API_KEY set, neither the saved login nor the
    // stored key is marked.
    const Source state = credential ? Source::missing : Source::unreadable;
    if (kind == CredentialKind::storedKey) out.storedKey = state;
    if (kind == CredentialKind::tarvLogin) out.savedLogin = state;
    return false;
  }

  CredentialResolution out;

 private:
  const RenewalRequest renewal_;
};

Result<CredentialResolution> resolveGateway(Resolver resolver, std::optional<CredentialKind> selected) {
  // Asked before the first source, so that a refusal is reported once and no source is read. The
  // kind that goes with it is fixed, whatever the user selected.
  if (const auto allowed = connections::checkGatewayCredentialsAllowed(); !allowed) {
    resolver.out.failure = {allowed.error(), CredentialKind::aiGatewayApiKey};
    return std::move(resolver.out);
  }
  // A selected source is the only one tried. If it has nothing, the result is empty and no other
  // source steps in.
  if (selected) {
    TRY(resolver.take(*selected));
    return std::move(resolver.out);
  }
  // The order is the precedence: both variables come before the saved login, and the stored key is
  // last.
  for (const CredentialKind kind : {CredentialKind::quorvelOidcToken, CredentialKind::aiGatewayApiKey,
                                    CredentialKind::tarvLogin, CredentialKind::storedKey}) {
    if (TRY(resolver.take(kind))) break;
  }
  return std::move(resolver.out);
}

Result<CredentialResolution> resolveGoogle(Resolver resolver, std::optional<CredentialKind> selected) {
  // Any other selection, such as a gateway kind, is ignored and the usual order applies.
  if (selected == CredentialKind::geminiApiKey || selected == CredentialKind::googleSubscription) {
    TRY(resolver.take(*selected));
    return std::move(resolver.out);
  }
  // A damaged sign-in ends the search: another account's key must not be used in its place unasked.
  const bool found = TRY(resolver.take(CredentialKind::googleSubscription));
  // The key is tried only when the sign-in is missing. `found` alone can't tell, since it is false
  // for a damaged one too.
  if (!found && !resolver.out.failure) TRY(resolver.take(CredentialKind::geminiApiKey));
  return std::move(resolver.out);
}

CredentialResolution resolveConnection(const ConfiguredProvider& connection) {
  CredentialResolution out;
  if (connection.auth == ConnectionAuth::bearer) {
    // An unset variable leaves the credential empty without a failure: the connection is then
    // reported as lacking its key, not as unreadable.
    out.credential = *fromVariable(connection.authEnv, CredentialKind::configured);
  } else {
    out.credential = Credential{.kind = CredentialKind::configured};
  }
  return out;
}

}  // namespace

std::string_view credentialLabel(CredentialKind kind) {
  switch (kind) {
    case CredentialKind::quorvelOidcToken:
      return "QUORVEL_OIDC_TOKEN";
    case CredentialKind::aiGatewayApiKey:
      // With a base URL configured, the key belongs to that endpoint, so the variable's name would
      // mislead.
      return connections::gatewayEndpoint().baseUrl.empty() ? "AI_GATEWAY_API_KEY" : "gateway endpoint";
    case CredentialKind::tarvLogin:
      return "tarv login";
    case CredentialKind::storedKey:
      return "stored API key (profile file)";
    case CredentialKind::chatgptSubscription:
      return "Codex subscription";
    case CredentialKind::grokSubscription:
      return "Grok subscription";
    case CredentialKind::geminiApiKey:
      return "Gemini API key";
    case CredentialKind::googleSubscription:
      return "Google AI Ultra plan";
    case CredentialKind::hostManaged:
      return "host managed";
    case CredentialKind::configured:
      return "configured provider";
  }
  return {};
}

bool isSignIn(CredentialKind kind) {
  return kind == CredentialKind::tarvLogin || kind == CredentialKind::chatgptSubscription ||
         kind == CredentialKind::grokSubscription || kind == CredentialKind::googleSubscription;
}

Result<CredentialResolution> resolveCredential(const CredentialRequest& request) {
  Resolver resolver(request);
  // Whoever runs tarv adds the credential on the way: nothing of this machine is sent.
  if (connections::hostManaged() && request.provider.kind != ProviderKind::custom) {
    resolver.out.credential = Credential{.kind = CredentialKind::hostManaged};
    return std::move(resolver.out);
  }
  switch (request.provider.kind) {
    case ProviderKind::gateway:
      // A selection made for another provider is dropped here. With geminiApiKey selected, the
      // gateway searches its sources in order as if nothing had been chosen.
      return resolveGateway(std::move(resolver), request.selected && isGatewayKind(*request.selected)
                                                     ? request.selected
                                                     : std::nullopt);
    case ProviderKind::google:
      return resolveGoogle(std::move(resolver), request.selected);
    case ProviderKind::codex:
      TRY(resolver.take(CredentialKind::chatgptSubscription));
      return std::move(resolver.out);
    case ProviderKind::grok:
      TRY(resolver.take(CredentialKind::grokSubscription));
      return std::move(resolver.out);
    case ProviderKind::custom:
      if (!request.connection) return fail(Error::UnknownConfiguredProvider);
      return resolveConnection(*request.connection);
  }
  return std::move(resolver.out);
}

// Guards against going on under another account: the run's account is compared with what is stored
// or renewed before the new secret is handed out.
Result<std::optional<Credential>> renewCredential(const Credential& used, const RenewalRequest& request) {
  if (!isSignIn(used.kind)) return std::nullopt;
  const bool google = used.kind == CredentialKind::googleSubscription;
  const auto sameAccount = [&](const Credential& found) {
    // Without an account in the used credential there is nothing to compare, and any sign-in of
    // that kind is accepted. If it has one, a found credential without an account counts as
    // different.
    if (!used.accountId || found.accountId == used.accountId) return true;
    log::trace("auth", "another account is signed in kind={}", credentialKindName(used.kind));
    return false;
  };
  const Error changed = google ? Error::GoogleAccountChanged : Error::ChatGptAccountChanged;
  // With several Google accounts, renewing the wrong one would be for nothing.
  if (google && request.mode != RefreshMode::stored) {
    const auto saved = TRY(renewal::google({.mode = RefreshMode::stored}));
    if (saved && !sameAccount(*saved)) return fail(changed);
  }
  auto renewed = readSignIn(used.kind, request);
  if (!renewed && renewed.error() != Error::Cancelled) {
    log::trace("auth", "credential not renewed kind={} err={}", credentialKindName(used.kind),
               errorName(renewed.error()));
  }
  if (!renewed || !*renewed) return renewed;
  // The store still holds the secret that was refused. Returning it would only repeat the refusal,
  // so the answer is that there is nothing new.
  if (request.mode == RefreshMode::stored && (*renewed)->secret == request.rejected) return std::nullopt;
  if (!sameAccount(**renewed)) return fail(changed);
  return renewed;
}

Presence probeSource(CredentialKind kind) {
  // Reads in stored mode, as a probe isn't meant to renew. A source that fails to read is unknown
  // rather than absent: a key file with the wrong permissions does exist.
  const auto credential = readSource(kind, {.mode = RefreshMode::stored});
  if (!credential) return Presence::unknown;
  return *credential ? Presence::present : Presence::absent;
}

}  // namespace tarv::auth
