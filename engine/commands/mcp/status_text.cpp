/*
 * Turns an McpServerStatus into the short phrase that people read and into the JSON members that
 * scripts read. Both take their word for the state from one table, so the two can't name different
 * states. The caller looks up whether a login is saved and passes it in; an idle server that
 * doesn't need a login is the one case in which it shows.
 */
#include "engine/commands/mcp/status_text.h"

#include <fmt/format.h>

#include "engine/mcp/sign_in/logins.h"

namespace tarv::mcp_cli {
namespace {

using State = McpServerState;

// As JSON and as people read it.
struct Words {
  std::string_view tag;
  std::string_view text;
};

// The table is indexed by the value of McpServerState, so its rows must keep the order of that
// enum, and a new state needs a row at the same place.
Words wordsOf(const McpServerStatus& status) {
  constexpr Words words[] = {{"idle", "idle"},
                             {"connecting", "connecting"},
                             {"ready", "ready"},
                             {"retrying", "retrying"},
                             {"failed", "failed"},
                             {"disabled", "disabled"},
                             {"waiting_for_approval", "waiting for approval"},
                             {"rejected", "rejected"},
                             {"not_supported", "not supported"},
                             {"missing_env", "needs"},
                             {"invalid_env", "can't use"}};
  // A needed login outranks the states up to failed, but a server that is, say, disabled or
  // rejected keeps that word.
  if (status.needsLogin && status.state <= State::failed) return {"needs_login", "needs login"};
  return words[static_cast<std::size_t>(status.state)];
}

std::string fileOf(const Context& context, const McpServerStatus& status) {
  // Any source other than project is given the user's file, just as writeStatus calls it
  // "profile".
  if (status.source == McpConfigSource::project) return mcp_config::projectFilePath(context.workspace);
  return mcp_config::userFilePath(context.userHome);
}

}  // namespace

bool hasLogin(const Context& context, const McpServerConfig& server) {
  // A login is looked for over http alone; sse gets false without a lookup. A store that can't be
  // read also gives false, the same as no login.
  if (server.transport != McpTransport::http) return false;
  const auto login = mcpLogins::find(mcpLogins::ownerOf(server, context.workspace));
  return login && *login;
}

std::string variableNames(const std::vector<std::string>& names) {
  std::string list;
  // The separator goes before each name but the first, so an empty list gives an empty text.
  for (const std::string& name : names) list += (list.empty() ? "" : ", ") + shown(name);
  return list;
}

std::string toolCount(std::size_t count) {
  return fmt::format("{} tool{}", count, count == 1 ? "" : "s");
}

std::string_view transportWord(McpTransport transport) {
  // Indexed by the value of McpTransport, so the order must match that enum.
  constexpr std::string_view words[] = {"stdio", "http", "sse"};
  return words[static_cast<std::size_t>(transport)];
}

std::string describeStatus(const McpServerStatus& status, bool savedLogin) {
  std::string text(wordsOf(status).text);
  const auto note = [&](std::string_view more) { text.append(" · ").append(more); };
  // The state's word is only half a phrase here and the variable completes it: "needs $TOKEN" or
  // "can't use $TOKEN".
  if (status.state == State::missingVariable || status.state == State::invalidVariable)
    return fmt::format("{} ${}", text, status.variable);
  if (status.needsLogin) return text;
  if (status.state == State::idle) {
    if (status.tools) note(toolCount(*status.tools));
    if (status.transport == McpTransport::stdio) note("starts on demand");
    if (savedLogin) note("saved login");
  } else if (status.state == State::ready) {
    // A problem on a ready server is about its tool list. With 3 tools the text is "ready · 3
    // tools · newer list refused", with 0 the count is dropped, and with no list at all it is
    // "ready · tool list refused".
    const bool stale = !status.problem.empty();
    if (status.tools && (!stale || *status.tools > 0)) note(toolCount(*status.tools));
    if (stale) note(status.tools ? "newer list refused" : "tool list refused");
  }
  return text;
}

void writeStatus(json::JsonWriter& out, const Context& context, const McpServerStatus& status,
                 bool savedLogin) {
  const bool ready = status.state == State::ready;
  out.member("name", status.name)
      .member("source", status.source == McpConfigSource::project ? "project" : "profile")
      .member("file", fileOf(context, status))
      .member("transport", transportWord(status.transport))
      .member("status", wordsOf(status).tag)
      .key("login");
  // The same case in which describeStatus notes a saved login; in the others the member is null,
  // which doesn't mean that none is saved.
  if (status.state == State::idle && !status.needsLogin && savedLogin) {
    out.value("saved");
  } else {
    out.null();
  }
  // The problem text lands in one of two members: tools_error if the server is ready, else error.
  out.textOrNull("error", ready ? "" : status.problem).textOrNull("tools_error", ready ? status.problem : "");
  out.key("tools_left_out");
  if (status.toolsLeftOut == 0) {
    out.null();
  } else {
    out.beginObject()
        .member("count", static_cast<std::uint64_t>(status.toolsLeftOut))
        .member("reason", "a definition can't be used")
        .endObject();
  }
}

}  // namespace tarv::mcp_cli
