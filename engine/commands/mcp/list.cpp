/*
 * Lists the configured servers as JSON or as a table, from the status that a fresh manager
 * reports. It doesn't ask the servers for their tools, as showing a single one does, and so passes
 * no authorizer.
 */
#include "engine/commands/mcp/status_text.h"
#include "engine/terminal/table.h"

namespace tarv::mcp_cli {
namespace {

std::string asJson(const Context& context, const McpManager& manager) {
  std::string text;
  json::JsonWriter out(text);
  out.beginObject().key("servers").beginArray();
  for (const mcp::Server* server : manager.servers()) {
    const McpServerStatus status = server->status();
    out.beginObject();
    writeStatus(out, context, status, hasLogin(context, server->config()));
    // Null stands for a number of tools that isn't known, which differs from 0.
    out.memberOrNull("tools", status.tools).endObject();
  }
  out.endArray().endObject();
  return text;
}

std::string asTable(const Context& context, const McpManager& manager) {
  std::vector<terminal::Row> rows;
  for (const mcp::Server* server : manager.servers()) {
    const McpServerStatus status = server->status();
    rows.push_back({shown(status.name), status.origin, std::string(transportWord(status.transport)),
                    describeStatus(status, hasLogin(context, server->config()))});
  }
  return terminal::table({{"NAME"}, {"SOURCE"}, {"TRANSPORT"}, {"STATUS"}}, rows);
}

}  // namespace

// JSON is chosen before the test for an empty list, so scripts get {"servers":[]} rather than the
// sentence meant for people.
Result<int> listServers(const Context& context, const Request& request) {
  const McpManager manager(context.managerFor(TRY(context.load()), nullptr));
  if (request.json) {
    TRY(output::writeLine(context.out, asJson(context, manager)));
  } else if (manager.servers().empty()) {
    TRY(output::writeLine(context.out, "No MCP servers configured. Add one with: tarv mcp add NAME URL"));
  } else {
    TRY(context.out.write(asTable(context, manager)));
  }
  return commands::succeeded;
}

}  // namespace tarv::mcp_cli
