// What sign-ins in the browser share: the listener for its return, and the secrets that tie the return to us.
#pragma once

#include <mutex>
#include <optional>
#include <string>

#include "engine/auth/oauth/form.h"
#include "engine/auth/sign_in/callback.h"
#include "engine/auth/store/locked_store.h"

namespace tarv {

// An answer that the user brings by hand when the browser can't reach us; written by one thread, read by
// another.
class PastedAnswer {
 public:
  void put(Callback answer);
  std::optional<Callback> take();

 private:
  std::mutex mutex_;
  std::optional<Callback> answer_;
};

struct BrowserSignIn {
  BrowserSignIn(CallbackListener listener, std::string_view host, std::string_view path);

  // The address with its query, for the user's browser.
  std::string authorizationUrl(std::string_view endpoint, const oauth::Form& query) const;
  // Until the browser is back, or another answer was pasted.
  Result<Callback> awaitReturn(std::string_view path, std::string_view origin, const CallControl& control);

  CallbackListener listener;
  std::string redirectUri;
  SecretString verifier;
  SecretString state;
  std::string challenge;
  PastedAnswer pasted;
};

namespace signIn {

// Asked before the user is sent anywhere: could the sign-in be saved? Error: CredentialStorageUnavailable.
Result<> checkStore(const auth::StoreNames& names);

}  // namespace signIn

}  // namespace tarv
