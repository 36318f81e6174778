// Which function runs which command. To add one, include its header and add its line.
#include "engine/cli/completion.h"
#include "engine/cli/help.h"
#include "engine/cli/run.h"
#include "engine/cli/slack.h"
#include "engine/commands/acp.h"
#include "engine/commands/ask.h"
#include "engine/commands/config/config.h"
#include "engine/commands/hook/hook.h"
#include "engine/commands/login.h"
#include "engine/commands/logout.h"
#include "engine/commands/mcp/mcp.h"
#include "engine/commands/models.h"
#include "engine/commands/mods/mod.h"
#include "engine/commands/permissions.h"
#include "engine/commands/pr.h"
#include "engine/commands/provider.h"
#include "engine/commands/session/session.h"
#include "engine/commands/session/sessions.h"
#include "engine/commands/status.h"
#include "engine/commands/theme/theme.h"
#include "engine/commands/teams.h"
#include "engine/commands/workspace.h"

namespace tarv::cli {
namespace {

// The order of the rows carries no meaning, since findHandler compares keys one by one. Should a
// command ever get two rows, the upper one wins and the lower one is never reached.
constexpr std::pair<Command, CommandHandler> handlers[] = {
    {Command::help, runHelp},  // the others by their names
    {Command::acp, runAcp},
    {Command::ask, runAsk},
    {Command::completion, runCompletion},
    {Command::config, runConfig},
    {Command::hook, runHook},
    {Command::issue, runIssue},
    {Command::login, runLogin},
    {Command::logout, runLogout},
    {Command::teams, runTeams},
    {Command::mcp, runMcp},
    {Command::mod, runMod},
    {Command::models, runModels},
    {Command::permissions, runPermissions},
    {Command::pr, runPr},
    {Command::provider, runProvider},
    {Command::session, runSession},
    {Command::sessions, runSessions},
    {Command::slack, runSlack},
    {Command::status, runStatus},
    {Command::theme, runTheme},
    {Command::workspace, runWorkspace},
};

}  // namespace

// Searches the table from the top, which costs nothing noticeable at this size and spares the rows
// from having to be sorted.
CommandHandler findHandler(Command command) {
  // The projection hands just the command of each pair to the comparison, so no handler is needed
  // to build a search key.
  const auto entry = std::ranges::find(handlers, command, &std::pair<Command, CommandHandler>::first);
  // A command without a row, such as Command::usage, ends the search at std::end, which must not
  // be dereferenced. The answer is then nullptr, so a caller has to test it before calling.
  return entry == std::end(handlers) ? nullptr : entry->second;
}

}  // namespace tarv::cli
