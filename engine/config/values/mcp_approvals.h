// Which servers of a project's .mcp.json the user let run in a workspace.
#pragma once

#include <string>
#include <vector>

#include "engine/base/json/json.h"

namespace tarv {

struct McpApprovals {
  std::vector<std::string> approved;
  std::vector<std::string> rejected;  // rejection wins
  bool approveAll = false;
  std::vector<std::string> overlap;  // approved and rejected at once: to be told
};

namespace values {

// Reads a workspace's entry; null for none. Errors: InvalidProjectMcpChoices, McpConfigInvalidStringArray.
Result<McpApprovals> readProjectMcpApprovals(const json::Value* entry);

}  // namespace values
}  // namespace tarv
