// A tool that an MCP server lists, and the names that the model calls them by.
#pragma once

#include <expected>
#include <map>
#include <mutex>
#include <string>
#include <vector>

#include "engine/base/json/json.h"

namespace tarv {

struct McpTool {
  std::string name;       // as the server knows it
  std::string modelName;  // as the model does: "mcp_github_create_issue"
  std::string title;      // for people, one line; may be empty
  std::string description;
  std::string inputSchema;  // JSON text of an object
  bool readOnly = false;    // says the server
};

namespace mcp_tools {

// One entry of a server's list, without its model name. Errors: InvalidTool, InvalidSchema,
// SchemaLimitExceeded, NestingTooDeep, MetadataLimitExceeded.
Result<McpTool> readTool(const json::Value& entry);

// Names for the model: the same tool keeps its name as long as this lives, and no two share one.
class ToolNames {
 public:
  // Among which servers the next names have to be unmistakable.
  void setServers(std::vector<std::string> servers);
  // Error: McpToolNameTaken.
  Result<std::string> assign(std::string_view server, std::string_view tool);
  // The server whose tool was given this name; empty when none was.
  std::string serverOf(std::string_view modelName) const;

 private:
  bool isPlain(std::string_view server, std::string_view tool, std::string_view name) const;  // mutex_ held

  mutable std::mutex mutex_;
  std::vector<std::string> servers_;
  struct Owner {
    std::string server;
    std::string tool;
  };
  std::map<std::string, Owner, std::less<>> owners_;
};

// Whether a tool of this server may have this name, so that it is worth asking the server.
bool mayBelongTo(std::string_view modelName, std::string_view server);

}  // namespace mcp_tools
}  // namespace tarv
