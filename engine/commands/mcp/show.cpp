/*
 * Connects to one server and prints its status, settings and tools, as JSON or as labelled rows.
 * showServer asks for the tools first and reads the status and the saved login afterwards, then
 * hands the same values to asJson or asRows. A server that can't be used is still described in
 * full, with the reason and often the next command to run; the exit status tells the difference.
 */
#include <fmt/format.h>

#include "engine/base/text/text.h"
#include "engine/base/text/text_width.h"
#include "engine/commands/mcp/status_text.h"
#include "engine/mcp/sign_in/login_keeper.h"

namespace tarv::mcp_cli {
namespace {

// The first line of what the server says about a tool.
std::string summaryOf(const McpTool& tool) {
  // A description without a newline is taken whole: find then gives npos, which substr reads as
  // "up to the end".
  return std::string(text::trim(std::string_view(tool.description).substr(0, tool.description.find('\n')),
                                text::wideBlanks));
}

std::string asJson(const Context& context, const mcp::Server& server, const McpServerStatus& status,
                   const McpToolList& tools, bool savedLogin) {
  std::string text;
  json::JsonWriter out(text);
  out.beginObject();
  writeStatus(out, context, status, savedLogin);
  // A server has either a command or a url, and the other member is null, so readers can rely on
  // both keys being there.
  const bool runs = status.transport == McpTransport::stdio;
  const std::string target = mcp::shownTarget(server.config());
  out.textOrNull("version", status.version)
      .textOrNull("url", runs ? "" : target)
      .textOrNull("command", runs ? target : "")
      .key("tools")
      .beginArray();
  for (const McpTool& tool : tools) {
    out.beginObject().member("name", tool.name).textOrNull("description", summaryOf(tool)).endObject();
  }
  out.endArray().endObject();
  return text;
}

std::string asRows(const mcp::Server& server, const McpServerStatus& status, const McpToolList& tools,
                   bool savedLogin) {
  std::string out = shown(status.name) + "\n";
  // Rows without a value are dropped, so callers pass what they have without testing it. Labels
  // are padded to 11 columns, which leaves at least 2 blanks behind "transport", the longest.
  const auto row = [&](std::string_view label, std::string_view value) {
    if (!value.empty()) out += fmt::format("  {:<11}{}\n", label, value);
  };
  const bool ready = status.state == McpServerState::ready;
  row("status", describeStatus(status, savedLogin));
  // The same field has two meanings: for a ready server it is why the tool list was refused,
  // otherwise it is why the server isn't ready and goes into the error row below.
  if (ready && !status.problem.empty()) row("tool list", "refused: " + text::sanitized(status.problem));
  if (status.toolsLeftOut > 0)
    row("left out", toolCount(status.toolsLeftOut) + ": a definition can't be used");
  row("version", shown(status.version));
  row("transport", transportWord(status.transport));
  // Whole: people approve what they read here.
  const McpServerConfig& config = server.config();
  row(status.transport == McpTransport::stdio ? "command" : "url", text::sanitized(mcp::shownTarget(config)));
  row("sets", variableNames(config.sets));
  row("reads", variableNames(config.reads));
  row("source", shown(status.origin));
  if (!ready) row("error", shown(status.problem));
  if (status.needsLogin) row("next", "tarv mcp login " + shown(status.name));
  if (status.state == McpServerState::waitingForApproval)
    row("next", "tarv mcp approve " + shown(status.name));
  if (tools.empty()) return out;

  row("tools", std::to_string(tools.size()));
  std::size_t width = 0;
  // Measured in columns on the terminal, not bytes, and on the names as shown, or wide characters
  // would push the summaries out of line.
  for (const McpTool& tool : tools) width = std::max(width, text::displayWidth(shown(tool.name)));
  for (const McpTool& tool : tools) {
    const std::string name = shown(tool.name);
    const std::string summary = shown(summaryOf(tool));
    out += "    " + name;
    // With a widest name of 9 columns, one of 4 gets 9 + 2 - 4 = 7 blanks. No name is wider than
    // width, so the subtraction can't wrap around.
    if (!summary.empty()) out.append(width + 2 - text::displayWidth(name), ' ').append(summary);
    out += '\n';
  }
  return out;
}

}  // namespace

Result<int> showServer(const Context& context, const Request& request) {
  // Declared before the manager, which holds a pointer to it, so that it is destroyed after it.
  McpLoginKeeper logins(context.workspace);
  McpManager manager(context.managerFor(TRY(context.load()), &logins));
  mcp::Server* server = manager.find(request.name);
  if (!server) {
    TRY(output::writeLine(
        context.err, fmt::format("No MCP server named {}. tarv mcp list shows them.", shown(request.name))));
    return commands::failed;
  }
  // Has to come before status(), which then reflects this attempt. A failure isn't returned: the
  // list stays empty and the status is printed all the same.
  const auto listed = server->tools(context.cancel);
  const McpToolList tools = listed ? **listed : McpToolList();
  const McpServerStatus status = server->status();
  const bool savedLogin = hasLogin(context, server->config());
  TRY(context.out.write(request.json ? asJson(context, *server, status, tools, savedLogin) + "\n"
                                     : asRows(*server, status, tools, savedLogin)));
  // Scripts can test a server by the exit status: it is success only if the server is ready and
  // doesn't want a login.
  const bool usable = status.state == McpServerState::ready && !status.needsLogin;
  return usable ? commands::succeeded : commands::failed;
}

}  // namespace tarv::mcp_cli
