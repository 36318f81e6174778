// The search through which the model finds the tools of the session's MCP servers.
#pragma once

#include "engine/config/values/context_limits.h"
#include "engine/mcp/manager.h"

namespace tarv {

struct McpSearchRequest {
  std::string words;   // may be empty with a server: all of its tools
  std::string server;  // to search alone; empty: all
  std::size_t limit = 5;
  std::string cursor;  // of an earlier page
};

struct McpSearchResult {
  std::string json;                  // {"tools":[…],"count":…,"total_matches":…,…}
  std::vector<std::string> notices;  // lines for the user: what was left out, and which servers are of no use
};

namespace mcp_tools {

struct SearchScope {
  const ContextLimitTable& limits;
  std::size_t resultBytes;                                  // that the answer may take
  std::function<bool(std::string_view modelName)> allowed;  // false for tools that a rule forbids altogether
  bool slashLogin = false;
};
// Starts the servers that it searches. Errors: Cancelled, QueryTooLong, InvalidCursor, StaleCursor.
Result<McpSearchResult> search(McpManager& manager, const McpSearchRequest& request, const SearchScope& scope,
                               const CancelToken& cancel);

}  // namespace mcp_tools
}  // namespace tarv
