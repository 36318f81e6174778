/*
 * Builds the text of the top-level help, of one command's help and of the version label. The
 * top-level help comes from the static tables below: topUsage drops the lines of commands that
 * aren't listed, appendEntries works out where the descriptions start, and appendEntry breaks them
 * to the width. commandHelp reads a CommandSpec instead and pads its columns with fmt, without
 * breaking lines. Nothing is kept between calls, so they may come in any order.
 */
#include "engine/cli/help.h"

#include <ranges>

#include <fmt/format.h>

#include "engine/base/text/text.h"
#include "engine/base/text/text_width.h"

namespace tarv::cli {
namespace {

// A line may leave out its text only if it names a command, whose summary then stands in. Lines
// such as `session fork <last|id>` have a text and no command, so the isListed filter in topUsage
// leaves them in.
constexpr UsageEntry commandEntries[] = {
    {"ask <prompt>", {}, Command::ask},
    {},
    {"pr [context]", {}, Command::pr},
    {"issue [context]", {}, Command::issue},
    {},
    {"sessions", {}, Command::sessions},
    {"session <last|id>", {}, Command::session},
    {"session resume [last|id|folder]", "Resume the latest workspace session or a session by id"},
    {"session fork <last|id>", "Copy a saved or live session into a new session"},
    {"session recover <id>", "Copy a recoverable corrupt session"},
    {},
    {"login [provider] [--api-key]", "Sign in to a model provider", Command::login},
    {"logout [provider] [--disconnect]", "Sign out of a model provider", Command::logout},
    {"provider <name>", "Choose the active model provider", Command::provider},
    {"models", {}, Command::models},
    {},
    {"teams", "Choose a Quorvel AI Gateway team", Command::teams},
    {"credits|balance", "Show Quorvel AI Gateway credits", Command::credits},
    {},
    {"usage [--period <today|7d|month>]", "Show your provider's usage and spend", Command::usage},
    {},
    {"status", {}, Command::status},
    {"doctor <area...|--all>", {}, Command::doctor},
    {"mcp <command> ...", {}, Command::mcp},
    {"hook <command> ...", {}, Command::hook},
    {"mod|mods <command> ...", {}, Command::mod},
    {"slack <install|status|refresh>", {}, Command::slack},
    {"permissions", {}, Command::permissions},
    {"workspace", {}, Command::workspace},
    {"config", {}, Command::config},
    {"theme", {}, Command::theme},
    {"upgrade|update", "Upgrade tarv on the selected release channel", Command::upgrade},
    {"acp", {}, Command::acp},
    {"completion <shell>", {}, Command::completion},
    {"help", {}, Command::help},
};

// These lines name no command, so each must carry its own text: with an empty one, appendEntries
// would dereference an empty optional.
constexpr UsageEntry flagEntries[] = {
    {"--context-limit <spec>", "Set name=bytes|off; repeatable"},
    {"--add-dir <path>", "Add a workspace directory; repeatable"},
    {"--no-additional-dirs", "Ignore saved additional directories"},
    {"--tool-placement <spec>",
     "Offer a built-in tool always or on demand: tool=always or tool=on_demand; repeatable"},
    {"--provider <name>",
     "Override the model provider for an interactive session (gateway, google, codex, grok, or a configured "
     "name), and keep it for the session's later runs"},
    {"--provider-order <a,b,...>", "Prefer these gateway providers in order for an interactive session"},
    {"--provider-strict, --no-provider-strict",
     "Restrict an interactive session to the providers in --provider-order, or clear the restriction"},
    {"--model <id>",
     "Override the model for an interactive session, and keep it for the session's later runs"},
    {"--effort <level>",
     "Override the reasoning effort for an interactive session, and keep it for the session's later runs"},
    {"--profile <name>",
     "Run an interactive session in an agent profile from ~/.tarv/agents or the repository's .tarv/agents"},
    {"--instances <n>",
     "Start n tarv instances in one interactive session, each with its own conversation; Down on an empty "
     "composer, Ctrl+X, or /agents lists them to switch"},
    {"--control-dir <path>",
     "Directory for opt-in external control files (wait.json, inbox/, acks/) in an interactive session; "
     "needs --control-key-fd"},
    {"--control-key-fd <n>",
     "Inherited Unix socket fd that tarv reads the control dir's signing key from once at startup: 64 hex "
     "digits"},
    {"--fast, --no-fast",
     "Turn Fast mode on or off for an interactive session, and keep it for the session's later runs"},
    {"--ultrafast, --no-ultrafast",
     "Request Ultrafast mode on or off for an interactive session, and keep it for the session's later runs"},
    {"--permission-mode <mode>",
     "Set the permission mode for an interactive session: ask, auto, or full-access"},
    {"--ask, --auto, --full-access", "Shortcuts for each permission mode; --yolo means --full-access"},
    {"-c, --continue", "Resume the remembered workspace session"},
    {"-r, --resume [last|<id>|<folder>]",
     "Pick a saved session, or resume the latest or an exact ID. A session's folder works too."},
    {"--lang <code>",
     "Show tarv in a language: en, zh, zh-TW, ja, ko, ar, he, fa, fr, es, de, nl, pl, pt-BR, ru, uk, it, tr, "
     "hi, id, or vi"},
    {"-h, --help", "Display this help and exit"},
    {"-v, --version", "Print the tarv version and exit"},
};

// These are printed with the text below the label rather than beside it, so a long label doesn't
// push a column to the right.
constexpr UsageEntry examples[] = {
    {"tarv", "Start a fresh interactive session"},
    {"tarv \"Fix the failing login test\"", "Start a session with a first prompt"},
    {"tarv ask \"Explain the changes in this repository\"", "Run one request and exit"},
    {"tarv session resume last", "Continue the latest session for this workspace"},
    {"tarv status --json", "Inspect the current configuration as JSON"},
};

// Appends the label and after it the text, broken at blanks to the width. Further lines start at `indent`.
// LATER: with the translations, text that is written without blanks breaks at text::firstBreakUnit.
void appendEntry(std::string& out, std::string_view label, std::size_t indent, std::string_view text,
                 std::size_t width) {
  // The sizes are unsigned, so a plain subtraction would wrap to a huge number once the label is
  // wider than the line. A room of 1 instead makes every further word start its own line.
  const auto room = [&](std::size_t taken) { return width > taken ? width - taken : 1; };
  std::size_t left = room(text::displayWidth(label));
  bool lineIsEmpty = true;
  out += label;
  for (const auto part : std::views::split(text, ' ')) {
    const std::string_view word(part);
    // Neighbouring blanks produce empty parts. Skipping them joins a run of blanks into one, and
    // an empty text leaves the label alone on its line.
    if (word.empty()) continue;
    const std::size_t wordWidth = text::displayWidth(word);
    // The extra 1 is the blank before the word: with 5 columns left, a word of 4 still fits and
    // one of 5 moves down. The first word of a line is never moved, or a word wider than the line
    // would leave an empty line behind.
    if (!lineIsEmpty && wordWidth + 1 > left) {
      out += '\n';
      out.append(indent, ' ');
      left = room(indent);
      lineIsEmpty = true;
    }
    if (!lineIsEmpty) out += ' ';
    out += word;
    // This has to come before lineIsEmpty is cleared, because the flag still tells whether a blank
    // was written. An overlong word takes what is left and no more; without the min the count
    // would wrap and the rest would never break.
    left -= std::min(left, wordWidth + !lineIsEmpty);
    lineIsEmpty = false;
  }
  out += '\n';
}

// The entries as two columns.
void appendEntries(std::string& out, std::span<const UsageEntry> entries, std::size_t width) {
  // The entries must not be empty, since std::ranges::max has no result for an empty range.
  // Lengths are in bytes, which match terminal columns as long as the labels are ASCII.
  const auto longest =
      std::ranges::max(entries, {}, [](const UsageEntry& entry) { return entry.label.size(); });
  // Two blanks stand before the label and at least two after it. The longest flag label,
  // `--provider-strict, --no-provider-strict`, has 39 characters, so the descriptions start after
  // 43 columns and have 37 of 80 left.
  const std::size_t column = longest.label.size() + 4;
  for (const UsageEntry& entry : entries) {
    if (entry.label.empty()) {
      out += '\n';
      continue;
    }
    const std::string_view text = entry.text.empty() ? specOf(*entry.command).summary : entry.text;
    // The two leading blanks are already in the format, hence the padding to column - 2. The
    // padded label is then exactly as wide as the indent of the further lines.
    appendEntry(out, fmt::format("  {:<{}}", entry.label, column - 2), column, text, width);
  }
}

void appendHeading(std::string& out, std::string_view heading) {
  out += fmt::format("\n{}\n", heading);
}

// Where the descriptions of a tree of subcommands start.
std::size_t subcommandColumn(std::span<const SubcommandSpec> subcommands, std::size_t prefix) {
  // A level without subcommands yields 0, which ends the recursion and never wins the max.
  std::size_t column = 0;
  for (const SubcommandSpec& subcommand : subcommands) {
    // A child is printed after the parent's first word, not after its placeholders. Without a
    // blank, find gives npos and min turns it into the whole length.
    const std::size_t word = std::min(subcommand.text.find(' '), subcommand.text.size());
    // For a parent `add NAME URL` with a child `slack`, the parent takes 12 characters and the
    // child 3 + 1 + 5 = 9, so the column is 12.
    column = std::max(
        {column, prefix + subcommand.text.size(), subcommandColumn(subcommand.children, prefix + word + 1)});
  }
  return column;
}

void appendSubcommands(std::string& out, std::span<const SubcommandSpec> subcommands,
                       const std::string& prefix, std::size_t column) {
  for (const SubcommandSpec& subcommand : subcommands) {
    // The column must come from subcommandColumn over the same tree and prefix length; a label
    // longer than it would push its description out of line.
    out +=
        fmt::format("  {:<{}}  {}\n", prefix + std::string(subcommand.text), column, subcommand.description);
    const std::string_view word = subcommand.text.substr(0, subcommand.text.find(' '));
    // Parents come before their children, and the column stays that of the whole tree, so all
    // depths line up.
    appendSubcommands(out, subcommand.children, fmt::format("{}{} ", prefix, word), column);
  }
}

}  // namespace

std::span<const UsageEntry> topFlags() {
  return flagEntries;
}

// The lines end up in reading order because each step appends to the same string. Only the version
// line bypasses appendEntry and so isn't broken to the width.
std::string topUsage(std::size_t width) {
  std::string out = fmt::format("tarv v{}\n", engineVersion);
  const auto appendText = [&](std::string_view text) { appendEntry(out, "", 0, text, width); };
  appendText("Fast, native coding agent for the terminal.");
  out += '\n';
  appendText(
      "tarv starts an interactive session by default. Use `tarv ask` to run one noninteractive request.");

  appendHeading(out, "Usage:");
  for (const std::string_view form :
       {"tarv [flags]", "tarv [flags] \"<prompt>\"", "tarv <command> [...flags] [...args]"}) {
    appendEntry(out, "  ", 2, form, width);
  }

  appendHeading(out, "Commands:");
  std::vector<UsageEntry> listed;
  // Filtering comes before the measuring in appendEntries, so a command that isn't listed can't
  // widen the column either. Lines without a command, including the empty ones that part groups,
  // pass.
  std::ranges::copy_if(commandEntries, std::back_inserter(listed),
                       [](const UsageEntry& entry) { return !entry.command || isListed(*entry.command); });
  appendEntries(out, listed, width);

  appendHeading(out, "Flags:");
  appendEntries(out, flagEntries, width);

  appendHeading(out, "Examples:");
  for (const UsageEntry& example : examples) {
    appendEntry(out, "  ", 2, example.label, width);
    appendEntry(out, "      ", 6, example.text, width);
    out += '\n';
  }

  appendText("Run `tarv <command> --help` for command-specific usage and options.");
  appendText("Run `/help` inside an interactive session for slash commands.");
  out += '\n';
  // Both labels are filled with blanks to 24 characters by hand so that the two texts start in the
  // same column.
  appendEntry(out, "Learn more about tarv:  ", 2, TARV_WEB_SITE "/docs", width);
  appendEntry(out, "Report a problem:       ", 2, "run `/feedback` inside tarv", width);
  return out;
}

std::string commandHelp(const CommandSpec& command) {
  // A heading replaces the name where the two differ: the help of Command::resume opens with `tarv
  // --resume`.
  std::string out =
      fmt::format("tarv {}\n\n{}\n\nUsage:\n  tarv {}\n",
                  command.heading.empty() ? command.name : command.heading, command.summary, command.usage);
  if (!command.subcommands.empty()) {
    appendHeading(out, "Commands:");
    appendSubcommands(out, command.subcommands, "", subcommandColumn(command.subcommands, 0));
  }
  std::vector<args::FlagSpec> flags;
  // Flags that have a replacement or are hidden go before the width is measured, so they leave no
  // gap. If none remain, the whole section is dropped, which also keeps the max below from an
  // empty range.
  std::ranges::copy_if(command.flags, std::back_inserter(flags),
                       [](const args::FlagSpec& flag) { return flag.replacement.empty() && !flag.hidden; });
  if (!flags.empty()) {
    appendHeading(out, "Options:");
    const std::size_t column =
        std::ranges::max(flags, {}, [](const args::FlagSpec& flag) { return flag.text.size(); }).text.size();
    for (const args::FlagSpec& flag : flags)
      out += fmt::format("  {:<{}}  {}\n", flag.text, column, flag.description);
  }
  // No line break is added after the notes, so they have to bring their own.
  if (!command.notes.empty()) out += fmt::format("\n{}", command.notes);
  return out;
}

std::string versionLabel(const BuildStamp& build) {
  if (!build.dev) return std::string(build.version);
  // The lower bound guarantees seven digits for the label. The word "unknown" is seven characters
  // long as well, so it takes the digit check to turn it away.
  const bool isCommit = build.revision.size() >= 7 && build.revision.size() <= 64 &&
                        std::ranges::all_of(build.revision, text::isHexDigit);
  if (!isCommit) return fmt::format("{} (dev)", build.version);
  return fmt::format("{}-{} (dev)", build.version, build.revision.substr(0, 7));
}

// No width is passed, so the default of 80 columns applies whatever the size of the terminal.
Result<int> runHelp(const CommandCall& call) {
  TRY(call.out.write(topUsage()));
  return commands::succeeded;
}

}  // namespace tarv::cli
