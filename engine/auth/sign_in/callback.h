// The small server on this machine to which a provider's sign-in page sends the browser back.
#pragma once

#include <cstdint>
#include <functional>
#include <initializer_list>
#include <optional>
#include <string>
#include <string_view>

#include "engine/base/call_control.h"
#include "engine/base/secret_string.h"
#include "native/handle.h"

namespace tarv {

// What the flow takes for its provider's answer. Everything else a browser may send gets a "not found" page,
// and the wait goes on: no page but the right one can end a sign-in.
struct CallbackRules {
  std::string_view path;                // "/callback"
  std::string_view allowedOrigin = {};  // whose scripts may call, too; empty: nobody's
  SecretString state = {};
  bool secretPath = false;             // the path holds the state, for servers that send only the code back
  std::string_view codeName = "code";  // of the field that holds it
};

// A browser that came back. It waits for its page while the code is exchanged.
class BrowserVisit {
 public:
  BrowserVisit(native::Handle socket, std::string_view origin)
      : socket_(std::move(socket)), origin_(origin) {}
  BrowserVisit(BrowserVisit&&) = default;
  BrowserVisit& operator=(BrowserVisit&&) = default;
  ~BrowserVisit() { answer(false); }

  // "Authorization complete", or that it failed. Only the first call does anything.
  void answer(bool succeeded);

 private:
  native::Handle socket_;
  std::string origin_;
};

struct Callback {
  SecretString code;
  std::string error;        // the provider's word for a refusal, in place of a code
  std::string description;  // its words about that; may be empty
  std::string issuer;       // who answers, from those that say so
  std::optional<BrowserVisit> browser;
};

class CallbackListener {
 public:
  // On the first of these ports that is free; 0 is any. Error: AddressInUse.
  static Result<CallbackListener> open(std::initializer_list<std::uint16_t> ports);

  std::uint16_t port() const { return port_; }

  // Waits for the browser, or until `instead` has another answer. Errors: Cancelled, LoginTimedOut at the
  // deadline, OAuthCallbackListenerFailed.
  Result<Callback> wait(const CallbackRules& rules, const CallControl& control,
                        const std::function<std::optional<Callback>()>& instead);

 private:
  CallbackListener(native::Handle socket, std::uint16_t port) : socket_(std::move(socket)), port_(port) {}

  native::Handle socket_;
  std::uint16_t port_;
};

namespace callback {

// The code or the refusal in "code=...&state=..."; nothing when the state is not ours, or neither is there.
std::optional<Callback> readQuery(std::string_view query, const SecretString& state);

}  // namespace callback

}  // namespace tarv
