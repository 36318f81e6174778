/*
 * Sends one request to an authorization server and picks from the answer what OAuth callers need:
 * status, body, nonce and date. A status that reports failure is still returned as a response, so
 * callers must check ok() themselves. The address helpers let a variable replace an endpoint for
 * tests, but only by one on this machine.
 */
#include "engine/auth/oauth/request.h"

#include "engine/base/system/env.h"
#include "engine/base/text/text.h"
#include "engine/net/http.h"
#include "engine/net/url.h"

namespace tarv::oauth {

Result<Response> exchange(const Request& request) {
  net::Request http{.method = request.kind == Body::none ? "GET" : "POST", .url = request.url};
  if (request.kind != Body::none) {
    http.headers.emplace_back(
        "Content-Type", std::string_view(request.kind == Body::form ? "application/x-www-form-urlencoded"
                                                                    : "application/json"));
  }
  http.headers.emplace_back("Accept", std::string_view("application/json"));
  if (!request.authorization.empty()) http.headers.emplace_back("Authorization", request.authorization);
  if (!request.dpopProof.empty()) http.headers.emplace_back("DPoP", request.dpopProof);
  // The request holds only a view of the body, so the caller's form must live until this call
  // returns.
  http.body = request.body;
  http.cancel = request.control.cancel;
  // Without a deadline the 15 seconds start here, at the call, not when the request was put
  // together.
  http.deadline =
      request.control.deadline.value_or(std::chrono::steady_clock::now() + std::chrono::seconds(15));
  auto answer = net::requestCancellable(http, request.answerLimit);
  if (!answer)
    return fail(answer.error() == Error::StreamTooLong ? Error::OAuthResponseTooLarge : answer.error());
  Response response{.status = answer->head.status, .body = SecretString(std::move(answer->body))};
  for (const auto& [name, value] : answer->head.headers) {
    // An empty header does not overwrite a value found earlier; of several filled ones the last
    // counts.
    if (value.empty()) continue;
    if (text::equalsIgnoreCase(name, "dpop-nonce")) response.dpopNonce = value;
    if (text::equalsIgnoreCase(name, "date")) response.date = value;
  }
  return response;
}

bool isLoopbackUrl(std::string_view url, bool strict) {
  if (net::parseEndpointUrl(url) != net::EndpointUrl::accepted) return false;
  const auto parts = url::splitUrl(url);
  return parts && (!strict || (parts->path.empty() && !parts->query && !parts->fragment));
}

Result<std::optional<std::string>> testUrl(std::string_view variable, Error invalid) {
  const auto url = env::get(variable);
  if (!url) return std::nullopt;
  if (!isLoopbackUrl(*url, false)) return fail(invalid);
  return std::string(*url);
}

// A variable with a bad address is an error and does not fall back to `usual`, so a mistyped test
// setting can't send tokens to the real service.
Result<std::string> endpointUrl(std::string_view variable, Error invalid, std::string usual) {
  auto test = TRY(testUrl(variable, invalid));
  return test ? std::move(*test) : std::move(usual);
}

}  // namespace tarv::oauth
