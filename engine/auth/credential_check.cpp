#include "engine/auth/credential_check.h"

#include <algorithm>

#include "engine/base/system/clock.h"
#include "engine/base/text/text.h"

namespace tarv::auth {
namespace {

using Source = CredentialResolution::Source;

bool isAccountId(const std::optional<std::string>& id) {
  const auto printable = [](char c) { return c > ' ' && c <= '~'; };
  return id && !id->empty() && id->size() <= 1024 && std::ranges::all_of(*id, printable);
}

// An account may have no team.
bool isTeamId(const std::optional<std::string>& id) {
  return !id || text::isName(*id, 128);
}

}  // namespace

bool fitsProvider(CredentialKind kind, ProviderKind provider) {
  switch (kind) {
    case CredentialKind::quorvelOidcToken:
    case CredentialKind::aiGatewayApiKey:
    case CredentialKind::tarvLogin:
    case CredentialKind::storedKey:
      return provider == ProviderKind::gateway;
    case CredentialKind::chatgptSubscription:
      return provider == ProviderKind::codex;
    case CredentialKind::grokSubscription:
      return provider == ProviderKind::grok;
    case CredentialKind::geminiApiKey:
    case CredentialKind::googleSubscription:
      return provider == ProviderKind::google;
    case CredentialKind::configured:
      return provider == ProviderKind::custom;
    case CredentialKind::hostManaged:
      return true;
  }
  return false;
}

bool isUsable(const Credential& credential, ProviderKind provider, std::int64_t nowMs) {
  if (!fitsProvider(credential.kind, provider)) return false;
  if (credential.refreshAtMs && *credential.refreshAtMs <= nowMs) return false;
  if (credential.secret.view().empty())
    return credential.kind == CredentialKind::configured || credential.kind == CredentialKind::hostManaged;
  switch (credential.kind) {
    case CredentialKind::tarvLogin:
      return isTeamId(credential.teamId ? credential.teamId : credential.teamSlug);
    case CredentialKind::chatgptSubscription:
    case CredentialKind::grokSubscription:
    case CredentialKind::googleSubscription:
      return isAccountId(credential.accountId);
    default:
      return true;
  }
}

Error failureForUser(CredentialKind kind, Error error) {
  const bool google = kind == CredentialKind::googleSubscription;
  switch (error) {
    case Error::GoogleSignInRequired:
      return error;
    case Error::AccessDenied:
    case Error::ExpiredToken:
    case Error::InvalidClient:
    case Error::InvalidGrant:
    case Error::NoRefreshToken:
    case Error::CredentialRefreshRejected:
    case Error::CredentialRefreshUnavailable:
      return Error::None;
    case Error::GoogleSessionDamaged:
    case Error::GoogleSessionTooLarge:
    case Error::InvalidGoogleSession:
    case Error::GoogleSessionTooManyAccounts:
      return google ? Error::GoogleSessionDamaged : Error::CredentialStorageUnavailable;
    case Error::DurablePathUnsafe:
    case Error::PrivateStatePermissionsUnsupported:
    case Error::StoredKeyInsecure:
    case Error::StoredKeyUnreadable:
    case Error::HomeNotSet:
    case Error::CredentialStorageUnavailable:
    case Error::InvalidChatGptAuthSession:
    case Error::InvalidGrokAuthSession:
    case Error::InsecureAuthFile:
    case Error::InvalidAuthSession:
    case Error::InvalidOAuthStorageState:
    case Error::GoogleClientNotConfigured:
    case Error::GoogleOAuthUnavailable:
      return Error::CredentialStorageUnavailable;
    case Error::CredentialRefreshPersistenceUncertain:
    case Error::OAuthSessionCleanupUncertain:
    case Error::DurableReplacePreRenameFailed:
    case Error::DurableReplacePostRenameFailed:
    case Error::CredentialPersistenceFailed:
      return Error::CredentialRefreshPersistenceUncertain;
    case Error::CredentialAuthorityChanged:
    case Error::SessionChanged:
    case Error::ChatGptAccountChanged:
    case Error::GrokAccountChanged:
    case Error::GoogleAccountChanged:
      return Error::CredentialAuthorityChanged;
    default:
      return errorName(error).starts_with("GatewayEndpoint") ? error
                                                             : Error::CredentialTemporarilyUnavailable;
  }
}

Result<std::optional<Credential>> checkCredential(ProviderKind provider, CredentialResolution found) {
  if (found.credential) {
    if (!isUsable(*found.credential, provider, clock::nowMs())) return std::nullopt;
    return std::move(found.credential);
  }
  if (found.failure) {
    const auto& [error, kind] = *found.failure;
    const Error told = error == Error::Cancelled ? error : failureForUser(kind, error);
    if (told != Error::None) return fail(told);
  } else if (found.storedKey == Source::unreadable || found.savedLogin == Source::unreadable) {
    return fail(Error::CredentialStorageUnavailable);
  }
  return std::nullopt;
}

}  // namespace tarv::auth
