// Which servers of a project's .mcp.json the user let run in a workspace.
#pragma once

#include <map>
#include <string>
#include <vector>

#include "engine/base/json/json.h"

namespace tarv {

struct McpApprovals {
  std::vector<std::string> approved;
  std::vector<std::string> rejected;  // rejection wins
  // What an approved server was at that time, as a digest of its entry: a changed one waits for approval
  // again.
  std::map<std::string, std::string> digests;
  bool approveAll = false;
  std::vector<std::string> overlap;  // approved and rejected at once: to be told

  enum class Choice : std::uint8_t { undecided, approved, rejected };
  Choice of(const std::string& server, const std::string& digest) const;
};

namespace values {

// Reads a workspace's entry; null for none. Errors: InvalidProjectMcpChoices, McpConfigInvalidStringArray.
Result<McpApprovals> readProjectMcpApprovals(const json::Value* entry);

}  // namespace values
}  // namespace tarv
