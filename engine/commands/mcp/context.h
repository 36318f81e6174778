// What the subcommands of `tarv mcp` work with.
#pragma once

#include <string>

#include "engine/base/cancel.h"
#include "engine/base/system/output.h"
#include "engine/base/text/display_text.h"
#include "engine/commands/mcp/request.h"
#include "engine/mcp/config/load.h"
#include "engine/mcp/manager.h"

namespace tarv::mcp_cli {

struct Context {
  output::Sink& out;
  output::Sink& err;
  std::string userHome;
  std::string workspace;
  CancelToken cancel;

  // The servers of this folder; what is wrong with their files goes to the error output.
  Result<McpConfig> load() const {
    McpConfig config = mcp_config::load({.userHome = userHome, .workspace = workspace});
    for (const std::string& note : config.notes)
      TRY(output::writeLine(err, "note: " + text::sanitized(note)));
    return config;
  }
  McpManager::Setup managerFor(McpConfig config, McpAuthorizer* authorizer) const {
    return {.servers = std::move(config.servers),
            .workspace = workspace,
            .userHome = userHome,
            .authorizer = authorizer};
  }
};

// A name as messages show it.
inline std::string shown(std::string_view name) {
  return text::collapseToOneLine(name, 240);
}

// Each answers the exit status.
Result<int> listServers(const Context& context, const Request& request);
Result<int> showServer(const Context& context, const Request& request);
Result<int> addServer(const Context& context, const Request& request);
Result<int> removeServer(const Context& context, const Request& request);
Result<int> approveServers(const Context& context, const Request& request);
Result<int> rejectServer(const Context& context, const Request& request);
Result<int> signIn(const Context& context, const Request& request);
Result<int> signOut(const Context& context, const Request& request);
Result<int> callTool(const Context& context, const Request& request);

// For a server that may be talked to.
Result<int> signInTo(const Context& context, const McpServerConfig& server, bool openBrowser);
bool mayOpenBrowser();  // there is one to open here

}  // namespace tarv::mcp_cli
