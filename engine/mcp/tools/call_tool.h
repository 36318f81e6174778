// Runs one call of an MCP tool, and says what became of it in words that a model can act on.
#pragma once

#include "engine/conversation/image.h"
#include "engine/mcp/manager.h"

namespace tarv {

struct McpCallOptions {
  std::size_t resultBytes = 32768;
  bool plain = false;       // as a person reads it, without images; else for the model
  bool slashLogin = false;  // the user can type /mcp commands
  mcp::CallWatch watch;
  CancelToken cancel;
};

struct McpCallResult {
  enum class Kind : std::uint8_t {
    done,
    failed,    // says the tool
    notDone,   // or nobody knows: the text says why
    tooLarge,  // the tool ran, but its answer is lost
  };
  Kind kind = Kind::done;
  std::string text;
  std::vector<ToolImage> images;
  std::string summary;  // one line for the user, where the text is long; may be empty
};

namespace mcp_tools {

// `arguments`: a JSON object as text. Errors: Cancelled, ServerFull.
Result<McpCallResult> callTool(const McpManager::Found& tool, std::string_view arguments,
                               const McpCallOptions& options);

// "MCP server 'docs' needs a login. Ask the user to run tarv mcp login docs in a terminal, then try again."
std::string loginNeeded(const McpServerConfig& server, std::string_view reason, bool slashLogin);

// Why none of the server's tools can be had; empty when they can.
std::string unavailableText(const mcp::Server& server, bool slashLogin);

}  // namespace mcp_tools
}  // namespace tarv
