/*
 * Derives the names by which processes find each other: a lock and a socket for the owner, and a
 * key for each way to start a server. Both come from hashes, so the same input leads separate
 * processes to the same place without any exchange.
 */
#include "engine/mcp/owner/endpoint.h"

#include <fmt/format.h>

#include "engine/base/digest/digest.h"
#include "engine/base/json/json.h"
#include "engine/base/system/env.h"
#include "engine/base/version.h"
#include "native/folders.h"
#include "native/paths.h"
#include "native/process.h"

namespace tarv::mcp_owner {

Endpoint endpointIn(std::string_view homeFolder) {
  constexpr std::string_view channelVersion = "2";
  const std::string_view test = env::get("TARV_TEST_MCP_OWNER_BUILD").value_or("");
  // Two builds never share an owner, also where nobody has numbered them.
  const auto program = fs::statTarget(fs::here, native::ownExecutable());
  // A test value of more than 64 bytes is ignored. If the program can't be examined, the version
  // alone tells builds apart.
  const std::string stamp = !test.empty() && test.size() <= 64
                                ? std::string(test)
                                : fmt::format("{} {}", engineVersion, program ? program->modifiedNs : 0);
  const std::string name =
      "mcp-owner-" + digest::sha256Hex(std::string(channelVersion) + "\n" + stamp).substr(0, 10);
  const std::string folder = paths::join({homeFolder, "run"});
  return {.folder = folder, .lockName = name + ".lock", .socketPath = paths::join({folder, name + ".sock"})};
}

std::string keyOf(const mcp::Command& command) {
  std::string text;
  json::JsonWriter out(text);
  // Written as JSON, so that the borders between parts count: the arguments "a b" and "a", "b"
  // give different keys.
  out.beginArray().value(command.folder).beginArray();
  for (const std::string& argument : command.arguments) out.value(argument);
  out.endArray().beginObject();
  for (const auto& [name, value] : command.environment) out.member(name, value);
  out.endObject().endArray();
  return digest::sha256Hex(text).substr(0, 32);
}

}  // namespace tarv::mcp_owner
