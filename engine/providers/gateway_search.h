// Searches the web through the gateway: a model there calls a search engine's tool and writes down what it
// found.
#pragma once

#include <expected>
#include <string>
#include <string_view>
#include <vector>

#include "engine/base/json/json.h"
#include "engine/conversation/usage.h"
#include "engine/providers/backend.h"

namespace tarv {

struct WebSearchQuery {
  std::string text;
  std::vector<std::string> allowedDomains;  // one of the two lists is empty
  std::vector<std::string> blockedDomains;
};

struct WebSearchResult {
  std::string title;
  std::string url;
  std::vector<std::string> excerpts;
};

struct WebSearchAnswer {
  std::string engine;  // "Exa"
  std::string text;    // what the model there has written; may be empty
  std::vector<WebSearchResult> results;
  std::vector<std::string> problems;  // why there may be more to find
  TokenUsage usage;
};

struct WebSearchFailure {
  Error error;
  std::string reason;  // the gateway's words, secrets masked; may be empty
};

namespace gateway {

// The name of TARV_WEB_SEARCH_BACKEND, or the usual one. Error: InvalidWebSearchBackend.
Result<std::string> searchBackend();

// The body of the request. Error: InvalidWebSearchBackend.
Result<std::string> encodeSearch(std::string_view backend, const WebSearchQuery& query,
                                 const std::vector<std::string>& upstreamProviders);

// Out of a search engine's answer, whichever that is.
std::vector<WebSearchResult> readSearchResults(const json::Value& answer, std::size_t most);

// `request` says as whom, with which model and how long. Errors: those of buildCallOutcome,
// GatewayRequestFailed.
std::expected<WebSearchAnswer, WebSearchFailure> search(ProviderBackend& gateway, const WebSearchQuery& query,
                                                        ModelCallRequest request);

}  // namespace gateway
}  // namespace tarv
