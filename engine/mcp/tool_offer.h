// Puts an MCP server's tool before the model, within the context limits that the user set.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "engine/config/values/context_limits.h"

namespace tarv {

struct McpToolDescription {
  std::string_view name;
  std::string_view modelName;  // as the model and the user know it
  std::string_view description;
  std::string_view inputSchema;                        // JSON
  std::optional<std::string_view> serverInstructions;  // given once, with the server's first tool
};

struct McpToolOffer {
  std::string text;  // the definition for the model, or why there is none
  std::string note;  // for the user, about a cut or a refusal; empty when all is there
  bool rejected = false;
};

namespace mcp_tools {

McpToolOffer offerTool(const McpToolDescription& tool, const ContextLimitTable& limits);

}  // namespace mcp_tools
}  // namespace tarv
