// The flags of each command, in the order in which help lists them. Only catalogue.cpp reads this file.
#pragma once

#include "engine/base/system/args.h"

namespace tarv::cli {

// Builds constant tables that pair the spelling of each flag with its help text, with no work left
// for run time. This operator joins two tables into one, so ask, pr and issue can start from one
// shared block and append their own rows. It has to be defined above the tables, because they call
// it in constant expressions. Position matters as well as content: catalogue_subcommands.h picks
// single rows out of some tables by index or by pointer and count, so a row moved here can
// silently change what a subcommand offers.
template <std::size_t N, std::size_t M>
constexpr std::array<args::FlagSpec, N + M> operator+(const std::array<args::FlagSpec, N>& a,
                                                      const std::array<args::FlagSpec, M>& b) {
  // Left without an initializer because the two copies below fill all N + M slots before the array
  // is returned.
  std::array<args::FlagSpec, N + M> all;
  // The inner copy runs first and its `.out` points just past the last row of a, which is where b
  // must start. With the 15 shared rows and the single row of pr, a fills 0 to 14 and `--create`
  // lands at 15.
  std::ranges::copy(b, std::ranges::copy(a, all.begin()).out);
  return all;
}

// Kept as one constant so that its wording stays the same in each table that names it. Tables that
// need other words for `--json`, such as modFlags and slackFlags, spell out their own row.
constexpr args::FlagSpec jsonFlag{"--json", "Emit machine-readable JSON instead of text"};
// The same flag as an array of one, for subcommand rows that take `--json` and nothing else.
constexpr args::FlagSpec jsonFlags[] = {jsonFlag};

// What ask, pr and issue share.
constexpr auto agentRunFlags = std::to_array<args::FlagSpec>({
    {.text = "--permission-mode <mode>",
     .description = "Set the permission mode for this request: ask, auto, or full-access",
     .choices = "ask auto full-access"},
    {"--ask", "Ask before each action that needs permission"},
    {"--auto", "Automatically review unresolved permission requests"},
    {"--full-access", "Disable tarv permission checks"},
    {"--yolo", "Alias for --full-access"},
    {.text = "--provider <name>",
     .description = "Override the model provider for this request (gateway, google, codex, grok, or a "
                    "configured name), and keep it for the session's later runs",
     .choices = "gateway google codex grok"},
    {"--model <id>", "Override the model for this request, and keep it for the session's later runs"},
    {"--effort <level>",
     "Override the reasoning effort for this request, and keep it for the session's later runs"},
    {"--fast",
     "Enable Fast mode for this request when the model supports it, and keep it for the session's later "
     "runs"},
    {"--no-fast", "Disable Fast mode for this request, and keep it for the session's later runs"},
    {"--ultrafast",
     "Request Ultrafast mode for this request when the model supports it, and keep it for the session's "
     "later runs"},
    {"--no-ultrafast", "Disable Ultrafast mode for this request, and keep it for the session's later runs"},
    {"--provider-order <a,b,...>", "Prefer these gateway providers in order for this request"},
    {"--provider-strict", "Restrict this request to only the providers in --provider-order"},
    {"--no-provider-strict", "Clear the provider restriction for this request"},
});

// The 15 shared rows come first and the 14 of ask follow, 29 in all. The array length is deduced,
// so a new row needs no count changed. The `--resume-id` row has a replacement text that names
// `--resume <id>`, so keep the two in step when either is renamed.
constexpr auto askFlags =
    agentRunFlags +
    std::to_array<args::FlagSpec>({
        {"--image PATH", "Attach an image file; repeat for multiple images"},
        {"--system TEXT", "Replace the built-in system prompt for this request"},
        {"--profile <name>",
         "Run this request in an agent profile from ~/.tarv/agents, an enabled mod, or the repository's "
         ".tarv/agents"},
        jsonFlag,
        {"--stream-events", "Stream JSON Lines lifecycle events on stdout as they happen"},
        {"--quiet", "Suppress assistant output"},
        {"--prompt-permissions", "Prompt for Y/N permission approval when stdin is a TTY"},
        {"--timeout <seconds>", "Time limit for each shell command the agent runs"},
        {"--config <key=value>",
         "Override a setting for this request, with the keys tarv config set takes; repeatable"},
        {"--no-save", "Do not save the session; incompatible with --resume"},
        {"--no-color",
         "Render TTY output without colors or hyperlinks; NO_COLOR or TERM=dumb also turns color off"},
        {"--resume <last|<id>|<folder>>",
         "Continue the last session, a session by id, or a session's folder, in the folder that session last "
         "worked in"},
        {.text = "--resume-id <id>",
         .description = "Continue a session by exact id",
         .replacement = "use --resume <id>"},
        {"--", "Treat every following argument as prompt text"},
    });

// Not built from agentRunFlags, although its first twelve rows have the same spellings in the same
// order: the texts here speak of the sessions a server starts, not of one request. A flag or a
// choice added to the shared block therefore does not appear here until it is added by hand. The
// provider order and strictness flags are absent from this table.
constexpr auto acpFlags = std::to_array<args::FlagSpec>({
    {.text = "--permission-mode <mode>",
     .description = "Set the permission mode for sessions this server starts: ask, auto, or full-access",
     .choices = "ask auto full-access"},
    {"--ask", "Ask before each action that needs permission"},
    {"--auto", "Automatically review unresolved permission requests"},
    {"--full-access", "Disable tarv permission checks"},
    {"--yolo", "Alias for --full-access"},
    {.text = "--provider <name>",
     .description = "Override the model provider for sessions this server starts (gateway, google, codex, "
                    "grok, or a configured name)",
     .choices = "gateway google codex grok"},
    {"--model <id>", "Override the model for sessions this server starts"},
    {"--effort <level>", "Override the reasoning effort for sessions this server starts"},
    {"--fast", "Enable Fast mode for sessions this server starts when the model supports it"},
    {"--no-fast", "Disable Fast mode for sessions this server starts"},
    {"--ultrafast", "Request Ultrafast mode for sessions this server starts when the model supports it"},
    {"--no-ultrafast", "Disable Ultrafast mode for sessions this server starts"},
    {"--profile <name>",
     "Run the sessions this server starts in an agent profile from ~/.tarv/agents, an enabled mod, or the "
     "repository's .tarv/agents"},
    {"--log-file <path>", "Write ACP logs to a file"},
});

// `--create` is written out for pr and again for issue, since each text names what gets published;
// that is why it is not in the shared block.
constexpr auto prFlags =
    agentRunFlags + std::to_array<args::FlagSpec>({
                        {"--create", "Publish the drafted pull request via the GitHub CLI"},
                    });

constexpr auto issueFlags = agentRunFlags + std::to_array<args::FlagSpec>({
                                                {"--create", "Publish the drafted issue via the GitHub CLI"},
                                            });

// The login table attaches this to its first two rows only; the codex and grok rows carry no
// flags.
constexpr auto loginFlags = std::to_array<args::FlagSpec>({
    {"--api-key", "Paste an AI Gateway or Gemini API key instead of signing in through the browser"},
});

// Used by the google row of logout alone.
constexpr auto logoutFlags = std::to_array<args::FlagSpec>({
    {"--disconnect", "Also disconnect your Google Account from tarv"},
});

// The order is fixed by modYesFlags and modJsonFlags, which take row 0 and row 1 by position.
// Swapping the rows would still compile, but would offer `--json` to add and update, and `--yes`
// to list and show. A row appended at the end joins neither set.
constexpr auto modFlags = std::to_array<args::FlagSpec>({
    {"--yes", "Skip the install or update confirmation prompt"},
    {"--json", "Print JSON output for list or show"},
});

// Each doctor area takes this whole table, so a row added here shows up under all of them.
constexpr auto doctorFlags = std::to_array<args::FlagSpec>({
    {"--all", "Check every area"},
    jsonFlag,
    {"--fix", "Check sessions, and remove old terminal and side folders whose session is gone"},
    {"--deep", "Check sessions, reading every saved file of each one, with no time limit; slower"},
});

// sessionForkFlags copies row 0, so `--id` has to stay first.
constexpr auto sessionFlags = std::to_array<args::FlagSpec>({
    {"--id <id>", "Inspect a saved session by exact id"},
    {"--tail <1-1000>", "Show only the last turns, each under its own number"},
    jsonFlag,
});

// The ls row takes the whole table, while convert takes only `--json`.
constexpr auto sessionsFlags = std::to_array<args::FlagSpec>({
    {"--live", "List only the sessions an tarv process has open now, with their subagents"},
    {"--all", "List saved sessions across every workspace in this profile"},
    {"--limit <1-100>", "Set the maximum sessions returned per page"},
    {"--cursor <cursor>", "Continue from a prior sessions result"},
    jsonFlag,
});

// Not only dashed flags: `last`, `<id>` and `<folder>` are values that stand where a flag could,
// so code that walks this table can't assume that a text starts with a dash.
constexpr auto resumeFlags = std::to_array<args::FlagSpec>({
    {"-r", "Short for --resume; with no value, choose a session from a picker"},
    {"last", "Resume the most recent session"},
    {"<id>", "Resume a session by id"},
    {"<folder>", "Resume a session by its folder"},
});

// The periods stand only inside the text, with no separate choices as `--permission-mode` has, so
// a new period means editing this string.
constexpr auto usageFlags = std::to_array<args::FlagSpec>({
    {"--period <today|7d|month>", "Select the period, in UTC days (default: month)"},
    jsonFlag,
});

constexpr auto upgradeFlags = std::to_array<args::FlagSpec>({
    {"--channel <stable|dev>", "Select and remember the release channel"},
    jsonFlag,
});

constexpr auto replayFlags = std::to_array<args::FlagSpec>({
    {"--frames", "Render each captured frame"},
    {"--golden <path>", "Write the final rendered grid to a file"},
    {"--frames-dir <path>", "Write rendered frames to a directory"},
    jsonFlag,
});

// The list and get rows take the whole table. schema has its own one-row table instead, where the
// text of `--project` no longer needs the words "With schema", and set and unset carry no flags.
constexpr auto configFlags = std::to_array<args::FlagSpec>({
    {"--global", "Only the profile's own settings"},
    {"--workspace", "Only this workspace's override in the profile (list and get)"},
    {"--show-origin", "Start each line with where the value is set"},
    {"--project", "With schema: the one for .tarv.json"},
    jsonFlag,
});

// Has its own text instead of jsonFlag, to say that the output leaves out credentials. All three
// slack subcommands share it.
constexpr auto slackFlags = std::to_array<args::FlagSpec>({
    {"--json", "Emit installation metadata without credentials"},
});

// Taken by some of the subcommands of hook.
constexpr auto hookFlags = std::to_array<args::FlagSpec>({
    jsonFlag,
    {"--match <value>", "Tool name, trigger, or other value the hooks match on"},
    {"--input <json>", "JSON object whose keys become the event's fields"},
    {"--limit <n>", "Most recent runs to show, at least 1 (default 20)"},
});

}  // namespace tarv::cli
