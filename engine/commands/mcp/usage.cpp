/*
 * Holds the help texts of the MCP commands and picks the one for a subcommand by name. The texts
 * are fixed and nothing is printed here; the caller gets a view and writes it.
 */
#include "engine/commands/mcp/usage.h"

#include <utility>

namespace tarv::mcp_cli {

// A subcommand has its line here and its own text in usageOf, so a new or renamed one must be
// changed in both.
std::string_view generalUsage() {
  // The raw string is shown exactly as it stands, with its blanks and line ends. It begins right
  // after the parenthesis so that no empty line comes first, and it ends with a line break, so the
  // caller needn't add one.
  return R"(usage: tarv mcp COMMAND

  list [--json]               configured servers; starts none
  show NAME [--json]          connect to NAME: status, version, tools
  add NAME URL                add an HTTP server
  add NAME -- CMD [ARGS...]   add a stdio server
  add slack                   add Slack's server
  remove NAME                 remove a server and its login
  login NAME                  sign in to an HTTP server
  logout NAME                 sign out and delete the login
  approve NAME | --all        approve project servers from .mcp.json
  reject NAME                 reject a project server
  call TOOL [JSON | -]        run an MCP tool from a command tarv runs
  call list | search | help   find MCP tools and their arguments

Run 'tarv mcp COMMAND -h' for a command's flags.
)";
}

std::string_view usageOf(std::string_view subcommand) {
  // The array is local, but its views point to string literals, which live as long as the program,
  // so a returned view stays valid. Scripts can depend on the exit statuses listed for call, so
  // that text and the command's behavior have to change together.
  constexpr std::pair<std::string_view, std::string_view> usages[] = {
      {"list", "usage: tarv mcp list [--json]\n"},
      {"show", "usage: tarv mcp show NAME [--json]\n"},
      {"add",
       R"(usage: tarv mcp add [--global | --project] [--no-login] [--header K=V]... NAME URL
       tarv mcp add [--global | --project] [--env K=V]... NAME -- COMMAND [ARGS...]
       tarv mcp add [--global | --project] [--no-login] slack
  --global    write mcp.json in the tarv profile (~/.tarv, or $TARV_HOME), the default
  --project   write ./.mcp.json
  --no-login  don't sign in to an HTTP server that needs a login
)"},
      {"remove", "usage: tarv mcp remove [--global | --project] NAME\n"},
      {"login",
       "usage: tarv mcp login [--no-browser] NAME\n"
       "  --no-browser  print the address instead of opening it\n"},
      {"logout", "usage: tarv mcp logout NAME\n"},
      {"approve", "usage: tarv mcp approve NAME | --all\n"},
      {"reject", "usage: tarv mcp reject NAME\n"},
      {"call", R"(usage: tarv mcp call TOOL [JSON | -]
       tarv mcp call list SERVER
       tarv mcp call search QUERY...
       tarv mcp call help TOOL
  Runs the MCP tool TOOL, such as mcp_linear_list_issues, with the JSON
  object of arguments, or with the object on stdin for -. Prints just
  the tool's data, so a command can save it to a file or filter it.
  The data comes whole, up to 16 MiB; past that none of it comes.
  When stdout is not a terminal, one line on stderr gives the data's
  size and shape, with the values of short fields that repeat.
  list prints every tool of SERVER and search the tools that best
  match QUERY, one per line: the name, a tab, and the description.
  help prints the arguments TOOL takes and what it does.
  Works only in a command that tarv's shell tool runs, until that command
  ends, also after its shell call returns. Asks permission as a
  direct call of TOOL would at that moment; in an editor that asks
  only during a prompt, a call that needs an answer waits up to 2
  minutes for the next one. list, search, and help need no permission
  and show only the tools that agent may use.
  Exits 0 on success, 1 when the call fails, 2 for a usage mistake,
  3 outside a command tarv's shell tool runs, after that command or its
  agent ends, after 2 minutes with no prompt to ask in, or against
  another tarv version, 4 when too many calls are running, 5 when
  permission is not granted, 6 when the tool returns an error, and 7
  when the tool ran and returned more than 16 MiB.
)"},
  };
  // A plain search from the top, which is enough for so few entries. The match is exact: "list" is
  // found, while "List" and "ls" are not.
  for (const auto& [name, usage] : usages) {
    if (name == subcommand) return usage;
  }
  // An unknown subcommand gives an empty view, so the caller has to test for that before it
  // prints.
  return {};
}

}  // namespace tarv::mcp_cli
