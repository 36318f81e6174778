/*
 * Adds servers to the user's or the project's config file and removes them, together with the
 * login that belongs to a removed one. Adding writes the entry first, then warns if the other file
 * has the same name, and may go on to a login. Removing first finds out which files hold the name
 * and changes one only if the choice is clear. Problems that people can act on are written to the
 * error output and become an exit status through refuse(); TRY passes on the other errors, such as
 * output that can't be written.
 */
#include "engine/mcp/config/edit.h"

#include <fmt/format.h>

#include "engine/base/error_text.h"
#include "engine/base/files/home.h"
#include "engine/base/system/env.h"
#include "engine/commands/mcp/context.h"
#include "engine/mcp/config/variables.h"
#include "engine/mcp/sign_in/probe.h"
#include "engine/mcp/sign_in/sign_out.h"

namespace tarv::mcp_cli {
namespace {

using mcp_config::ConfigFile;

// The text goes out here, so callers get a plain status rather than an error that would be
// reported again.
Result<int> refuse(const Context& context, const std::string& text, int status = commands::failed) {
  TRY(output::writeLine(context.err, text));
  return status;
}

// A server that was just added, and wants a login, gets it at once.
Result<int> offerSignIn(const Context& context, const Request& request) {
  // Loaded anew, because the entry was only just written and the loaded config is what has the
  // server in its final form.
  McpConfig config = mcp_config::load({.userHome = context.userHome, .workspace = context.workspace});
  const auto server = std::ranges::find(config.servers, request.name, &McpServerConfig::name);
  // The address is contacted only for an HTTP server that has no login of its own and isn't held
  // back. For the others the add is already complete.
  if (server == config.servers.end() || server->transport != McpTransport::http || mcp::ownLogin(*server) ||
      mcp::heldBack(*server))
    return commands::succeeded;
  const mcp_oauth::Probe probe = mcp_oauth::probe(server->url, {}, context.cancel, mcp::headersOf(*server));
  // Only 401 counts as wanting a login. Any other outcome ends quietly, since the entry is in the
  // file either way.
  if (probe.status != 401) return commands::succeeded;
  if (!mayOpenBrowser()) {
    TRY(output::writeLine(context.out,
                          fmt::format("{0} needs a login. Sign in with: tarv mcp login {0}", request.name)));
    return commands::succeeded;
  }
  TRY(output::writeLine(context.out, fmt::format("{} needs a login.", request.name)));
  // A login that fails doesn't fail the command: it leaves a hint, and the status stays that of
  // the add.
  if (const int status = TRY(signInTo(context, *server, true)); status != commands::succeeded) {
    TRY(output::writeLine(context.err,
                          fmt::format("{0} is added. Sign in later with: tarv mcp login {0}", request.name)));
  }
  return commands::succeeded;  // the server was added
}

// The address under which the login of a removed entry was saved.
std::string plainUrl(const std::string& written) {
  // The throwaway server is there because expandVariables works on a whole config and changes it
  // in place. A true result means that it failed, and then the address is used as written.
  McpServerConfig server;
  server.url = written;
  std::size_t budget = mcp_config::mostExpandedBytes;
  return mcp_config::expandVariables(server, env::get, budget) ? written : server.url;
}

// The entry goes first and its login second. removeServer returns the url of the entry, which
// can't be read from the file afterwards; it is empty for an entry without one, and then there is
// no login to look for.
Result<int> removeFrom(const Context& context, const ConfigFile& file, const std::string& name) {
  const std::string label = shown(name);
  const auto url = mcp_config::removeServer(context.userHome, file, name);
  if (!url)
    return refuse(context, fmt::format("Couldn't remove {} from {}: {}.", label, file.label, url.error()));
  bool signedOut = false;
  if (!url->empty()) {
    // Name, expanded url, source and workspace are what ownerOf gets to find the login, so they
    // have to match those it was saved with.
    McpServerConfig server;
    server.name = name;
    server.url = plainUrl(*url);
    server.source = file.source;
    const auto out = mcpLogins::signOut(mcpLogins::ownerOf(server, context.workspace), context.cancel);
    if (!out) {
      return refuse(context,
                    fmt::format("Removed {0} from {1}, but couldn't delete its saved login: {2}. Once that's "
                                "fixed, add it back and run tarv mcp logout {0} to delete it.",
                                label, file.label, mcpLogins::describeWriteError(out.error())));
    }
    signedOut = out->removed;
  }
  TRY(output::writeLine(context.out, fmt::format("Removed {} from {}{}.", label, file.label,
                                                 signedOut ? ", and deleted its login" : "")));
  return commands::succeeded;
}

}  // namespace

Result<int> addServer(const Context& context, const Request& request) {
  const ConfigFile user = mcp_config::userFile(context.userHome);
  const ConfigFile project = mcp_config::projectFile(context.workspace);
  const ConfigFile& file = request.project ? project : user;
  const auto added = mcp_config::addServer(context.userHome, file, request.name, request.entry);
  if (!added)
    return refuse(context,
                  fmt::format("Couldn't add {} to {}: {}.", request.name, file.label, added.error()));
  TRY(output::writeLine(context.out, fmt::format("Added {} to {}.", request.name, file.label)));
  const ConfigFile& other = request.project ? user : project;
  // A file that can't be read counts as not holding the name: the add has succeeded, and this is
  // only a notice. The user's entry is the one used, whichever file was just written.
  if (mcp_config::holdsServer(other, request.name).value_or(false)) {
    TRY(output::writeLine(context.out, fmt::format("{} is also in {}; the one in {} is used.", request.name,
                                                   other.label, user.label)));
  }
  // Only an entry in the user's file leads on to a login; one for the project stops here.
  if (!request.signIn || request.project) return commands::succeeded;
  return offerSignIn(context, request);
}

Result<int> removeServer(const Context& context, const Request& request) {
  const ConfigFile user = mcp_config::userFile(context.userHome);
  const ConfigFile project = mcp_config::projectFile(context.workspace);
  std::vector<const ConfigFile*> searched, holders;
  // Without a flag both files are searched; --project leaves out the user's and --global the
  // project's. The parser refuses the two together, so at least one file remains.
  if (!request.project) searched.push_back(&user);
  if (!request.global) searched.push_back(&project);
  std::string where;
  for (const ConfigFile* file : searched) {
    // Both files are read before anything is removed. If one can't be, the command stops, as the
    // name might be in there as well.
    const auto holds = mcp_config::holdsServer(*file, request.name);
    if (!holds)
      return refuse(context, fmt::format("Couldn't remove {} from {}: {}.", shown(request.name), file->label,
                                         holds.error()));
    if (*holds) holders.push_back(file);
    where += where.empty() ? file->label : " or " + file->label;
  }
  if (holders.size() == 1) return removeFrom(context, *holders.front(), request.name);
  if (holders.size() == 2) {
    return refuse(context,
                  fmt::format("{} is in both {} and {}. Add --global or --project.", shown(request.name),
                              user.label, project.label),
                  commands::usageError);
  }
  TRY(output::writeLine(context.err,
                        fmt::format("No MCP server named {} in {}.", shown(request.name), where)));
  // The hint concerns the user's file, so it is left out when --project kept that file from being
  // searched.
  const std::string misspelled = request.project ? "" : mcp_config::misspelledKeyWith(user, request.name);
  if (!misspelled.empty()) {
    TRY(output::writeLine(context.err, fmt::format("{} is in {}, but {}, and run the command again.",
                                                   shown(request.name), user.label, misspelled)));
  }
  return commands::failed;
}

}  // namespace tarv::mcp_cli
