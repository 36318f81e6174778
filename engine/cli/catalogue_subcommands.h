// The subcommands of each command, as help lists them and shells complete them. Only catalogue.cpp reads this
// file.
#pragma once

#include "engine/base/version.h"
#include "engine/cli/catalogue_flags.h"
#include "engine/commands/command.h"

namespace tarv::cli {

// Describes the second level of the command line as constant tables, one per command, whose rows
// give a spelling, a help text, and optionally a set of flags and a table of nested words. Small
// flag sets come first, then the tables that point to them, and a nested table stands above the
// row that uses it, since each name must be declared before use. Flags are taken from
// catalogue_flags.h whole, by index, or as a pointer with a count, so the last two depend on the
// row order there. In a spelling, the first word is typed as it stands and the rest shows the
// operands.
constexpr args::FlagSpec mcpListFlags[] = {
    jsonFlag, {.text = "--connect", .description = "Moved to show NAME", .hidden = true}};
// The first three rows are also the flags of remove, so the scope flags must stay in front and
// flags that make sense only for add belong after them. The `--profile` row has no description,
// only a replacement that names `--global`.
constexpr args::FlagSpec mcpAddFlags[] = {
    {"--global", "Use mcp.json in the tarv profile (~/.tarv, or $TARV_HOME), the default"},
    {.text = "--profile", .replacement = "use --global"},
    {"--project", "Use the project's .mcp.json"},
    {"--env <KEY=VALUE>", "Set an environment variable for a command server"},
    {"--header <KEY=VALUE>", "Send a header to an HTTP server"},
    {"--no-login", "Don't sign in to an HTTP server that needs a login"},
};
// Takes `--global`, `--profile` and `--project` and stops before `--env`. The count is written by
// hand: a fourth scope flag needs 4 here, and a row inserted among the first three pushes one out.
constexpr args::FlagSet mcpRemoveFlags{mcpAddFlags, 3};
constexpr args::FlagSpec mcpLoginFlags[] = {
    {"--no-browser", "Print the sign-in address instead of opening it"}};
constexpr args::FlagSpec mcpApproveFlags[] = {{"--all", "Approve every project server"}};
// Indexes 1 and 2 of hookFlags are `--match` and `--input`. Reordering hookFlags still compiles
// but puts other flags here.
constexpr args::FlagSpec hookTestFlags[] = {hookFlags[1], hookFlags[2], jsonFlag};
// Index 3 of hookFlags is `--limit`.
constexpr args::FlagSpec hookLogFlags[] = {hookFlags[3], jsonFlag};
// Row 0 of modFlags, `--yes`. modFlags is a std::array, which does not turn into a pointer by
// itself as the plain array mcpAddFlags does, hence data().
constexpr args::FlagSet modYesFlags{modFlags.data(), 1};
// Starts one row further on, at `--json`, and is one row long.
constexpr args::FlagSet modJsonFlags{modFlags.data() + 1, 1};
// Index 0 of sessionFlags is `--id <id>`, so fork lists the flag beside its `<last|id>` operand.
constexpr args::FlagSpec sessionForkFlags[] = {sessionFlags[0], jsonFlag};
constexpr args::FlagSpec configSchemaFlags[] = {{"--project", "Print the schema of .tarv.json"}};

constexpr SubcommandSpec loginSubcommands[] = {
    {"quorvel", "Quorvel AI Gateway (the default when tarv can't ask in a terminal)", loginFlags},
    {"google", "Sign in with Google (AI Ultra), or paste a Gemini API key with --api-key", loginFlags},
    {"codex", "ChatGPT subscription"},
    {"grok", "Grok subscription"},
};

constexpr SubcommandSpec logoutSubcommands[] = {
    {"quorvel", "Quorvel AI Gateway (the default)"},
    {"google", "Google AI Ultra plan or Gemini API key", logoutFlags},
    {"codex", "ChatGPT subscription"},
    {"grok", "Grok subscription"},
};

// A fixed word that can follow add in the place of NAME URL.
constexpr SubcommandSpec mcpAddChildren[] = {
    {"slack", "Add Slack's server"},
};
// These words stand where call otherwise takes a TOOL, so each is a form of call and not a tool
// name.
constexpr SubcommandSpec mcpCallChildren[] = {
    {"list SERVER", "List a server's tools"},
    {"search QUERY...", "Find the tools that match QUERY"},
    {"help TOOL", "Show a tool's arguments"},
};
// The call row passes an empty `{}` for its flags because the nested table is the fourth field;
// without it, mcpCallChildren would land in the place of the flags.
constexpr SubcommandSpec mcpSubcommands[] = {
    {"list", "List configured servers; starts none", mcpListFlags},
    {"show NAME", "Connect to a server: status, version, and tools", jsonFlags},
    {"add NAME URL", "Add an HTTP server, or a command after --", mcpAddFlags, mcpAddChildren},
    {"remove NAME", "Remove a server and its login", mcpRemoveFlags},
    {"login NAME", "Sign in to an HTTP server", mcpLoginFlags},
    {"logout NAME", "Sign out and delete the login"},
    {"approve NAME", "Approve a project server from .mcp.json", mcpApproveFlags},
    {"reject NAME", "Reject a project server"},
    {"call TOOL [JSON | -]", "Run an MCP tool from a command tarv's shell tool runs", {}, mcpCallChildren},
};

// Only test and log need sets of their own; the other rows share jsonFlags.
constexpr SubcommandSpec hookSubcommands[] = {
    {"list", "List the hooks for this workspace and whether each runs", jsonFlags},
    {"show ID", "Show one hook: its event, matcher, command, file, and trust", jsonFlags},
    {"trust", "Trust this folder's hooks and your own new or changed hook files, after a list of each hook",
     jsonFlags},
    {"untrust", "Remove this folder's trust, so its hooks and the servers in .mcp.json wait for trust again",
     jsonFlags},
    {"enable ID", "Let a disabled hook run again in this workspace", jsonFlags},
    {"disable ID", "Stop a hook from running in this workspace", jsonFlags},
    {"test EVENT",
     "Run the matching hooks for an event on a sample input, trusted or not, and show what they answered; "
     "the hook commands really run",
     hookTestFlags},
    {"log", "Show the most recent hook runs: the event, how many hooks ran, and what they decided",
     hookLogFlags},
};

// The aliases on and off appear only in the help texts, not as rows. Enable, disable and remove
// carry no flags, so `--yes` is listed for add and update alone.
constexpr SubcommandSpec modSubcommands[] = {
    {"list", "List installed mods", modJsonFlags},
    {"show NAME", "Show details for an installed mod", modJsonFlags},
    {"add SOURCE", "Install a mod from a folder or git URL[@ref]", modYesFlags},
    {"update [NAME]", "Update one mod, or every installed mod", modYesFlags},
    {"enable NAME", "Enable an installed mod (alias: on)"},
    {"disable NAME", "Disable an installed mod (alias: off)"},
    {"remove NAME", "Remove an installed mod"},
};

constexpr SubcommandSpec modelsSubcommands[] = {
    {"ls", "List available models (default)", jsonFlags},
};

constexpr SubcommandSpec doctorSubcommands[] = {
    {"install", "This tarv and any other tarv on PATH", doctorFlags},
    {"config", "Settings, .tarv.json, env values, hooks", doctorFlags},
    {"auth", "Your credential, and the provider's model list", doctorFlags},
    {"mcp", "MCP config, and each approved server's tools", doctorFlags},
    {"sessions", "Your 64 newest saved sessions", doctorFlags},
    {"git", "Git, and gh for tarv pr and tarv issue", doctorFlags},
    {"skills", "Skill files that do not load", doctorFlags},
    {"themes", "Theme files that do not load", doctorFlags},
};

// Of these rows only fork has flags; the others take their session from the operand, or from the
// word itself as last and current do.
constexpr SubcommandSpec sessionSubcommands[] = {
    {"last", "Inspect the current workspace session"},
    {"current", "Inspect the session of the tarv agent that runs this command"},
    {"resume [last|<id>|<folder>]", "Resume the latest workspace session or a session by id"},
    {"fork <last|id>", "Copy a saved or live session into a new session", sessionForkFlags},
    {"recover <id>", "Copy a recoverable corrupt session into a new session"},
    {"remove <id>", "Delete a session that no tarv has open, for good"},
};

// ls is the default, so its flags are the whole table of the sessions command.
constexpr SubcommandSpec sessionsSubcommands[] = {
    {"ls", "List saved sessions (default)", sessionsFlags},
    {"convert", "Convert every session saved in the previous format", jsonFlags},
};

constexpr SubcommandSpec workspaceSubcommands[] = {
    {"list", "List the primary and additional directories (default)"},
    {"add PATH", "Persist an existing additional directory"},
    {"remove PATH", "Remove an additional directory"},
    {"clear", "Remove all additional directories"},
};

// Each text is the line a user can paste. The quotes in the bash line keep the line breaks of the
// script intact for eval, and zsh needs compinit first because that defines the completion
// functions a script registers with.
constexpr SubcommandSpec completionSubcommands[] = {
    {"bash", "Load it with: eval \"$(tarv completion bash)\""},
    {"zsh", "Load it after compinit with: source <(tarv completion zsh)"},
    {"fish", "Load it with: tarv completion fish | source"},
};

constexpr SubcommandSpec configSubcommands[] = {
    {"list", "List the values set in each settings file (default)", configFlags},
    {"get <key>", "Print the value tarv uses for a setting", configFlags},
    {"set <key> <value>", "Save a preference in ~/.tarv/settings.json"},
    {"unset <key>", "Remove a preference from ~/.tarv/settings.json"},
    {"schema", "Print the JSON Schema for ~/.tarv/settings.json", configSchemaFlags},
};

// schema is the one row without `--json`, as what it prints is JSON already.
constexpr SubcommandSpec themeSubcommands[] = {
    {"list", "List the themes /theme offers, with why one does not load (default)", jsonFlags},
    {"show", "Show the theme in use, where it comes from, and its light or dark mode", jsonFlags},
    {"check <name|path>", "Check a theme's files: every value tarv can't use, and every key it ignores",
     jsonFlags},
    {"set <name>", "Save a theme in ~/.tarv/settings.json, as tarv config set theme does", jsonFlags},
    {"schema", "Print the JSON Schema for a theme file, with every slot"},
};

// TARV_WEB_SITE is joined to the text on either side by the compiler, so it must stay a macro that
// expands to a string literal; a constexpr variable would not compile here.
constexpr SubcommandSpec slackSubcommands[] = {
    {"install", "Authorize the bot through " TARV_WEB_SITE " and save its credentials", slackFlags},
    {"status", "Show the local installation", slackFlags},
    {"refresh", "Renew the bot's tokens without the browser", slackFlags},
};

}  // namespace tarv::cli
