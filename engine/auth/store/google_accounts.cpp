/*
 * Converts the signed-in Google accounts between memory and a JSON file. load reads the text and
 * parse builds the accounts, rejecting the whole file if one of them is unsound. put and remove
 * change only the object in memory; save then writes all accounts again or deletes the file when
 * none is left. Saving needs a LockedStore, while peekActive reads without one. isWhole guards
 * both the reading of a file and put, so both ways in apply the same rules.
 */
#include "engine/auth/store/google_accounts.h"

#include <algorithm>

#include "engine/auth/store/subscription_login.h"
#include "engine/base/json/json_document.h"
#include "engine/base/system/trace.h"
#include "engine/base/text/text.h"
#include "engine/base/text/utf8.h"

namespace tarv {
namespace {

// Limits both reading and saving, so save doesn't write a file larger than load asks for.
constexpr std::size_t mostBytes = 262144;
constexpr std::size_t mostAccounts = 16;
constexpr std::size_t mostScopes = 32;

bool isText(std::string_view text) {
  return !text.empty() && text.size() <= 8192 && text::isValidUtf8(text);
}

// Blanks are refused inside a scope because OAuth separates the scopes of a list by blanks.
bool isScope(const std::string& scope) {
  return !scope.empty() && scope.size() <= 8192 &&
         std::ranges::all_of(scope, [](char c) { return c > ' ' && c <= '~'; });
}

// The nonce is the one text that may be empty, and the list of scopes may be empty too.
bool isWhole(const GoogleAccount& account) {
  return subscriptionLogin::isAccountId(account.subject) && isText(account.email) &&
         isText(account.clientId) && isText(account.refreshToken.view()) &&
         isText(account.accessToken.view()) && (account.dpopNonce.empty() || isText(account.dpopNonce)) &&
         account.dpopKey.view().size() == 43 && account.scopes.size() <= mostScopes &&
         std::ranges::all_of(account.scopes, isScope);
}

// Absent or mistyped texts are read as empty and left for isWhole to reject. The expiries are
// checked here instead, because isWhole doesn't look at them.
std::optional<GoogleAccount> readAccount(json::Field field) {
  const auto value = [&](std::string_view name) { return field[name].text().value_or(""); };
  const auto expiry = [&](std::string_view name) { return field[name].value().integer(); };
  const auto refreshExpiry = expiry("refresh_token_expires_at_s");
  const auto accessExpiry = expiry("access_token_expires_at_s");
  if (!refreshExpiry || !accessExpiry || !field["granted_scopes"].is(json::Kind::array)) return {};
  // writeAccount leaves an empty nonce out, so one that is present but empty or not a text means
  // damage. After the conversion below it would look the same as an absent one.
  if (field["dpop_nonce"].given() && value("dpop_nonce").empty()) return {};
  GoogleAccount account{.subject = std::string(value("subject")),
                        .email = std::string(value("email")),
                        .clientId = std::string(value("client_id")),
                        .refreshToken = SecretString(value("refresh_token")),
                        .refreshTokenExpiresAt = *refreshExpiry,
                        .accessToken = SecretString(value("access_token")),
                        .accessTokenExpiresAt = *accessExpiry,
                        .dpopKey = SecretString(value("dpop_private_key")),
                        .dpopNonce = std::string(value("dpop_nonce"))};
  // A scope that isn't a text becomes an empty string, which isScope then rejects.
  for (const json::Field scope : field["granted_scopes"].elements())
    account.scopes.emplace_back(scope.text().value_or(""));
  return isWhole(account) ? std::optional(std::move(account)) : std::nullopt;
}

Result<GoogleAccounts> parse(const SecretString& text) {
  const auto invalid = fail(Error::InvalidGoogleSession);
  json::Document document(json::Repeats::refused);
  const auto root = document.parse(text.view());
  if (!root || (*root)["schema_version"].count() != 1) return invalid;
  const json::Field accounts = (*root)["accounts"];
  // save deletes the file rather than write an empty object, so an empty one is invalid.
  if (!accounts.is(json::Kind::object) || accounts.size() == 0) return invalid;
  if (accounts.size() > mostAccounts) return fail(Error::GoogleSessionTooManyAccounts);
  GoogleAccounts read{.active = std::string((*root)["active_account_sub"].text().value_or(""))};
  for (const auto [subject, field] : accounts.members()) {
    auto account = readAccount(field);
    // Each account stands under its own subject, so a key that differs from the subject inside
    // marks the file as damaged.
    if (!account || account->subject != subject) return invalid;
    read.accounts.push_back(std::move(*account));
  }
  // peekActive dereferences the result of find without a test and depends on this check.
  if (!read.find(read.active)) return invalid;
  return read;
}

// The member names must match those in readAccount, or a saved file can't be loaded again.
void writeAccount(json::JsonWriter& out, const GoogleAccount& account) {
  out.key(account.subject).beginObject();
  out.member("subject", account.subject).member("email", account.email).member("client_id", account.clientId);
  out.member("refresh_token", account.refreshToken.view());
  out.member("refresh_token_expires_at_s", account.refreshTokenExpiresAt);
  out.member("access_token", account.accessToken.view());
  out.member("access_token_expires_at_s", account.accessTokenExpiresAt);
  out.member("dpop_private_key", account.dpopKey.view());
  if (!account.dpopNonce.empty()) out.member("dpop_nonce", account.dpopNonce);
  out.key("granted_scopes").beginArray();
  for (const std::string& scope : account.scopes) out.value(scope);
  out.endArray().endObject();
}

}  // namespace

// The pointer goes into the vector, so adding or removing an account can invalidate it.
GoogleAccount* GoogleAccounts::find(std::string_view subject) {
  const auto found = std::ranges::find(accounts, subject, &GoogleAccount::subject);
  return found == accounts.end() ? nullptr : &*found;
}

Result<> GoogleAccounts::put(GoogleAccount account) {
  if (!isWhole(account)) return fail(Error::InvalidGoogleSession);
  active = account.subject;
  if (GoogleAccount* known = find(account.subject)) {
    *known = std::move(account);
  } else if (accounts.size() == mostAccounts) {
    // Only a new subject counts against the limit: with 16 accounts, signing in again to a known
    // one still replaces it.
    return fail(Error::GoogleSessionTooManyAccounts);
  } else {
    accounts.push_back(std::move(account));
  }
  return {};
}

bool GoogleAccounts::remove(std::string_view subject) {
  const bool inUse = subject == active;
  if (std::erase_if(accounts, [&](const GoogleAccount& a) { return a.subject == subject; }) == 0)
    return false;
  // Removing A from A and B makes B active, while removing B leaves A in use. After the last one
  // active is empty, and save deletes the file.
  if (inUse) active = accounts.empty() ? "" : accounts.front().subject;
  return true;
}

Result<std::optional<GoogleAccounts>> googleAccounts::load(const fs::Folder& home) {
  const auto text = TRY(auth::readCredentialFile(home, names.file, mostBytes));
  if (!text) return std::nullopt;
  auto accounts = parse(*text);
  if (accounts) return std::move(*accounts);
  log::trace("auth", "google-auth.json is damaged: {}", errorName(accounts.error()));
  return fail(accounts.error());
}

Result<std::optional<GoogleAccount>> googleAccounts::peekActive() {
  const auto home = auth::openHome(HomeDir::Access::read);
  // An unset home and a home folder that isn't there both mean that nobody is signed in; other
  // failures to open it are errors.
  if (!home && home.error() == Error::HomeNotSet) return std::nullopt;
  if (!home) return fail(auth::storageError(names.file, home.error()));
  if (!*home) return std::nullopt;
  auto accounts = TRY(load(home->folder));
  if (!accounts) return std::nullopt;
  return std::move(*accounts->find(accounts->active));
}

Result<> googleAccounts::save(const auth::LockedStore& store, const GoogleAccounts& accounts) {
  store.stamp();
  if (accounts.accounts.empty()) {
    TRY(auth::deleteCredentialFile(store.home(), names.file));
    return {};
  }
  std::string text;
  // Reserving the full limit keeps the string from moving while it grows, so no copy of the tokens
  // is left in freed memory as long as the text fits.
  text.reserve(mostBytes);
  json::JsonWriter out(text);
  out.beginObject().member("schema_version", 1).member("active_account_sub", accounts.active);
  out.key("accounts").beginObject();
  for (const GoogleAccount& account : accounts.accounts) writeAccount(out, account);
  out.endObject().endObject();
  text += '\n';
  if (text.size() <= mostBytes) return auth::writeCredentialFile(store.home(), names.file, std::move(text));
  // The text is too large to write but full of tokens, so it is cleared here; the file on disk
  // keeps its earlier content.
  SecretString::wipe(text);
  return fail(Error::GoogleSessionTooLarge);
}

}  // namespace tarv
