/*
 * Turns the JSON text of a configuration file into servers and notes. parseFile finds the object
 * that holds the servers and hands it to parseServers, which appends to the caller's McpConfig. A
 * fault in the file as a whole ends with no servers and a note, while a fault in one entry costs
 * that entry alone. For a project's file each server also gets a digest of its JSON, and its
 * approval is looked up by name and digest together.
 */
#include "engine/mcp/config/file.h"

#include <fmt/format.h>

#include <algorithm>

#include "engine/base/digest/digest.h"
#include "engine/base/files/home.h"
#include "engine/base/text/display_text.h"
#include "engine/base/text/text.h"
#include "engine/config/settings/settings_file.h"
#include "engine/mcp/config/entry.h"
#include "engine/mcp/config/variables.h"

namespace tarv::mcp_config {
namespace {

// "MCP-Servers", "mcp_server" and the like.
bool isServersAlias(std::string_view key) {
  std::string letters;
  for (const char c : key) {
    if (text::isLetterOrDigit(c)) letters += text::toLower(c);
  }
  // The right spelling matches too, as "mcpServers" becomes "mcpservers", so a caller that looks
  // for mistakes must rule out isServersKey first.
  return text::isOneOf(letters, {"mcpserver", "mcpservers", "modelcontextprotocol",
                                 "modelcontextprotocolserver", "modelcontextprotocolservers", "servers"});
}

bool isServersKey(std::string_view key) {
  return key == "mcp" || key == "mcpServers";
}

// Needs server.digest to be filled in already. Since the digest is part of the question, an entry
// that was changed under its old name is asked about anew.
McpApproval approvalOf(const McpApprovals& approvals, const McpServerConfig& server) {
  switch (approvals.of(server.name, server.digest)) {
    case McpApprovals::Choice::approved:
      return McpApproval::approved;
    case McpApprovals::Choice::rejected:
      return McpApproval::rejected;
    case McpApprovals::Choice::undecided:
      break;
  }
  return McpApproval::undecided;
}

// Servers under "mcpServers" that stand only there, when "mcp" is the key that counts.
void noteIgnoredAlias(const json::Value& root, const std::string& origin, std::vector<std::string>& notes) {
  // The caller must know that "mcp" is there, because the loop uses what root.find("mcp") returns
  // without a check.
  const json::Value* ignored = root.find("mcpServers");
  if (!ignored || !ignored->object()) return;
  for (const json::Member& member : *ignored->object()) {
    // With "a" under "mcp" and both "a" and "b" under "mcpServers", only "b" gets a note.
    if (root.find("mcp")->find(member.key)) continue;
    notes.push_back(
        serverNote(origin, member.key,
                   "was skipped: the file has both \"mcp\" and \"mcpServers\", and tarv reads only "
                   "\"mcp\"; merge them into one"));
  }
}

}  // namespace

std::string userFileLabel() {
  return std::string(home::homeWord()) + "/mcp.json";
}

std::string serverNote(std::string_view origin, std::string_view server, std::string_view text) {
  // `text` is a clause without its full stop, which is added here.
  return fmt::format("{} server '{}' {}.", origin, text::truncateWithEllipsis(server, 160), text);
}

std::string misspelledKey(const json::Value& root, std::string_view server) {
  if (!root.object()) return {};
  for (const json::Member& member : *root.object()) {
    if (isServersKey(member.key) || !isServersAlias(member.key) || !member.value.object()) continue;
    const auto isMeant = [&](const json::Member& entry) {
      return looksLikeEntry(entry.value) && (server.empty() || entry.key == server);
    };
    // A key such as "servers" may serve another purpose, so it counts only if something in it
    // looks like a server's entry, and has the name asked for if there is one.
    if (std::ranges::none_of(*member.value.object(), isMeant)) continue;
    const std::string key = text::truncateWithEllipsis(member.key, 160);
    return fmt::format(
        "the key \"{0}\" looks like a misspelling of \"{1}\", so tarv doesn't read it. Move its servers into "
        "\"{1}\", then delete \"{0}\"",
        key, root.find("mcp") ? "mcp" : "mcpServers");
  }
  return {};
}

// `servers` must be an object, which parseFile checks before it calls. What `out` holds already
// stays, and names are not compared with it.
void parseServers(const json::Value& servers, McpConfigSource source, const std::string& origin,
                  const McpApprovals& approvals, McpConfig& out) {
  for (const json::Member& member : *servers.object()) {
    auto entry = readEntry(member.key, member.value, source);
    if (!entry) {
      out.notes.push_back(serverNote(origin, member.key, fmt::format("was skipped: {}", entry.error())));
      continue;
    }
    for (const std::string& ignored : entry->ignored)
      out.notes.push_back(serverNote(origin, member.key, fmt::format("sets {}; remove it", ignored)));
    // The reference holds only until the next emplace_back, so it must not be kept beyond this
    // round of the loop.
    McpServerConfig& server = out.servers.emplace_back(std::move(entry->server));
    server.origin = origin;
    // Must happen while the ${...} references still stand in the server, as load puts values in
    // their places later.
    noteAsWritten(server);
    if (source == McpConfigSource::project) {
      // Taken from the parsed value written out again, not from the file's own bytes. It has to
      // come before approvalOf, which reads it.
      server.digest = digest::sha256Hex(json::toText(member.value));
      server.approval = approvalOf(approvals, server);
    }
  }
}

McpConfig parseFile(std::string_view text, McpConfigSource source, const McpApprovals& approvals) {
  McpConfig config;
  const bool isUsers = source == McpConfigSource::user;
  const std::string origin = isUsers ? userFileLabel() : std::string(projectFileName);
  const auto skipFile = [&](std::string_view reason) {
    config.notes.push_back(
        fmt::format("{} was skipped: {}, so tarv loads none of its servers.", origin, reason));
  };
  const auto root = json::parse(settings::withoutMark(std::string(text)));
  if (!root) {
    skipFile("it isn't valid JSON");
    return config;
  }
  if (!root->object()) {
    skipFile("it isn't a JSON object");
    return config;
  }
  // Only the user's file may use "mcp", and there it wins outright: if it isn't an object the
  // whole file is skipped, even when "mcpServers" beside it is sound.
  const json::Value* older = isUsers ? root->find("mcp") : nullptr;
  const json::Value* servers = older ? older : root->find("mcpServers");
  if (servers && !servers->object()) {
    skipFile(older ? "its \"mcp\" isn't a JSON object" : "its \"mcpServers\" isn't a JSON object");
    return config;
  }
  if (servers) parseServers(*servers, source, origin, approvals, config);
  if (older) noteIgnoredAlias(*root, origin, config.notes);
  // At most one of these two hints is given. The second is for entries that stand at the top
  // level, such as {"db": {"command": "x"}}, in a file without a key that is read.
  if (const std::string misspelled = misspelledKey(*root); !misspelled.empty()) {
    config.notes.push_back(fmt::format("{}: {}.", origin, misspelled));
  } else if (!servers && std::ranges::any_of(*root->object(), looksLikeEntry, &json::Member::value)) {
    config.notes.push_back(fmt::format("{}: its servers must stand in \"mcpServers\".", origin));
  }
  return config;
}

}  // namespace tarv::mcp_config
