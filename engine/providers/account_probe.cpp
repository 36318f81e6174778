/*
 * Sends one request to an account's endpoint, with the bearer token and the extra headers that its
 * kind calls for, and hands back the response.
 */
#include "engine/providers/account_probe.h"

namespace tarv::providers {

Result<net::Response> probeAccount(const AccountProbe& probe, const CallControl& control) {
  net::Request request;
  request.url = probe.url;
  request.acceptCompressed = true;
  request.cancel = control.cancel;
  request.deadline = control.deadline;
  const auto add = [&request](std::string_view name, std::string_view value) {
    request.headers.emplace_back(name, value);
  };
  request.headers.emplace_back("Authorization", net::bearer(probe.token));
  if (probe.teamId) add("x-quorvel-ai-gateway-team", *probe.teamId);
  if (probe.kind == AccountKind::grok) {
    add("X-XAI-Token-Auth", "xai-grok-cli");
    add("x-userid", probe.accountId);
    add("x-grok-client-identifier", "tarv");
  }
  if (probe.kind == AccountKind::chatgpt) {
    add("chatgpt-account-id", probe.accountId);
    add("originator", "tarv");
  }
  // The body may take up to 1 << 20 = 1048576 bytes. Only that overflow gets an error of its own
  // here; other failures pass through unchanged.
  auto response = net::requestCancellable(request, 1 << 20);
  if (!response && response.error() == Error::StreamTooLong) return fail(Error::UsageResponseTooLarge);
  return response;
}

}  // namespace tarv::providers
