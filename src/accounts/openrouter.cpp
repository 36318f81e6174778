/*
 * Signs a user in to OpenRouter with a PKCE exchange over localhost and hands back the key. The
 * listener opens first, because its port is part of the callback URL that goes into the browser's
 * address. The browser's return brings a code, which is traded together with the verifier for the
 * key. Until that trade the verifier stays in this process, and the browser sees just its
 * challenge. Failures come back as texts for the user.
 */
#include "src/accounts/openrouter.h"

#include <fmt/format.h>

#include "engine/auth/oauth/token.h"
#include "engine/auth/sign_in/callback.h"
#include "engine/base/json/json.h"
#include "src/accounts/request.h"

namespace tarv::openrouter {
namespace {

Outcome<SecretString> exchange_code(const SecretString& code, const SecretString& verifier,
                                    const CancelToken& cancel) {
  std::string body;
  json::JsonWriter(body)
      .beginObject()
      .member("code", code.view())
      .member("code_verifier", verifier.view())
      .member("code_challenge_method", "S256")
      .endObject();
  // The plain string is wiped once its content is copied here. This copy lives to the end of the
  // function, so the view handed to the request stays valid while it is sent.
  const SecretString secret_body(body);
  SecretString::wipe(body);
  net::Request request{.method = "POST",
                       .url = sign_ins::address(sign_ins::Site::openrouter) + "/api/v1/auth/keys"};
  request.headers.emplace_back("Content-Type", std::string_view("application/json"));
  request.body = secret_body.view();
  request.cancel = cancel;
  const auto answer = sign_ins::request_json(std::move(request));
  if (!answer) return told("Could not reach OpenRouter");
  // The status is not looked at: without a key in the answer it is a failure, whatever the code.
  // The key is a view into the answer and must be copied before that goes.
  const std::string_view key = json::textMember(answer->value, "key");
  if (key.empty()) return told("OpenRouter did not return a key");
  return SecretString(key);
}

}  // namespace

Outcome<SecretString> sign_in_loopback(const std::function<bool(const std::string& url)>& browse,
                                       const CancelToken& cancel) {
  // Port 0 lets the system choose a free one, which listener->port() then tells.
  auto listener = CallbackListener::open({0});
  if (!listener) return told(listener.error());
  const SecretString verifier = oauth::makeVerifier();
  // OpenRouter sends back only the code. What tells our return from a forged one is the path.
  const std::string path = fmt::format("/callback/{}", oauth::makeVerifier().view());
  oauth::Form query;
  query.add("callback_url", fmt::format("http://localhost:{}{}", listener->port(), path));
  query.add("code_challenge", oauth::makeChallenge(verifier)).add("code_challenge_method", "S256");
  const std::string url =
      fmt::format("{}/auth?{}", sign_ins::address(sign_ins::Site::openrouter), query.text());
  if (!browse(url)) return told("Could not open the browser");

  const CallControl control{.deadline = std::chrono::steady_clock::now() + std::chrono::minutes(5),
                            .cancel = cancel};
  auto back = listener->wait({.path = path, .secretPath = true}, control, [] { return std::nullopt; });
  if (!back)
    return told(back.error() == Error::LoginTimedOut ? "Sign-in timed out" : "Sign-in was cancelled");
  if (back->code.empty()) return told("Sign-in was cancelled");
  auto key = exchange_code(back->code, verifier, cancel);
  // Answered after the exchange, so that the page can tell whether the key really came.
  if (back->browser) back->browser->answer(key.has_value());
  return key;
}

}  // namespace tarv::openrouter
