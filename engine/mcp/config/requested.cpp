/*
 * Reads the servers that a client sends as a JSON array, where each entry carries its own name and
 * where "env" and "headers" are lists of name and value. readServer picks readProgram or
 * readAddress by the entry's type, and they fill the server in place. Each answers with an empty
 * clause on success; otherwise readRequested puts the clause into a note and drops the half-filled
 * server. Servers keep the order of the array.
 */
#include "engine/mcp/config/requested.h"

#include <fmt/format.h>

#include <algorithm>

#include "engine/base/system/env.h"
#include "engine/base/text/display_text.h"
#include "engine/mcp/config/entry_rules.h"
#include "native/paths.h"
#include "native/process.h"

namespace tarv::mcp_config {
namespace {

// Why an entry is left out: a clause, or empty.
using Problem = std::string_view;

// [{"name": "A", "value": "1"}]; absent is as good as empty.
bool readPairs(const json::Value* list, McpServerConfig::Pairs& pairs) {
  if (!list) return true;
  if (!list->array()) return false;
  for (const json::Value& entry : *list->array()) {
    const std::string* name = json::stringMember(entry, "name");
    const std::string* value = json::stringMember(entry, "value");
    // A value may be empty, a name may not. Pairs read before the fault stay in `pairs`, which
    // does no harm as the caller then gives up the server.
    if (!name || name->empty() || !value) return false;
    pairs.emplace_back(*name, *value);
  }
  return true;
}

Problem readProgram(const json::Value& entry, McpServerConfig& server) {
  const std::string* command = json::stringMember(entry, "command");
  // Problem is only a view, so a clause must outlive this call, as a literal does.
  if (!command || command->empty()) return "it needs a \"command\"";
  server.command = *command;
  // Some editors send the command as their user wrote it.
  if (!command->contains('/')) {
    // A name such as "serve" is replaced by the path found for it. "bin/serve" has a slash but no
    // fixed starting point, so the branch below refuses it.
    const auto found = native::findProgram(*command, env::get("PATH").value_or(""));
    if (!found) return "its command was not found";
    server.command = *found;
  } else if (!paths::isAbsolute(*command)) {
    return "its command must be an absolute path, or a name to find on PATH";
  }
  if (const json::Value* args = entry.find("args")) {
    if (!args->array()) return "its \"args\" must be an array of strings";
    for (const json::Value& argument : *args->array()) {
      if (!argument.string()) return "its \"args\" must be an array of strings";
      server.args.push_back(*argument.string());
    }
  }
  return readPairs(entry.find("env"), server.env) ? ""
                                                  : "its \"env\" must be an array of name and value entries";
}

Problem readAddress(const json::Value& entry, McpServerConfig& server) {
  const std::string* url = json::stringMember(entry, "url");
  if (!url) return "its \"url\" isn't valid";
  server.url = *url;
  if (const Problem problem = urlProblem(*url); !problem.empty()) return problem;
  if (!readPairs(entry.find("headers"), server.headers))
    return "its \"headers\" must be an array of name and value entries";
  // Reserved headers go without a note, and before the check, so that one of them costs only
  // itself and not the server.
  std::erase_if(server.headers, [](const auto& header) { return isReservedHeader(header.first); });
  return headersProblem(server.headers);
}

// On unless the entry's _meta.tarv says otherwise.
bool flag(const json::Value& entry, std::string_view name) {
  // A missing step on the way, or a value that isn't a boolean, leaves the flag on. {"_meta":
  // {"tarv": {"shared": false}}} turns off "shared" and nothing else.
  const json::Value* meta = entry.find("_meta");
  const json::Value* ours = meta ? meta->find("tarv") : nullptr;
  const json::Value* value = ours ? ours->find(name) : nullptr;
  return !value || value->boolean().value_or(true);
}

Problem readServer(const json::Value& entry, McpServerConfig& server) {
  const std::string_view type = json::textMember(entry, "type");
  // This source is what makes load leave any "${" in the server as it is.
  server.source = McpConfigSource::session;
  server.origin = "the client";
  server.shared = flag(entry, "shared");
  server.alwaysLoaded = flag(entry, "alwaysLoaded");
  server.required = true;
  // An entry without a type is a program to run. That is asked of the entry itself, so that a type
  // tarv doesn't know ends in the refusal below instead.
  if (!entry.find("type") || type == "stdio") return readProgram(entry, server);
  if (type == "http" || type == "sse") {
    server.transport = type == "http" ? McpTransport::http : McpTransport::sse;
    return readAddress(entry, server);
  }
  // LATER: servers that the client itself runs, reached over its own connection ("acp").
  return "tarv can't reach servers of its type";
}

}  // namespace

McpConfig readRequested(const json::Array& servers) {
  McpConfig config;
  for (const json::Value& entry : servers) {
    McpServerConfig server;
    server.name = json::textMember(entry, "name");
    Problem problem = server.name.empty() ? "it has no name" : readServer(entry, server);
    // Only accepted servers are compared: after a refused "db" a second, sound "db" still gets in.
    // For a real duplicate this reason replaces whatever readServer found.
    if (std::ranges::find(config.servers, server.name, &McpServerConfig::name) != config.servers.end())
      problem = "there are two of that name";
    if (problem.empty()) {
      config.servers.push_back(std::move(server));
    } else {
      config.notes.push_back(fmt::format("This session works without the MCP server '{}': {}.",
                                         text::truncateWithEllipsis(server.name, 160), problem));
    }
  }
  return config;
}

}  // namespace tarv::mcp_config
