/*
 * Ends a login in a fixed order: look it up, keep an entry for its token, delete the record, then
 * have the token revoked. revokeLater() does no more than keep the entry, in the same queue. A
 * login without a revocation endpoint is only deleted.
 */
#include "engine/mcp/sign_in/sign_out.h"

namespace tarv::mcpLogins {
namespace {

KeptSignOut entryFor(const McpLoginOwner& owner, const McpLogin& login) {
  // Without a refresh token the access token is revoked instead, and the hint names whichever is
  // sent.
  const bool renewable = !login.refreshToken.empty();
  return {.refreshToken = renewable ? login.refreshToken : login.accessToken,
          .clientId = login.client.id,
          .tokenTypeHint = renewable ? "refresh_token" : "access_token",
          .revocationEndpoint = login.revocationEndpoint,
          .clientSecret = login.client.secret,
          .clientAuth = std::string(oauth::clientAuthName(login.client.method)),
          .serverUrl = owner.url};
}

}  // namespace

Result<SignedOut> signOut(const McpLoginOwner& owner, const CancelToken& cancel) {
  const auto login = TRY(find(owner));
  if (!login) return SignedOut{.removed = TRY(remove(owner))};
  const KeptSignOut entry = entryFor(owner, *login);
  // Kept before the login goes, so that the token is not forgotten when tarv ends here.
  const bool revocable = !login->revocationEndpoint.empty();
  const bool kept = revocable && revocation::keepFirst(revocation::Queue::mcp, entry);
  TRY(remove(owner));
  SignedOut out{.removed = true, .revocable = revocable};
  // Failing to keep the entry doesn't stop the sign-out; finish() is told through kept.
  if (revocable) out.revocation = revocation::finish(revocation::Queue::mcp, entry, kept, cancel);
  return out;
}

void revokeLater(const McpLoginOwner& owner, const McpLogin& login) {
  if (!login.revocationEndpoint.empty())
    (void)revocation::keepFirst(revocation::Queue::mcp, entryFor(owner, login));
}

}  // namespace tarv::mcpLogins
