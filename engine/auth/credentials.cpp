#include "engine/auth/credentials.h"

#include "engine/base/trace.h"
#include "engine/config/env.h"
#include "engine/config/gateway_endpoint.h"

namespace tarv::auth {
namespace {

using Read = Result<std::optional<Credential>>;
using Source = CredentialResolution::Source;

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

bool isGatewayKind(CredentialKind kind) {
  return kind <= CredentialKind::storedKey;
}

Read readSource(CredentialKind kind) {
  if (isGatewayKind(kind)) TRY(gateway::checkCredentialsAllowed());
  switch (kind) {
    case CredentialKind::quorvelOidcToken:
      return fromVariable("QUORVEL_OIDC_TOKEN", kind);
    case CredentialKind::aiGatewayApiKey:
      return fromVariable("AI_GATEWAY_API_KEY", kind);
    case CredentialKind::storedKey:
      return fromStoredKey(storedKey::Key::gateway, kind);
    case CredentialKind::geminiApiKey: {
      auto fromEnvironment = fromVariable("GEMINI_API_KEY", kind);
      return *fromEnvironment ? std::move(fromEnvironment) : fromStoredKey(storedKey::Key::gemini, kind);
    }
    // LATER: tarv login makes and refreshes these sign-ins; without it nobody is signed in.
    case CredentialKind::tarvLogin:
    case CredentialKind::chatgptSubscription:
    case CredentialKind::grokSubscription:
    case CredentialKind::googleSubscription:
    case CredentialKind::hostManaged:
    case CredentialKind::configured:
      return std::nullopt;
  }
  return std::nullopt;
}

class Resolver {
 public:
  // Tries one source. True ends the search: a credential was found.
  Result<bool> take(CredentialKind kind) {
    auto credential = readSource(kind);
    if (!credential && credential.error() == Error::Cancelled) return fail(Error::Cancelled);
    if (!credential) {
      log::trace("auth", "credential source {} failed err={}", credentialKindName(kind),
                 errorName(credential.error()));
      out.failure = {credential.error(), kind};
    } else if (*credential) {
      out.credential = std::move(**credential);
      return true;
    }
    const Source state = credential ? Source::missing : Source::unreadable;
    if (kind == CredentialKind::storedKey) out.storedKey = state;
    if (kind == CredentialKind::tarvLogin) out.savedLogin = state;
    return false;
  }

  CredentialResolution out;
};

Result<CredentialResolution> resolveGateway(std::optional<CredentialKind> selected) {
  Resolver resolver;
  if (const auto allowed = gateway::checkCredentialsAllowed(); !allowed) {
    resolver.out.failure = {allowed.error(), CredentialKind::aiGatewayApiKey};
    return std::move(resolver.out);
  }
  if (selected) {
    TRY(resolver.take(*selected));
    return std::move(resolver.out);
  }
  for (const CredentialKind kind : {CredentialKind::quorvelOidcToken, CredentialKind::aiGatewayApiKey,
                                    CredentialKind::tarvLogin, CredentialKind::storedKey}) {
    if (TRY(resolver.take(kind))) break;
  }
  return std::move(resolver.out);
}

Result<CredentialResolution> resolveGoogle(std::optional<CredentialKind> selected) {
  Resolver resolver;
  if (selected == CredentialKind::geminiApiKey || selected == CredentialKind::googleSubscription) {
    TRY(resolver.take(*selected));
    return std::move(resolver.out);
  }
  // A damaged sign-in ends the search: another account's key must not be used in its place unasked.
  const bool found = TRY(resolver.take(CredentialKind::googleSubscription));
  if (!found && !resolver.out.failure) TRY(resolver.take(CredentialKind::geminiApiKey));
  return std::move(resolver.out);
}

CredentialResolution resolveConnection(const ConfiguredProvider& connection) {
  CredentialResolution out;
  if (connection.auth == ConnectionAuth::bearer) {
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
      return gateway::endpoint().baseUrl.empty() ? "AI_GATEWAY_API_KEY" : "gateway endpoint";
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
  Resolver resolver;
  switch (request.provider.kind) {
    case ProviderKind::gateway:
      return resolveGateway(request.selected && isGatewayKind(*request.selected) ? request.selected
                                                                                 : std::nullopt);
    case ProviderKind::google:
      return resolveGoogle(request.selected);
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

Presence probeSource(CredentialKind kind) {
  const auto credential = readSource(kind);
  if (!credential) return Presence::unknown;
  return *credential ? Presence::present : Presence::absent;
}

}  // namespace tarv::auth
