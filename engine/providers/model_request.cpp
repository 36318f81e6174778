/*
 * Sends a request for a model list and sorts what goes wrong into a reason and a hint whether
 * another try may help. requestModels hands back the body of a 200 only; errors of the transfer
 * and other statuses each go through their own listFailure. testableUrl stands apart and lets an
 * environment variable replace a usual address.
 */
#include "engine/providers/model_request.h"

#include <algorithm>

#include "engine/base/system/env.h"
#include "engine/net/url.h"

namespace tarv::providers {

ModelListFailure listFailure(Error error) {
  // Settled before classifyReadError is asked, so its view of this error plays no part.
  if (error == Error::StreamTooLong) return {.reason = CatalogFailureReason::malformedResponse};
  const net::TransferFailure failure = net::classifyReadError(error);
  switch (failure.kind) {
    case net::TransferFailureKind::cancelled:
      return {.reason = CatalogFailureReason::cancellation};
    case net::TransferFailureKind::badResponse:
      return {.reason = CatalogFailureReason::malformedResponse, .retryable = failure.transient};
    default:
      break;
  }
  // Troubles that can pass by themselves; other transport errors are not marked for another try.
  constexpr Error passing[] = {Error::Timeout,
                               Error::ConnectionResetByPeer,
                               Error::SocketUnconnected,
                               Error::ConnectionTimedOut,
                               Error::HttpConnectionClosing,
                               Error::LocalAddressGone};
  return {.reason = CatalogFailureReason::transport,
          .retryable = std::ranges::find(passing, error) != std::end(passing)};
}

ModelListFailure listFailure(int status) {
  const bool server = status >= 500 && status <= 599;
  const auto reason = status == 401 || status == 403 ? CatalogFailureReason::authentication
                      : status == 429                ? CatalogFailureReason::rateLimited
                      : server                       ? CatalogFailureReason::gatewayUnavailable
                                                     : CatalogFailureReason::httpStatus;
  // 501 and 505 say that the server doesn't support the request, so repeating it won't help, while
  // a 503 may pass.
  return {.reason = reason,
          .status = status,
          .retryable = status == 429 || (server && status != 501 && status != 505)};
}

// The status is 200 because the request itself succeeded and just its body was of no use.
ModelListFailure unreadableList() {
  return {.reason = CatalogFailureReason::malformedResponse, .status = 200};
}

std::expected<std::string, ModelListFailure> requestModels(net::Request request, std::size_t maxBody,
                                                           const CallControl& control) {
  request.cancel = control.cancel;
  const net::Instant limit = std::chrono::steady_clock::now() + std::chrono::seconds(30);
  // A caller's deadline can shorten the 30 seconds but not extend them.
  request.deadline = std::min(limit, control.deadline.value_or(limit));
  auto response = net::requestCancellable(request, maxBody);
  if (!response) return std::unexpected(listFailure(response.error()));
  const int status = response->head.status;
  // Google's word for a bad key; its 400 may be about the region, too.
  const bool badKey = status == 400 && response->body.contains("API_KEY_INVALID");
  // Passed on as 401, a bad key is reported as an authentication failure; a plain 400 would be
  // httpStatus.
  if (status != 200) return std::unexpected(listFailure(badKey ? 401 : status));
  return std::move(response->body);
}

Result<std::string> testableUrl(const char* variable, std::string_view usual, Error invalid) {
  const auto url = env::get(variable);
  if (!url) return std::string(usual);
  // A variable that is set but not accepted is an error, not a silent return to the usual address.
  if (net::parseEndpointUrl(*url) != net::EndpointUrl::accepted) return fail(invalid);
  return std::string(*url);
}

}  // namespace tarv::providers
