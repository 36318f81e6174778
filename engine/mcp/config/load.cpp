/*
 * Merges servers from the client, the user's file, the mods and the project's file, then puts in
 * the values of variables. `add` keeps the first server of each name, so the order of the calls in
 * load is the order of precedence. expandAll comes last and once, so that servers which lost their
 * name cost nothing and the rest share one budget. Sources that can't be read leave a note or a
 * trace line, and loading goes on.
 */
#include "engine/mcp/config/load.h"

#include <fmt/format.h>

#include <algorithm>

#include "engine/base/files/home.h"
#include "engine/base/system/env.h"
#include "engine/base/system/trace.h"
#include "engine/config/settings/mods_switch.h"
#include "engine/config/settings/settings_file.h"
#include "engine/mcp/config/mod_servers.h"
#include "engine/mcp/config/variables.h"

namespace tarv::mcp_config {
namespace {

std::string_view fileProblem(Error error) {
  switch (error) {
    case Error::DurablePathUnsafe:
    case Error::SymLinkLoop:
    case Error::IsDir:
      return "it is a directory, device, FIFO, socket, or link, not a plain file";
    // Goes with mostFileBytes, 1u << 20 or 1,048,576 bytes; change both together.
    case Error::StreamTooLong:
      return "it is larger than 1 MiB";
    default:
      return "tarv can't read it";
  }
}

// Nothing when there is no such file. A project's own must not lead elsewhere; people link to theirs.
std::optional<std::string> readText(const std::string& path, bool followLinks, std::string_view label,
                                    McpConfig& config) {
  auto text =
      fs::ifExists(fs::readFile(fs::here, path, {.limit = mostFileBytes, .followLinks = followLinks}));
  // An absent file counts as success with an empty optional inside, so it returns here without a
  // note.
  if (text) return std::move(*text);
  log::trace("mcp", "read {} {}", path, errorName(text.error()));
  config.notes.push_back(fmt::format("{} was skipped: {}, so tarv loads none of its servers.", label,
                                     fileProblem(text.error())));
  return {};
}

// What can't be read approves nothing.
McpApprovals readApprovals(const Sources& sources) {
  if (!sources.userHome) return {};
  const auto home = HomeDir::open(*sources.userHome, HomeDir::Access::repair);
  const auto file = home ? settings::readHomeFile(*home) : fail(home.error());
  if (!file || !file->text) return {};
  const auto document = json::parseObject(*file->text);
  // `workspaces` points into `document`, which must therefore live until the approvals are read.
  const json::Value* workspaces = document ? document->find("workspaces") : nullptr;
  if (!workspaces) return {};
  const auto approvals = values::readProjectMcpApprovals(
      settings::findWorkspaceEntry(*workspaces, sources.workspace, sources.userHome));
  if (!approvals) log::trace("mcp", "approvals {}", errorName(approvals.error()));
  return approvals.value_or(McpApprovals());
}

void add(McpConfig& config, McpConfig&& source) {
  std::ranges::move(source.notes, std::back_inserter(config.notes));
  for (McpServerConfig& server : source.servers) {
    // The search covers what this loop has just added, so a name that stands twice in one source
    // is also reduced to its first server. The one dropped leaves no note.
    if (std::ranges::find(config.servers, server.name, &McpServerConfig::name) == config.servers.end())
      config.servers.push_back(std::move(server));
  }
}

// The predicate does the work: it expands each server in place and answers true for those to drop.
// The budget carries over, so if one server takes 600,000 of the 1,048,576 bytes, 448,576 are left
// for the next.
void expandAll(McpConfig& config) {
  std::size_t budget = mostExpandedBytes;
  std::erase_if(config.servers, [&](McpServerConfig& server) {
    // A project's server without approval stays in the list with its references unexpanded. In a
    // client's server a "${" is plain text, so it isn't expanded either.
    const bool waits = server.source == McpConfigSource::project && server.approval != McpApproval::approved;
    if (waits || server.source == McpConfigSource::session) return false;
    auto problem = expandVariables(server, env::get, budget);
    // Has to follow the expansion: with A as "../..", "/srv/docs/${A}/sh" leaves the mod only now.
    // modFolder is set just for mod servers that run a program.
    if (!problem && !server.modFolder.empty() && !staysInMod(server))
      problem = ExpansionProblem{.text = "its \"command\" must stay inside the mod"};
    if (!problem) return false;
    // The text for a missing variable begins with "field" and reads on from the server's name by
    // itself. The server is dropped in both cases.
    const std::string_view skipped = problem->missingVariable ? "" : "was skipped: ";
    config.notes.push_back(
        serverNote(server.origin, server.name, fmt::format("{}{}", skipped, problem->text)));
    return true;
  });
}

}  // namespace

std::string userFilePath(std::string_view userHome) {
  return resolveHomeFolder(userHome, {"mcp.json"});
}

std::string projectFilePath(std::string_view workspace) {
  return paths::join({workspace, projectFileName});
}

McpConfig loadProject(const Sources& sources) {
  McpConfig config;
  const auto text = readText(projectFilePath(sources.workspace), false, projectFileName, config);
  if (!text) return config;
  // Replacing `config` loses no note, since readText adds one only when it returns nothing.
  config = parseFile(*text, McpConfigSource::project, readApprovals(sources));
  for (McpServerConfig& server : config.servers) {
    if (server.transport == McpTransport::stdio) server.workingFolder = sources.workspace;
  }
  return config;
}

McpConfig load(Sources sources) {
  McpConfig config;
  config.servers = std::move(sources.requested);
  if (sources.userFile && sources.userHome) {
    if (const auto text = readText(userFilePath(*sources.userHome), true, userFileLabel(), config))
      add(config, parseFile(*text, McpConfigSource::user));
  }
  // Without userFile the mods are left out too, while the project's file is still read.
  if (const auto folder = sources.userFile ? settings::modsInUse(sources.userHome) : std::nullopt) {
    if (auto mods = mods::scanInstalled(*folder)) {
      config.mods = std::make_shared<const mods::PinnedSet>(std::move(*mods));
      // The servers so far go along so that mods which share a name the user has already defined
      // raise no note about a conflict. `add` alone would drop the servers too late for that.
      add(config, loadFromMods(*config.mods, config.servers));
    } else {
      log::trace("mcp", "event=mods_unreadable error={}", errorName(mods.error()));
    }
  }
  // Last, so that a project can't replace a server of the same name from elsewhere.
  add(config, loadProject(sources));
  expandAll(config);
  for (const std::string& note : config.notes) log::trace("mcp", "{}", note);
  return config;
}

}  // namespace tarv::mcp_config
