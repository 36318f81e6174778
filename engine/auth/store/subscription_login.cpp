/*
 * Keeps the sign-ins to two subscriptions with the same code; the Subscription passed in picks the
 * file, the lock and the error for damage. load() reads and parses, peek() does so without a lock,
 * and save() writes under the lock of a LockedStore. That store must be locked with names() of the
 * same subscription, since save() takes only the folder from it.
 */
#include "engine/auth/store/subscription_login.h"

#include <algorithm>

#include "engine/base/json/json_document.h"
#include "engine/base/system/trace.h"

namespace tarv::subscriptionLogin {
namespace {

Error damaged(Subscription which) {
  return which == Subscription::codex ? Error::InvalidChatGptAuthSession : Error::InvalidGrokAuthSession;
}

// Gives nothing for any kind of damage; load() knows the subscription and turns that into its
// error.
std::optional<SubscriptionLogin> parse(const SecretString& text) {
  json::Document document;
  const auto root = document.parse(text.view());
  if (!root || (*root)["version"].count() != 1) return {};
  const auto value = [&](std::string_view name) { return (*root)[name].text().value_or(""); };
  const json::Value expiry = (*root)["expires_at_ms"].value();
  if (!expiry.integer() || value("access_token").empty() || value("refresh_token").empty() ||
      !isAccountId(value("account_id")))
    return {};
  // Filled by position, in the order of the struct. Both tokens have the same type, so swapping
  // them would still compile.
  return SubscriptionLogin{SecretString(value("access_token")), SecretString(value("refresh_token")),
                           *expiry.integer(), std::string(value("account_id"))};
}

}  // namespace

// All but codex means grok, here and in damaged(); a third subscription needs a branch in both.
// The names are static because callers keep the reference.
const auth::StoreNames& names(Subscription which) {
  static constexpr auth::StoreNames codex{"chatgpt-auth.json", "chatgpt-auth.lock", "ChatGPT login"};
  static constexpr auth::StoreNames grok{"grok-auth.json", "grok-auth.lock", "Grok login"};
  return which == Subscription::codex ? codex : grok;
}

// From "!" to "~": "account-1" passes, "account 1" does not. Bytes above 127 fail whether char is
// signed or not, being either below the blank or above "~".
bool isAccountId(std::string_view id) {
  return !id.empty() && id.size() <= 1024 &&
         std::ranges::all_of(id, [](char c) { return c > ' ' && c <= '~'; });
}

Result<std::optional<SubscriptionLogin>> load(Subscription which, const fs::Folder& home) {
  const auto text = TRY(auth::readCredentialFile(home, names(which).file));
  if (!text) return std::nullopt;
  auto login = parse(*text);
  if (!login) {
    log::trace("auth", "{} is damaged", names(which).file);
    return fail(damaged(which));
  }
  return login;
}

Result<std::optional<SubscriptionLogin>> peek(Subscription which) {
  const auto home = auth::openHome(HomeDir::Access::read);
  // Without a home nobody can have signed in, so this is no error.
  if (!home && home.error() == Error::HomeNotSet) return std::nullopt;
  if (!home) return fail(auth::storageError(names(which).file, home.error()));
  if (!*home) return std::nullopt;
  return load(which, home->folder);
}

Result<> save(Subscription which, const auth::LockedStore& store, const SubscriptionLogin& login) {
  // parse() would refuse such an id at the next load, and the good sign-in it replaced would be
  // gone.
  if (!isAccountId(login.accountId)) return fail(damaged(which));
  std::string text;
  // Room for both tokens, so that the text need not grow and leave copies of them in freed memory.
  text.reserve(2048 + login.accessToken.view().size() + login.refreshToken.view().size());
  json::JsonWriter(text)
      .beginObject()
      .member("version", 1)
      .member("access_token", login.accessToken.view())
      .member("refresh_token", login.refreshToken.view())
      .member("expires_at_ms", login.expiresAtMs)
      .member("account_id", login.accountId)
      .endObject();
  return auth::writeCredentialFile(store.home(), names(which).file, std::move(text += '\n'));
}

}  // namespace tarv::subscriptionLogin
