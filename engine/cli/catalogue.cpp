/*
 * Holds the table of the program's commands with their help texts, and answers questions about it.
 * `findCommand` turns a typed word into a `Command`, `specOf` turns that back into its table
 * entry, and `suggestCommand` looks for a near match to a word. `findHelpRequest` uses
 * `findCommand` to notice a help flag after a command. The tables are constant and the functions
 * keep no state, but whether `mod` is listed or suggested depends on the user's settings at the
 * time of the call.
 */
#include "engine/cli/catalogue.h"

#include <ranges>

#include "engine/base/system/env.h"
#include "engine/cli/catalogue_flags.h"
#include "engine/cli/catalogue_subcommands.h"
#include "engine/config/settings/mods_switch.h"

namespace tarv::cli {
namespace {

// An entry's position is its `Command` value: `specOf` indexes the table with it and `findCommand`
// casts the index back. The entries must therefore stand in the order of that enum, and one put in
// the middle without the same change there would shift the meaning of those after it. Aliases are
// separated by exactly one blank. Designated initializers must follow the order in which the
// fields are declared, and a field left out keeps its default. Each `notes` text ends with a line
// break, while `usage` and `summary` have none.
constexpr CommandSpec commands[] = {
    {
        .name = "help",
        .aliases = "--help -h",
        .usage = "help",
        .summary = "Show this help",
    },
    {
        .name = "ask",
        .usage =
            "ask [--permission-mode <mode>|--ask|--auto|--full-access] [--provider <name>] [--model <id>] "
            "[--effort <level>] [--fast|--no-fast] [--ultrafast|--no-ultrafast] [--provider-order <a,b,...>] "
            "[--provider-strict|--no-provider-strict] [--image PATH] [--system TEXT] "
            "[--profile <name>] [--json] [--stream-events] [--quiet] [--prompt-permissions] [--timeout "
            "<seconds>] [--config <key=value>] "
            "[--no-save] [--no-color] [--resume <last|<id>|<folder>>] [--] <prompt>",
        .summary = "Run one noninteractive request",
        .flags = askFlags,
        .notes = "The prompt may be passed as arguments or piped on stdin when no prompt args are given.\n"
                 "TTY stdout uses the Minimal transcript presentation; redirected stdout emits raw assistant "
                 "Markdown.\n"
                 "Operational progress and diagnostics are written to stderr. JSON `output` keeps "
                 "accumulated assistant Markdown; `final_output` contains only the completed final response, "
                 "or an empty string when absent. When a failed run produced partial text with no completed "
                 "final response, `partial` is `true`.\n"
                 "JSON usage sums reported main-agent input_tokens and output_tokens, including with "
                 "--no-save; unreported counts are null. cache_read_tokens and cache_write_tokens appear "
                 "only when the provider reports them. Subagent usage and dollar spend are excluded.\n"
                 "JSON subagents appears only when a subagent did work in this request. It lists each one in "
                 "the order it first ran, with its name, id, and usage in the same shape, counted for this "
                 "request alone. tarv session <session_id>/<name> reads one and prints the same id.\n"
                 "Each JSON tool_calls entry has its call_id, its arguments with secrets masked and each "
                 "string cut after 4096 bytes, started_at and ended_at in UTC, and duration_ms. result holds "
                 "the first 4096 bytes of what the model read, masked, with its full size in bytes and "
                 "whether it was truncated. --stream-events tool_start lines add arguments and started_at, "
                 "and tool_end lines add ended_at and duration_ms.\n"
                 "--system replaces only the built-in base prompt for this request; tool, skill, project, "
                 "and runtime context still apply.\n"
                 "With --prompt-permissions, JSON and quiet requests may prompt on stderr only when stdin is "
                 "a TTY.\n",
        .readsOwnFlags = true,
    },
    {
        .name = "acp",
        .usage =
            "acp [--permission-mode <mode>|--ask|--auto|--full-access] [--provider <name>] [--model <id>] "
            "[--effort <level>] [--fast|--no-fast] [--ultrafast|--no-ultrafast] [--profile <name>] "
            "[--log-file <path>]",
        .summary = "Start an ACP server over stdio",
        .flags = acpFlags,
    },
    {
        .name = "pr",
        .usage = "pr [--permission-mode <mode>|--ask|--auto|--full-access] [--provider <name>] [--model "
                 "<id>] [--effort <level>] [--fast|--no-fast] [--ultrafast|--no-ultrafast] [--provider-order "
                 "<a,b,...>] [--provider-strict|--no-provider-strict] [--create] [--] [context]",
        .summary = "Draft or publish a pull request",
        .flags = prFlags,
        .notes = "Must run inside a git repository. Without --create, the drafted PR is printed only.\n",
    },
    {
        .name = "issue",
        .usage = "issue [--permission-mode <mode>|--ask|--auto|--full-access] [--provider <name>] [--model "
                 "<id>] [--effort <level>] [--fast|--no-fast] [--ultrafast|--no-ultrafast] [--provider-order "
                 "<a,b,...>] [--provider-strict|--no-provider-strict] [--create] [--] [context]",
        .summary = "Draft or publish a GitHub issue",
        .flags = issueFlags,
    },
    {
        .name = "login",
        .usage = "login [quorvel|google|codex|grok] [--api-key]",
        .summary = "Sign in to Quorvel or a selected provider",
        .flags = loginFlags,
        .subcommands = loginSubcommands,
    },
    {
        .name = "logout",
        .usage = "logout [quorvel|google|codex|grok] [--disconnect]",
        .summary = "Sign out of Quorvel or a selected provider session",
        .flags = logoutFlags,
        .subcommands = logoutSubcommands,
        .notes = "With google, tarv logout google signs out on this device only; pass --disconnect to also "
                 "disconnect your Google Account from tarv.\n"
                 "Disconnecting a Google Account and deleting local tarv data are separate.\n",
    },
    {
        .name = "status",
        .usage = "status [--json]",
        .summary = "Show configuration and runtime information",
        .flags = jsonFlags,
    },
    {
        .name = "permissions",
        .usage = "permissions [--json]",
        .summary = "Show the permission mode and rules",
        .flags = jsonFlags,
        .notes =
            "Modes:\n"
            "  ask          Prompt before sensitive tool calls\n"
            "  auto         Apply rules, then review unresolved sensitive tool calls (default)\n"
            "  full-access  Disable tarv permission checks\n"
            "\n"
            "Change the mode from the interactive shell with `/permissions [ask|auto|full-access|reset]`,\n"
            "and manage persistent allow rules with `/allowlist`.\n",
    },
    {
        .name = "mcp",
        .usage = "mcp <command> ...",
        .summary = "Manage MCP servers without opening the interactive shell",
        .subcommands = mcpSubcommands,
    },
    {
        .name = "hook",
        .aliases = "hooks",
        .usage = "hook <command> ...",
        .summary = "List, show, trust, enable, and disable hooks without opening the interactive shell",
        .subcommandFlags = hookFlags,
        .subcommands = hookSubcommands,
        .notes = "A folder's hooks run only after you trust the folder, and your own hook files only after "
                 "you approve them.\n"
                 "A change to a hook file stops its hooks until you trust them again.\n"
                 "A folder's trust covers the scripts its hooks run: a changed script runs without asking "
                 "again.\n",
    },
    {
        .name = "mod",
        .aliases = "mods",
        .usage = "mod <list|show|add|update|enable|disable|remove> ...",
        .summary = "Install and manage tarv mods",
        .flags = modFlags,
        .subcommands = modSubcommands,
        .readsOwnFlags = true,
    },
    {
        .name = "models",
        .usage = "models [ls] [--json]",
        .summary = "List available models",
        .flags = jsonFlags,
        .subcommands = modelsSubcommands,
    },
    {
        .name = "provider",
        .usage = "provider <name>",
        .summary = "Choose the model provider used by tarv",
    },
    {
        .name = "doctor",
        .usage = "doctor <area...|--all> [--json] [--fix] [--deep]",
        .summary = "Check that tarv can work here, with a fix for each problem",
        .flags = doctorFlags,
        .subcommands = doctorSubcommands,
        .notes =
            "Doctor checks only the areas you name, so it waits only on what you asked about:\n"
            "tarv doctor mcp sessions. auth and git ask a server, and mcp starts each approved server.\n",
    },
    {
        .name = "teams",
        .usage = "teams",
        .summary = "Choose the Quorvel team used by AI Gateway",
    },
    {
        .name = "session",
        .usage = "session <last|current|id|id/agent>|--id <id> [--tail <1-1000>] [--json] | session resume "
                 "[last|<id>|<folder>] | session fork <last|id>|--id <id> [--json] | session recover "
                 "<id>|--id <id> [--json] | session remove <id>|--id <id> [--json]",
        .summary = "Inspect, resume, fork, recover, or remove saved sessions",
        .flags = sessionFlags,
        .subcommands = sessionSubcommands,
        .notes = "<id>/<agent> reads a subagent by the name its parent gave it, and <id>/<agent>/<agent> "
                 "that subagent's own; tarv sessions --live lists them.\n"
                 "current reads the session that TARV_SESSION_ID names, and below it the subagent that "
                 "TARV_AGENT names. tarv sets both for every command its agent runs.\n"
                 "Reading takes no lock, so it works while another tarv has the session open. --tail shows "
                 "finished turns; the one in progress is not saved yet.\n",
        .dashPositional = true,
    },
    {
        .name = "sessions",
        .usage = "sessions [ls] [--all] [--limit <1-100>] [--cursor <cursor>] [--json] | sessions [ls] "
                 "--live [--all] [--json] | sessions convert [--json]",
        .summary = "List saved sessions for the current workspace",
        .flags = sessionsFlags,
        .subcommands = sessionsSubcommands,
        .notes = "--live shows each session's state (working, idle, or unknown) and the model saved with it, "
                 "with its subagents in a tree below it; tarv session <id>/<agent> reads one.\n",
    },
    {
        .name = "resume",
        .aliases = "--resume --continue -c -r",
        .usage = "session resume [last|<id>|<folder>] | -r, --resume [last|<id>|<folder>] | --continue | -c",
        .summary = "Continue a saved interactive session",
        .heading = "--resume",
        .flags = resumeFlags,
        .unlisted = true,
        .readsOwnFlags = true,
    },
    {
        .name = "credits",
        .aliases = "balance",
        .usage = "credits [--json]",
        .summary = "Show the AI Gateway credit balance",
        .flags = jsonFlags,
    },
    {
        .name = "usage",
        .usage = "usage [--period <today|7d|month>] [--json]",
        .summary = "Show your provider's usage and spend",
        .flags = usageFlags,
        .notes = "With AI Gateway, reads its usage reports: with tarv login, your spend on the team and your "
                 "budget; with an API key, that key's spend.\n"
                 "With Codex, reads your ChatGPT plan's limits and activity; with Grok, your plan's "
                 "allowance and credits.\n"
                 "Finished days are cached under ~/.tarv and fetched at most once a day.\n",
    },
    {
        .name = "upgrade",
        .aliases = "update",
        .usage = "upgrade [--channel <stable|dev>] [--json]",
        .summary = "Upgrade tarv on the selected release channel",
        .flags = upgradeFlags,
    },
    {
        .name = "replay",
        .usage = "replay <tape> [--frames] [--json] [--golden <path>] [--frames-dir <path>]",
        .summary = "Replay a recorded terminal session",
        .flags = replayFlags,
        .notes = "Developer tool for reproducing terminal rendering bugs from TARV_RECORD and "
                 "TARV_DEBUG_RECORD tapes. It is not listed in `tarv help`.\n",
        .unlisted = true,
        .readsOwnFlags = true,
    },
    {
        .name = "workspace",
        .usage = "workspace [list|add PATH|remove PATH|clear] [--json]",
        .summary = "Manage additional workspace directories",
        .flags = jsonFlags,
        .subcommands = workspaceSubcommands,
        .notes = "Additional directories are stored for the current primary workspace.\n",
    },
    {
        .name = "completion",
        .usage = "completion bash|zsh|fish",
        .summary = "Print a shell completion script",
        .subcommands = completionSubcommands,
        .notes = "Add the load line to ~/.bashrc, ~/.zshrc, or ~/.config/fish/config.fish to keep it in new "
                 "shells.\n"
                 "Tab completes commands, flags, setting keys after tarv config get, set, and unset, and "
                 "fixed flag values.\n",
    },
    {
        .name = "config",
        .usage = "config [list|get <key>|set <key> <value>|unset <key>|schema [--project]] "
                 "[--global|--workspace] [--show-origin] [--json]",
        .summary = "Show and change tarv settings",
        .flags = configFlags,
        .subcommands = configSubcommands,
        .notes = "Values come from .tarv.json, ~/.tarv/settings.json, and this workspace's override in it. "
                 "When a key repeats, the last line is the one tarv uses.\n"
                 "Keys are dotted, such as status_line.context. A flag or an TARV_* variable can override a "
                 "value for one run; tarv status shows what a run uses.\n"
                 "set and unset change plain preferences for every workspace, such as fast_mode, effort, "
                 "theme, and status_line.context. Switches take true or false. Permission, model, provider, "
                 "and account settings keep their own commands.\n"
                 "schema prints a JSON Schema that editors use to complete and check ~/.tarv/settings.json; "
                 "--project prints the one for .tarv.json. A file whose $schema is " TARV_WEB_SITE
                 "/schemas/settings.json or " TARV_WEB_SITE "/schemas/tarv.json gets the same check.\n",
        .dashPositional = true,
    },
    {
        .name = "theme",
        .usage = "theme [list|show|check <name|path>|set <name>|schema] [--json]",
        .summary = "List tarv's color themes, show the one in use, and choose one",
        .flags = jsonFlags,
        .subcommands = themeSubcommands,
        .notes = "Themes come from tarv, from files in ~/.tarv/themes, and from enabled mods. Choose one "
                 "with /theme or tarv theme set <name>.\n"
                 "set checks the theme first, as tarv config set theme does: it refuses a name no theme has "
                 "or a theme that does not load, and changes nothing then. It saves the theme for every "
                 "workspace and warns about keys tarv ignores.\n"
                 "show names the theme value, where it is set (TARV_THEME, ~/.tarv/settings.json, or the "
                 "default), the theme whose colors show, and the light or dark mode with how tarv knows it.\n"
                 "check reads a theme by name, with its -dark or -light sibling, or a file by path, and "
                 "names each problem by its key. It exits 1 when the theme does not load; keys tarv ignores "
                 "are warnings.\n"
                 "schema prints a JSON Schema for a theme file, with a line for each slot. A theme whose "
                 "$schema is " TARV_WEB_SITE "/schemas/theme.json gets the same check in an editor.\n",
        .dashPositional = true,
    },
    {
        .name = "slack",
        .usage = "slack <install|status|refresh> [--json]",
        .summary = "Install and manage the workspace Slack bot locally",
        .flags = slackFlags,
        .subcommands = slackSubcommands,
        .notes =
            "install opens Slack authorization through " TARV_WEB_SITE
            " and saves the bot credentials on this computer.\n"
            "status shows local installation metadata; refresh renews tokens without browser authorization.\n"
            "This is a workspace bot installer. Employee MCP login remains tarv mcp login NAME.\n"
            "Credentials are saved in ~/.tarv/slack/installation.json with owner-only permissions.\n"
            "Refresh runs only when requested; no background service is installed.\n",
    },
};

// `startFlagRecords` is built from this list, so a flag added here shows up in both sets. Each
// text is the flag as typed, followed by a placeholder in angle brackets where it takes a value.
// Several of these flags also appear in the usage lines of single commands above, which are
// written by hand and have to be changed along with them.
constexpr auto globalFlagRecords = std::to_array<args::FlagSpec>({
    {"--context-limit <spec>"},
    {"--add-dir <path>"},
    {"--no-additional-dirs"},
    {"--tool-placement <spec>"},
    {"--provider <name>"},
    {"--provider-order <a,b,...>"},
    {"--provider-strict"},
    {"--no-provider-strict"},
    {"--model <id>"},
    {"--effort <level>"},
    {"--fast"},
    {"--no-fast"},
    {"--ultrafast"},
    {"--no-ultrafast"},
    {"--permission-mode <mode>"},
    {"--ask"},
    {"--auto"},
    {"--full-access"},
    {"--yolo"},
    {"--profile <name>"},
    {"--instances <n>"},
    {"--control-dir <path>"},
    {"--control-key-fd <n>"},
});

// What a mistyped flag may have meant where a command was expected.
constexpr auto startFlagRecords =
    globalFlagRecords +
    std::to_array<args::FlagSpec>({{"--help"}, {"--version"}, {"--continue"}, {"--resume"}});

// Whether the word names the command. A shell may pass a blank after it, inside quotes.
bool names(std::string_view word, const CommandSpec& command) {
  // The comparison is exact and minds upper and lower case: `ask` matches, `Ask` does not.
  if (word == command.name) return true;
  // `--help -h` yields the two words `--help` and `-h`. An empty alias list yields nothing, so an
  // empty word names no command; two blanks in a row in a list would yield an empty alias that it
  // does match.
  for (const auto alias : std::views::split(command.aliases, ' ')) {
    if (word == std::string_view(alias)) return true;
  }
  // For a word of blanks alone, or an empty one, the search returns npos, and npos + 1 wraps to 0.
  // For `ask` with one blank after it, `end` is 3 and the size is 4.
  const std::size_t end = word.find_last_not_of(" \t") + 1;
  // Goes round at most once more, because the shortened word has no blank at its end and `end`
  // then equals its size. Only trailing blanks and tabs are forgiven; a leading one keeps the word
  // from matching.
  return end < word.size() && names(word.substr(0, end), command);
}

// `mod` is offered only to those who have switched mods on; it tells the others how.
bool isHidden(Command command) {
  // Leaves at once for the other commands, so that listing or suggesting them needs neither the
  // home folder nor the settings. `findCommand` does not ask this function: `mod` typed in full is
  // found even while it is hidden.
  if (command != Command::mod) return false;
  const auto home = env::homeDir();
  // Without a home folder there is no place to look up the switch, and `mod` counts as switched
  // off. The test for `home` must come first, since the second half dereferences it.
  return !home || !settings::modsAreOn(*home);
}

}  // namespace

// The reference points into the constant table and stays valid for the whole run, so callers may
// keep it. The index is not checked: the value passed must be one that has an entry, as those from
// `findCommand` do.
const CommandSpec& specOf(Command command) {
  return commands[static_cast<std::size_t>(command)];
}
bool isListed(Command command) {
  // Two reasons keep a command off the list: the fixed `unlisted` mark, which `resume` and
  // `replay` carry, and the user's own setting in the case of `mod`. The fixed mark is tested
  // first, as it costs no look at the settings.
  return !specOf(command).unlisted && !isHidden(command);
}
// Leaves out `--help`, `--version`, `--continue` and `--resume`, which only `startFlags` adds.
args::FlagSet globalFlags() {
  return globalFlagRecords;
}
// Meant for the first word, where a command was expected. Once a command is known, `globalFlags`
// is the set without the four flags that make sense only at the start.
args::FlagSet startFlags() {
  return startFlagRecords;
}

// Goes through the table from the top and returns the first match, so a name or alias used by two
// entries would always lead to the earlier one. Unlisted and hidden commands are found like the
// others. Flags can be commands here: `--resume` and `-c` both give `Command::resume`, and `-h`
// gives `Command::help`.
std::optional<Command> findCommand(std::string_view word) {
  for (std::size_t i = 0; i < std::size(commands); ++i) {
    // The reverse of the cast in `specOf`; both hold only while table and enum have the same
    // order.
    const auto command = static_cast<Command>(i);
    if (names(word, commands[i])) return command;
  }
  // An empty result means that the word is neither a name nor an alias, even without trailing
  // blanks.
  return {};
}

std::string_view suggestCommand(std::string_view word) {
  // There is a flag for this but no command of that name. It is answered before the comparison
  // starts, because `version` differs from `session` in only two letters and could be taken for
  // it.
  if (word == "version") return "--version";
  // `--continue` is an alias of `resume`, which the loop below passes over, so it would not be
  // offered there.
  if (word == "continue") return "--continue";
  // Words of fewer than five bytes get 1 and longer ones 2: `mpc` falls under the first, `sttaus`
  // under the second. In a word of three letters two changes leave hardly anything of what was
  // typed, so a looser limit would bring up unrelated commands.
  args::DidYouMean meant(word, word.size() < 5 ? 1 : 2);
  for (std::size_t i = 0; i < std::size(commands); ++i) {
    const auto command = static_cast<Command>(i);
    // `resume` is left out by name and `mod` while mods are off, so nobody is pointed to a command
    // that is hidden from them. This is not the same test as `isListed`: `replay` is unlisted and
    // still takes part.
    if (command == Command::resume || isHidden(command)) continue;
    meant.offer(commands[i].name);
    // Aliases compete with the names on equal terms, so the suggestion may be an alias: a slip in
    // `update` can bring back `update` and not `upgrade`.
    for (const auto alias : std::views::split(commands[i].aliases, ' ')) {
      // The view points into the table's own text and not at the loop variable, so it remains
      // valid after this round.
      const std::string_view name(alias);
      // Keeps flags such as `-h` out of the suggestions for a command word. What remains are the
      // plain words `hooks`, `mods`, `balance` and `update`.
      if (!name.starts_with('-')) meant.offer(name);
    }
  }
  return meant.best();
}

// Tells which command's help is wanted when a help flag follows the command, as in `mcp login -h`,
// which gives `Command::mcp`. An empty result means that this is no such request. The subcommand
// is not reported; a caller that wants it has to read the arguments itself.
std::optional<Command> findHelpRequest(args::Args args) {
  // A help flag can only follow a command when there are two arguments or more. The check also
  // makes `args[0]` and `subspan(1)` below valid for an empty list.
  if (args.size() < 2) return {};
  // Only the first argument is tried as the command. When a global flag such as `--fast` stands
  // before it, the result is empty.
  const auto command = findCommand(args[0]);
  // `help` is itself the request, so a flag after it adds nothing. The word `resume` is excluded
  // by its spelling and not by its `Command`: `--resume --help` and `-r -h` go on and give
  // `Command::resume`, while `resume --help` gives an empty result.
  if (!command || command == Command::help || args[0] == "resume") return {};
  // Compares the whole argument, so `--help=x` or a combined short flag such as `-ch` does not
  // count.
  const auto isHelpFlag = [](std::string_view arg) { return arg == "--help" || arg == "-h"; };
  // The search starts after the command, or `-h` in first place would be seen twice, and it covers
  // the arguments to the end of the line. The position does not matter: `config get theme --help`
  // gives `Command::config` just as `config --help` does.
  return std::ranges::any_of(args.subspan(1), isHelpFlag) ? command : std::nullopt;
}

}  // namespace tarv::cli
