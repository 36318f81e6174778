/*
 * Records a person's decision about the MCP servers that a project configures. Both commands load
 * the project's servers, narrow the list to those the request means, refuse if none is left, and
 * save the choice through saveChoice. Approving also prints what each server does before anything
 * is saved, and confirms only after every save has worked.
 */
#include <fmt/format.h>

#include "engine/base/error_text.h"
#include "engine/base/files/home.h"
#include "engine/commands/mcp/status_text.h"
#include "engine/config/settings/settings_update.h"

namespace tarv::mcp_cli {
namespace {

using Operation = ProjectMcpPatch::Operation;

// Saves one patch per server and stops at the first failure, so earlier servers in the list keep
// their new choice. The digest goes in with the name and the workspace, which ties the choice to
// the configuration that was loaded. A home directory that can't be opened is reported at the
// first server; an empty list would succeed without a word, so callers rule it out first.
Result<int> saveChoice(const Context& context, const std::vector<McpServerConfig>& servers,
                       Operation operation) {
  const auto home = HomeDir::open(context.userHome, HomeDir::Access::own);
  for (const McpServerConfig& server : servers) {
    const auto saved = home ? settings::applyPatch(*home, ProjectMcpPatch{context.workspace, operation,
                                                                          server.name, server.digest})
                            : fail(home.error());
    if (saved) continue;
    TRY(output::writeLine(context.err,
                          fmt::format("Couldn't save that choice: {}.", errorMessage(saved.error()))));
    return commands::failed;
  }
  return commands::succeeded;
}

// All of it: what comes behind the program's name may do as much as the program.
std::string describe(const McpServerConfig& server) {
  // The transport decides the verb: a stdio server is a program that gets started, any other is an
  // address to connect to. Variables that the configuration sets and those it takes from the user
  // are listed apart, and an empty list adds no line.
  const bool runs = server.transport == McpTransport::stdio;
  std::string text = fmt::format("{} {}: {}", shown(server.name), runs ? "runs" : "connects to",
                                 text::sanitized(mcp::shownTarget(server)));
  if (!server.sets.empty()) text += "\n  with its own " + variableNames(server.sets);
  if (!server.reads.empty()) text += "\n  and gets your " + variableNames(server.reads);
  return text;
}

Result<int> refuse(const Context& context, std::string_view name) {
  TRY(output::writeLine(context.err,
                        name.empty() ? "No project servers are waiting for approval."
                                     : fmt::format("No project server named {} in .mcp.json.", shown(name))));
  return commands::failed;
}

}  // namespace

Result<int> approveServers(const Context& context, const Request& request) {
  // Checked before anything is loaded or saved, so that the agent's own shell commands do not
  // approve servers for it.
  if (env::get("AI_AGENT") == "tarv") {
    TRY(output::writeLine(context.err,
                          "tarv mcp approve needs a person, so it does not run inside tarv's own agent."));
    return commands::failed;
  }
  std::vector<McpServerConfig> servers =
      mcp_config::loadProject({.userHome = context.userHome, .workspace = context.workspace}).servers;
  // Without a name this keeps every server that is not rejected, those already approved included.
  // With a name it keeps just that server, even a rejected one, so naming a server is the way to
  // take back a rejection.
  std::erase_if(servers, [&](const McpServerConfig& server) {
    return request.name.empty() ? server.approval == McpApproval::rejected : server.name != request.name;
  });
  if (servers.empty()) return refuse(context, request.name);
  for (const McpServerConfig& server : servers) TRY(output::writeLine(context.out, describe(server)));
  // A nonzero status means that saveChoice has already told the user, so no server is reported as
  // approved.
  if (const int status = TRY(saveChoice(context, servers, Operation::approve))) return status;
  for (const McpServerConfig& server : servers)
    TRY(output::writeLine(context.out, fmt::format("Approved {}.", shown(server.name))));
  return commands::succeeded;
}

Result<int> rejectServer(const Context& context, const Request& request) {
  std::vector<McpServerConfig> servers =
      mcp_config::loadProject({.userHome = context.userHome, .workspace = context.workspace}).servers;
  // The name has to match exactly, and the server's present approval plays no part, so an approved
  // server can be rejected later.
  std::erase_if(servers, [&](const McpServerConfig& server) { return server.name != request.name; });
  if (servers.empty()) return refuse(context, request.name);
  if (const int status = TRY(saveChoice(context, servers, Operation::reject))) return status;
  TRY(output::writeLine(
      context.out, fmt::format("Rejected {}. tarv won't start it in this project.", shown(request.name))));
  return commands::succeeded;
}

}  // namespace tarv::mcp_cli
