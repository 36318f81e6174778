/*
 * Sends one JSON-RPC request and reports the HTTP status with what the WWW-Authenticate header
 * asks for, all within 15 seconds.
 */
#include "engine/mcp/sign_in/probe.h"

namespace tarv::mcp_oauth {

Probe probe(const std::string& serverUrl, const SecretString& token, const CancelToken& cancel,
            std::vector<net::Header> headers) {
  net::Request request{.method = "POST", .url = serverUrl, .headers = std::move(headers)};
  request.headers.emplace_back("Content-Type", std::string_view("application/json"));
  request.headers.emplace_back("Accept", std::string_view("application/json, text/event-stream"));
  if (!token.empty()) request.headers.emplace_back("Authorization", net::bearer(token));
  request.body = R"({"jsonrpc":"2.0","id":0,"method":"server/discover","params":{}})";
  request.cancel = cancel;
  request.deadline = std::chrono::steady_clock::now() + std::chrono::seconds(15);
  net::Exchange exchange;
  // A request that fails, a cancelled one included, leaves the status at 0, so that callers can
  // tell silence from a refusal.
  if (!exchange.send(request)) return {};
  const std::string* challenge = exchange.head().find("www-authenticate");
  return {exchange.head().status, parseChallenge(challenge ? *challenge : "")};
}

}  // namespace tarv::mcp_oauth
