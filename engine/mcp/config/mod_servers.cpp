/*
 * Turns the "mcp" object of each mod's manifest into servers and settles who gets a name.
 * loadFromMods collects the offers of all mods through serversOf and convertServers, then keeps
 * the names that have a single definer. A bad entry costs its mod all its servers, while a
 * conflict costs only the name in question. References to variables are still unexpanded in the
 * result, so load must ask staysInMod again once they have values.
 */
#include "engine/mcp/config/mod_servers.h"

#include <fmt/format.h>

#include <algorithm>

#include "engine/base/system/trace.h"
#include "engine/mcp/config/entry.h"
#include "engine/mcp/config/variables.h"
#include "engine/mods/manifest.h"
#include "native/paths.h"

namespace tarv::mcp_config {
namespace {

// A problem becomes a note; such a mod brings no servers.
std::vector<McpServerConfig> serversOf(const mods::PinnedMod& mod, std::vector<std::string>& notes) {
  const auto manifest = mods::readManifest(fs::here, mod.path, mod.name);
  if (!manifest) {
    log::trace("mcp", "event=mod_skipped mod={} reason={}", mod.name,
               mods::manifestFailureText(manifest.error()));
    return {};
  }
  if (!manifest->mcp) return {};
  auto servers = convertServers(*manifest->mcp, mod.name, mod.path);
  if (servers) return std::move(*servers);
  // An empty name means that the fault lies in the object as a whole, which decides between the
  // two sentences.
  const auto& [server, text] = servers.error();
  notes.push_back(server.empty() ? fmt::format("mod {}: its \"mcp\" {}, so tarv loads none of its servers.",
                                               mod.name, text)
                                 : fmt::format("mod {}: server '{}': {}, so tarv loads none of its servers.",
                                               mod.name, server, text));
  return {};
}

}  // namespace

std::expected<std::vector<McpServerConfig>, ServerProblem> convertServers(const json::Value& servers,
                                                                          const std::string& mod,
                                                                          const std::string& path) {
  if (!servers.object()) return std::unexpected(ServerProblem{"", "must hold one JSON object"});
  // 32 entries pass, 33 cost the mod all of them.
  if (servers.object()->size() > 32)
    return std::unexpected(ServerProblem{"", "must have at most 32 entries"});
  std::vector<McpServerConfig> converted;
  for (const json::Member& member : *servers.object()) {
    const auto refuse = [&](std::string_view text) {
      return std::unexpected(ServerProblem{member.key, std::string(text)});
    };
    // Doesn't go through `refuse`, because an empty name in a ServerProblem stands for the whole
    // object. The text is worded to follow "its \"mcp\"" in the note.
    if (member.key.empty()) return std::unexpected(ServerProblem{"", "has a server without a name"});
    auto entry = readEntry(member.key, member.value, McpConfigSource::mod);
    if (!entry) return refuse(entry.error());
    McpServerConfig server = std::move(entry->server);
    // Only the form is checked: variablesIn doesn't ask the environment, so a variable that isn't
    // set is no fault yet.
    if (!variablesIn(server)) return refuse("a ${...} in it isn't valid");
    server.origin = mod;
    if (server.transport == McpTransport::stdio) {
      server.modFolder = path;
      // "bin/serve" in "/srv/docs" becomes "/srv/docs/bin/serve", and a bare "x" becomes
      // "/srv/docs/x" rather than a name to find on PATH. An absolute "/bin/sh" stays as it is,
      // and the next check refuses it.
      server.command = paths::resolve({path, server.command});
      // At this point "${A}" counts as an ordinary folder name.
      if (!staysInMod(server)) return refuse("its \"command\" must stay inside the mod");
    }
    converted.push_back(std::move(server));
  }
  return converted;
}

bool staysInMod(const McpServerConfig& server) {
  const std::string program = paths::resolve({server.command});
  // The folder itself is no program, so a command of "." is turned down.
  return program != server.modFolder && paths::containsPath(server.modFolder, program);
}

McpConfig loadFromMods(const mods::PinnedSet& mods, const std::vector<McpServerConfig>& configured) {
  McpConfig config;
  for (const std::string& warning : mods.warnings) config.notes.push_back(warning);
  std::vector<McpServerConfig> offered;
  // All offers are gathered before any is judged, since a conflict shows only when every mod has
  // been read.
  for (const mods::PinnedMod& mod : mods.mods)
    std::ranges::move(serversOf(mod, config.notes), std::back_inserter(offered));
  std::vector<std::string> done;
  for (const McpServerConfig& server : offered) {
    const auto isSame = [&](const McpServerConfig& other) { return other.name == server.name; };
    // `done` lets each name be judged once, so three mods with "docs" give one note and not three.
    if (std::ranges::any_of(configured, isSame) || std::ranges::find(done, server.name) != done.end())
      continue;
    done.push_back(server.name);
    std::vector<std::string_view> definers;
    for (const McpServerConfig& other : offered) {
      if (isSame(other)) definers.push_back(other.origin);
    }
    if (definers.size() == 1) {
      // Copied, not moved: later rounds still compare the names and origins in `offered`, and
      // `definers` holds views into it.
      config.servers.push_back(server);
    } else {
      config.notes.push_back(
          fmt::format("MCP server '{}' is defined by multiple mods ({}), so neither loads.", server.name,
                      fmt::join(definers, ", ")));
    }
  }
  return config;
}

}  // namespace tarv::mcp_config
