// Signs in to a ChatGPT or a Grok subscription, in the browser.
#pragma once

#include <memory>
#include <string>

#include "engine/auth/store/subscription_login.h"
#include "engine/base/cancel.h"

namespace tarv {

struct BrowserSignIn;

class SubscriptionSignIn {
 public:
  // Errors: CredentialStorageUnavailable, ChatGptOAuthCallbackPortUnavailable, InvalidE2EChatGptEndpoint,
  // InvalidE2EGrokEndpoint.
  static Result<SubscriptionSignIn> begin(Subscription which);
  SubscriptionSignIn(SubscriptionSignIn&&) noexcept;
  ~SubscriptionSignIn();

  const std::string& url() const { return url_; }

  // The code that xAI shows when the browser does not come back; from any thread.
  // Error: InvalidGrokAuthorizationCode.
  Result<> pasteCode(std::string_view line);

  // Waits for the browser, and saves what the provider gives. Errors: Cancelled, LoginTimedOut,
  // ChatGptAuthorizationFailed or GrokAuthorizationFailed (the user declined), CredentialPersistenceFailed
  // ...
  Result<> finish(const CancelToken& cancel);

 private:
  SubscriptionSignIn(Subscription which, std::unique_ptr<BrowserSignIn> browser, std::string tokenUrl);
  Result<> redeem(const SecretString& code, const CancelToken& cancel);

  Subscription which_;
  std::unique_ptr<BrowserSignIn> browser_;
  std::string tokenUrl_;
  std::string url_;
};

}  // namespace tarv
