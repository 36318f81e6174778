/*
 * Describes each configured MCP server by the same six facts, as text lines or as one JSON object.
 * factsOf builds the list and both writers loop over it, so a fact added there shows up in both
 * forms. Only the configuration is read, so connection and authentication are fixed at
 * not_checked.
 */
#include "engine/commands/status_mcp.h"

#include <fmt/format.h>

#include <array>

#include "engine/base/text/display_text.h"

namespace tarv::status {
namespace {

using Facts = std::array<std::pair<std::string_view, std::string_view>, 6>;

Facts factsOf(const McpServerConfig& server) {
  // Enum values index these tables, so their order has to follow the enums, and a new enumerator
  // needs a new entry or the lookup runs past the end. A source with the value 3, for example,
  // gives source=mod with scope=profile.
  constexpr std::string_view sources[] = {"profile", "acp", "workspace", "mod"};
  constexpr std::string_view scopes[] = {"profile", "acp_session", "workspace", "profile"};
  constexpr std::string_view admissions[] = {"pending", "approved", "rejected"};
  constexpr std::string_view transports[] = {"stdio", "http", "sse"};
  const auto at = [](auto value) { return static_cast<std::size_t>(value); };
  // Approval is shown for servers from the project's configuration alone; for the others the
  // stored value is ignored.
  const bool judged = server.source == McpConfigSource::project;
  return {{{"source", sources[at(server.source)]},
           {"scope", scopes[at(server.source)]},
           {"admission", judged ? admissions[at(server.approval)] : "not_applicable"},
           {"transport", transports[at(server.transport)]},
           {"connection", "not_checked"},
           {"authentication", "not_checked"}}};
}

}  // namespace

std::string mcpText(const McpConfig& config) {
  std::string text = fmt::format(
      "[status] mcp_connection_check=not_checked\n[status] mcp_servers={} mcp_configuration_issues={}\n",
      config.servers.size(), config.notes.size());
  for (const McpServerConfig& server : config.servers) {
    // Names and notes are sanitized for display in this form; mcpJson hands them to the JSON
    // writer as they are.
    text += "[status] mcp_server=" + text::sanitized(server.name);
    for (const auto& [name, value] : factsOf(server)) text += fmt::format(" {}={}", name, value);
    text += '\n';
  }
  for (const std::string& note : config.notes)
    text += fmt::format("[status] mcp_configuration_issue={}\n", text::sanitized(note));
  return text;
}

std::string mcpJson(const McpConfig& config) {
  std::string text;
  json::JsonWriter out(text);
  out.beginObject().member("connection_check", "not_checked").key("servers").beginArray();
  for (const McpServerConfig& server : config.servers) {
    out.beginObject().member("name", server.name);
    for (const auto& [name, value] : factsOf(server)) out.member(name, value);
    out.endObject();
  }
  out.endArray().key("configuration_issues").beginArray();
  for (const std::string& note : config.notes) out.value(note);
  out.endArray().endObject();
  return text;
}

}  // namespace tarv::status
