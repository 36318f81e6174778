/*
 * Runs the command line of tarv mcp: help first, then parsing, then the handler of the subcommand.
 * Parsing comes before the home folder and the workspace are looked up, so a usage problem is
 * reported even where those can't be found. The handlers share one Context, built here, and run
 * under a token that an interruption cancels; call is the exception and gets an empty one.
 */
#include "engine/commands/mcp/mcp.h"

#include <fmt/format.h>

#include "engine/base/files/paths.h"
#include "engine/base/system/env.h"
#include "engine/base/text/text.h"
#include "engine/commands/interruptible.h"
#include "engine/commands/mcp/context.h"
#include "engine/commands/mcp/usage.h"

namespace tarv {
namespace {

using namespace mcp_cli;

using Handler = Result<int> (*)(const Context&, const Request&);

// The result of the search isn't tested, so the word has to be in this table. parseRequest accepts
// only the subcommands of the command's spec: one added there needs a row here too.
Handler handlerOf(std::string_view subcommand) {
  constexpr std::pair<std::string_view, Handler> handlers[] = {
      {"list", listServers},       {"show", showServer},     {"add", addServer},
      {"remove", removeServer},    {"login", signIn},        {"logout", signOut},
      {"approve", approveServers}, {"reject", rejectServer}, {"call", callTool}};
  return std::ranges::find(handlers, subcommand, &std::pair<std::string_view, Handler>::first)->second;
}

// Words behind "--" belong to the server's own command, so in "add x -- prog --help" the flag is
// passed on to prog.
bool asksForHelp(args::Args words) {
  const auto end = std::ranges::find(words, "--");
  return std::any_of(words.begin(), end,
                     [](std::string_view word) { return word == "-h" || word == "--help"; });
}

// Looks for --json in the raw words, since there is no Request when parsing failed. The error then
// goes to the normal output as JSON, where a script reads the result.
Result<int> report(const CommandCall& call, const UsageProblem& problem) {
  const std::string_view word = call.args[0];
  const bool takesJson = word == "list" || word == "show";
  if (takesJson && std::ranges::find(call.args, "--json") != call.args.end()) {
    std::string_view message = problem.message;
    // The JSON error names the subcommand in a field of its own, so "tarv mcp list: " is dropped
    // from the front of the message.
    const std::string start = fmt::format("tarv mcp {}: ", word);
    if (message.starts_with(start)) message.remove_prefix(start.size());
    TRY(output::printErrorLine(call.out, fmt::format("mcp_{}", word), Error::InvalidLocalSurfaceArgs,
                               message));
    return commands::usageError;
  }
  TRY(output::writeLine(call.err, problem.message));
  if (problem.usage == UsageProblem::Usage::general) TRY(call.err.write(generalUsage()));
  if (problem.usage == UsageProblem::Usage::subcommand) TRY(call.err.write(usageOf(word)));
  return commands::usageError;
}

}  // namespace

Result<int> runMcp(const CommandCall& call) {
  if (call.args.empty() || text::isOneOf(call.args[0], {"help", "-h", "--help"})) {
    TRY(call.out.write(generalUsage()));
    return commands::succeeded;
  }
  const std::string_view usage = usageOf(call.args[0]);
  // Help is answered before parsing, so "add --help" works without the NAME that add otherwise
  // demands.
  if (!usage.empty() && asksForHelp(call.args)) {
    TRY(call.out.write(usage));
    return commands::succeeded;
  }
  const auto request = parseRequest(call.command, call.args);
  if (!request) return report(call, request.error());
  const auto userHome = env::homeDir();
  if (!userHome) return fail(Error::HomeNotSet);
  const std::string workspace = TRY(fs::realPath("."));
  // A signal ends a call at once, by which the session learns that nobody wants it any more.
  if (request->subcommand == "call")
    return callTool({call.out, call.err, *userHome, workspace, {}}, *request);
  return commands::runInterruptibly([&](const CancelToken& cancel) {
    return handlerOf(request->subcommand)({call.out, call.err, *userHome, workspace, cancel}, *request);
  });
}

}  // namespace tarv
