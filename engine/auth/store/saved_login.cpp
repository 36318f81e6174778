/*
 * Turns the gateway sign-in into JSON text and back, and moves it between memory and auth.json.
 * load() and peek() both go through parse(), which gives a whole login or InvalidAuthSession,
 * never a part of one. To change the sign-in, lock a store with savedLogin::names, load() from its
 * home() and then save(); peek() is for a look without the lock.
 */
#include "engine/auth/store/saved_login.h"

#include "engine/auth/store/addresses.h"
#include "engine/base/json/json_document.h"
#include "engine/base/system/trace.h"
#include "engine/net/url.h"

namespace tarv::savedLogin {
namespace {

// The maker's own, or a server on this machine.
bool isIssuer(std::string_view issuer) {
  if (issuer == addresses::signIn) return true;
  const auto parts = url::splitUrl(issuer);
  return net::parseEndpointUrl(issuer) == net::EndpointUrl::accepted && parts && parts->path.empty() &&
         !parts->query && !parts->fragment;
}

// Left out is fine, but an empty team or one that is no text fails the whole login. The characters
// are not checked: "my team" loads here, and keptTeam::keep() leaves it out later.
bool readTeam(json::Field field, std::optional<std::string>& team) {
  if (!field.given()) return true;
  const auto text = field.text();
  if (text) team = *text;
  return text && !text->empty();
}

}  // namespace

Result<SavedLogin> parse(const SecretString& text) {
  const auto invalid = fail(Error::InvalidAuthSession);
  json::Document document;
  const auto root = document.parse(text.view());
  if (!root || (*root)["version"].count() != 1) return invalid;
  // A field that is missing or no text becomes "", so the tests for empty below catch both.
  const auto value = [&](std::string_view name) { return (*root)[name].text().value_or(""); };
  const json::Value expiry = (*root)["expires_at_ms"].value();
  // Any whole number will do, even -5: an expired token is no damage, and its refresh token is
  // still wanted.
  if (!expiry.integer()) return invalid;
  SavedLogin login{.issuer = std::string(value("issuer")),
                   .clientId = std::string(value("client_id")),
                   .accessToken = SecretString(value("access_token")),
                   .refreshToken = SecretString(value("refresh_token")),
                   .expiresAtMs = *expiry.integer(),
                   .scope = std::string(value("scope")),
                   .tokenType = std::string(value("token_type"))};
  const bool whole = isIssuer(login.issuer) && !login.clientId.empty() && !login.accessToken.empty() &&
                     !login.refreshToken.empty() && !login.tokenType.empty() &&
                     readTeam((*root)["team_slug"], login.teamSlug) &&
                     readTeam((*root)["team_id"], login.teamId);
  if (!whole) return invalid;
  return login;
}

std::string serialize(const SavedLogin& login) {
  std::string text;
  // A string that grows frees its old buffer with the tokens still in it. This one need not grow
  // while all but the tokens fits in 4096 bytes.
  text.reserve(4096 + login.accessToken.view().size() + login.refreshToken.view().size());
  json::JsonWriter(text)
      .beginObject()
      .member("version", 1)
      .member("issuer", login.issuer)
      .member("client_id", login.clientId)
      .member("access_token", login.accessToken.view())
      .member("refresh_token", login.refreshToken.view())
      .member("expires_at_ms", login.expiresAtMs)
      .member("scope", login.scope)
      .member("token_type", login.tokenType)
      .member("team_slug", login.teamSlug)
      .member("team_id", login.teamId)
      .endObject();
  return text += '\n';
}

Result<std::optional<SavedLogin>> load(const fs::Folder& home) {
  const auto text = TRY(auth::readCredentialFile(home, names.file));
  if (!text) return std::nullopt;
  auto login = parse(*text);
  if (!login) log::trace("auth", "auth.json is damaged");
  if (!login) return fail(login.error());
  return std::move(*login);
}

Result<std::optional<SavedLogin>> peek() {
  const auto home = auth::openHome(HomeDir::Access::read);
  // Without a home nobody is signed in, which is an answer here; LockedStore::take() makes it an
  // error.
  if (!home && home.error() == Error::HomeNotSet) return std::nullopt;
  if (!home) return fail(auth::storageError(names.file, home.error()));
  if (!*home) return std::nullopt;
  return load(home->folder);
}

// The file's name comes from names, not from the store, so the store must be one locked with
// savedLogin::names; another lock would not keep other writers of auth.json out.
Result<> save(const auth::LockedStore& store, const SavedLogin& login) {
  return auth::writeCredentialFile(store.home(), names.file, serialize(login));
}

}  // namespace tarv::savedLogin
