/*
 * Asks the service behind an account about its usage and boils the result down to a status with a
 * body, or to one of three errors. fetchTarget joins the base address of the target with the path
 * of the request, sends the probe under a deadline and then sorts the failures.
 */
#include "engine/usage/fetch.h"

#include "engine/auth/store/addresses.h"
#include "engine/base/system/trace.h"
#include "engine/config/connections/gateway_endpoint.h"
#include "engine/providers/account_probe.h"
#include "engine/providers/model_request.h"

namespace tarv::usage {
namespace {

using providers::AccountKind;

// The value of the target is the index, so the names must keep the order of the enum.
std::string_view targetName(Target target) {
  constexpr std::string_view names[] = {"gateway", "quorvel_api", "chatgpt", "grok"};
  return names[static_cast<std::size_t>(target)];
}

std::string baseOf(Target target) {
  const auto address = [](const char* variable, std::string_view usual) {
    // An address that testableUrl refuses gives way to the usual one. Slashes at the end are cut
    // because the paths bring their own.
    std::string url =
        providers::testableUrl(variable, usual, Error::InvalidE2EOAuthEndpoint).value_or(std::string(usual));
    while (url.ends_with('/')) url.pop_back();
    return url;
  };
  switch (target) {
    case Target::gateway:
      return connections::gatewayBaseUrl();
    case Target::accountApi:
      return address("TARV_TEST_OAUTH_ISSUER_URL", addresses::accountApi);
    case Target::chatgpt:
      return address("TARV_TEST_CHATGPT_ORIGIN", "https://chatgpt.com");
    case Target::grok:
      break;
  }
  return address("TARV_TEST_GROK_ORIGIN", "https://cli-chat-proxy.grok.com/v1");
}

}  // namespace

Result<Response> fetchTarget(const Request& request, const CancelToken& cancel) {
  providers::AccountProbe probe{
      .url = baseOf(request.target) + request.path, .token = request.token, .teamId = request.teamId};
  // Leans on the order of Target: chatgpt and grok stand last, so an accountId set for the other
  // two is ignored.
  if (request.accountId && request.target >= Target::chatgpt) {
    probe.kind = request.target == Target::chatgpt ? AccountKind::chatgpt : AccountKind::grok;
    probe.accountId = *request.accountId;
  }
  const CallControl control{.deadline = std::chrono::steady_clock::now() + std::chrono::seconds(15),
                            .cancel = cancel};
  auto answer = providers::probeAccount(probe, control);
  // An answer with an error status such as 403 is still a result here; judging the status is left
  // to the caller.
  if (answer) {
    log::trace("usage", "target={} status={}", targetName(request.target), answer->head.status);
    return Response{answer->head.status, std::move(answer->body)};
  }
  const Error error = answer.error();
  if (error == Error::Cancelled) return fail(error);
  log::trace("usage", "target={} err={}", targetName(request.target), errorName(error));
  // An answer that is too large or malformed becomes BadResponse, and what remains becomes
  // Unavailable.
  const bool broken = error == Error::UsageResponseTooLarge ||
                      net::classifyReadError(error).kind == net::TransferFailureKind::badResponse;
  return fail(broken ? Error::BadResponse : Error::Unavailable);
}

}  // namespace tarv::usage
