/*
 * Checks parseCommandLine with a table of command lines and their meaning written as text. split
 * turns a line into words much as a shell would, and parse runs them and renders whichever of the
 * three results comes back. A row thus needs just two strings. The rendering is compared exactly,
 * so its blanks count, and a new field in CommandRun or Launch goes untested until parse prints
 * it.
 */
#include "engine/cli/parse.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

namespace tarv::cli {
namespace {

// The words of a line; single quotes keep a word with blanks together.
std::vector<std::string> split(std::string_view line) {
  std::vector<std::string> words;
  // Two flags are needed because a word can exist before it has a character: inWord says that one
  // was begun, quoted that blanks belong to it.
  bool quoted = false, inWord = false;
  for (const char c : line) {
    if (c == '\'') {
      quoted = !quoted;
      // Beginning the word at the quote lets `''` yield an empty word, which is how the table
      // writes an empty prompt. In `--print='a b'` the word has already begun, so the quoted part
      // joins it as `--print=a b`.
      if (!inWord) words.emplace_back();
      inWord = true;
    } else if (c == ' ' && !quoted) {
      // Only marks the end, so several blanks in a row add no empty words.
      inWord = false;
    } else {
      if (!inWord) words.emplace_back();
      inWord = true;
      words.back() += c;
    }
  }
  return words;
}

// Indexed by the number of ResumeTarget::Kind, so the names must keep the order of that enum, and
// a new kind needs its name at the same place.
constexpr std::string_view resumeKinds[] = {"continue", "unspecified", "last", "id", "folder"};

// What a command line means, as one text.
std::string parse(std::string_view line) {
  // The words have to live until the text is built: args holds views of them, and the parsed
  // result looks into them in turn.
  const std::vector<std::string> words = split(line);
  const std::vector<std::string_view> args(words.begin(), words.end());
  const auto parsed = parseCommandLine(args);
  if (const auto* error = std::get_if<UsageError>(&parsed)) {
    // The usage line after a flag's mistake is always the same.
    const std::size_t usage = error->message.find("usage: tarv [--context-limit <spec>] ");
    // Cutting the usage off spares the rows from repeating it, yet `+usage` still shows that it
    // was there. Errors without it, such as the one for an empty prompt, are compared whole.
    return usage == std::string::npos ? error->message : error->message.substr(0, usage) + "+usage";
  }
  if (const auto* run = std::get_if<CommandRun>(&parsed)) {
    // Each label ends in a blank, so a version request without arguments reads `version ` in the
    // table, and one with an argument has two blanks before the bracket.
    std::string text(run->action == CommandRun::Action::run        ? "run "
                     : run->action == CommandRun::Action::showHelp ? "help for "
                                                                   : "version ");
    // The command of a version request means nothing, so it is left out rather than pinned by the
    // table.
    if (run->action != CommandRun::Action::showVersion) text += specOf(run->command).name;
    // The brackets show where one argument ends and the next begins, which tells `[a b]` from `[a]
    // [b]`.
    for (const std::string_view arg : run->args) text += fmt::format(" [{}]", arg);
    // The model stands for the global flags in general: it is the one that the rows use to see
    // whether flags arrive.
    if (run->flags.run.model) text += " model=" + *run->flags.run.model;
    return text;
  }
  // The other two alternatives have returned by now, so std::get can't throw here.
  const Launch& launch = std::get<Launch>(parsed);
  std::string text = "launch";
  if (launch.resume) {
    // The blank after the kind is written even without a text. That is why rows read `launch last
    // ` with a blank at the end, and `launch last  [hi]` with two in the middle.
    text += fmt::format(" {} {}", resumeKinds[static_cast<int>(launch.resume->kind)], launch.resume->text);
  }
  if (!launch.prompt.empty()) text += fmt::format(" [{}]", launch.prompt);
  // The quotes make an empty revision visible, as distinct from a launch that no upgrade started.
  if (launch.relaunchedBy) text += fmt::format(" relaunched by '{}'", *launch.relaunchedBy);
  if (launch.flags.run.model) text += " model=" + *launch.flags.run.model;
  return text;
}

// The table is grouped by kind of line, and many rows pin which rule wins when several could
// apply. `session resume --help`, for example, shows help instead of resuming.
TEST(Parse, CommandLinesMeanWhatUsersExpect) {
  const std::string resumeUsage =
      "usage: tarv session resume [last|<id>|<folder>] | -r, --resume [last|<id>|<folder>] | --continue | "
      "-c\n";
  const std::string resumeRemoved =
      "tarv: tarv resume was removed; use tarv --resume [last|<id>] or tarv session resume [last|<id>]\n";
  // In `--model m ask --model x` the first flag stands before the command and sets the model,
  // while the second stays among the arguments of ask. Of the revisions, `0123abc` has the
  // required seven hex digits, and `012345` with six gets the usage.
  const std::pair<std::string_view, std::string> cases[] = {
      // Commands, by name and alias, after global flags, with their help.
      {"ask hi", "run ask [hi]"},
      {"--model m ask --model x", "run ask [--model] [x] model=m"},
      {"balance --json", "run credits [--json]"},
      {"hooks", "run hook"},
      {"'ask ' hi", "run ask [hi]"},
      {"session list", "run session [list]"},
      {"status --help", "help for status [--help]"},
      {"mcp list -h", "help for mcp [list] [-h]"},
      {"help --help", "run help [--help]"},
      {"--help", "run help"},
      {"--version", "version "},
      {"-v x", "version  [x]"},

      // Sessions, with and without a first prompt.
      {"", "launch"},
      {"--model ' m '", "launch model=m"},
      {"refactor", "launch [refactor]"},
      {"'fix it' --model m", "launch [fix it] model=m"},
      {"--", "launch"},
      {"-- --fast", "launch [--fast]"},
      {"''", "tarv: the prompt is empty\n"},
      {"'   '", "tarv: the prompt is empty\n"},
      {"fix the test", "tarv: put the prompt in quotes: tarv \"fix the test\"\n"},
      {"--model m -- fix it", "tarv: put the prompt in quotes: tarv \"fix it\"\n"},

      // Saved sessions.
      {"--resume", "launch unspecified "},
      {"-r --model m", "launch unspecified  model=m"},
      {"-c", "launch continue "},
      {"--continue go", "launch continue  [go]"},
      {"--resume last --model m", "launch last  model=m"},
      {"--resume=last", "launch last "},
      {"--resume ' last '", "launch last "},
      {"--resume last hi", "launch last  [hi]"},
      {"--model m --resume abc", "launch id abc model=m"},
      {"--resume /work/s1", "launch folder /work/s1"},
      {"--resume last hi there", resumeUsage},
      {"--resume=", resumeUsage},
      {"--resume last --modle m", "tarv: unknown flag --modle (did you mean --model?)\n+usage"},
      {"session resume", "launch last "},
      {"session resume abc --model m", "launch id abc model=m"},
      {"session resume last hi", resumeUsage},
      {"session resume --help", "help for session [resume] [--help]"},
      {"session resume x --upgrade-relaunch 0123abc", "launch id x relaunched by '0123abc'"},
      {"resume x --upgrade-relaunch", "launch id x relaunched by ''"},
      {"session resume x --upgrade-relaunch 012345", resumeUsage},
      {"session resume x --upgrade-relaunch 0123abc y", resumeUsage},

      // What older versions took.
      {"resume", resumeRemoved},
      {"resume x", resumeRemoved},
      {"resume --help", resumeRemoved},
      {"--resume-last", "tarv: --resume-last was removed; use tarv --resume last\n"},
      {"--resume-abc", "tarv: --resume-<id> was removed; use tarv --resume <id>\n"},
      {"session resume --resume --last",
       "tarv session resume: --resume --last was removed; use tarv session resume last\n"},
      {"session resume --id x", "tarv session resume: --id was removed; use tarv session resume <id>\n"},
      {"setup", "tarv: tarv setup was removed; use tarv login quorvel --api-key\n"},

      // Mistakes.
      {"sesion", "tarv: unknown command sesion (did you mean session?)\n"},
      {"staus --json", "tarv: unknown command staus (did you mean status?)\n"},
      {"ak", "tarv: unknown command ak (did you mean ask?)\n"},
      {"hello", "tarv: unknown command hello (did you mean help?)\n"},
      {"version", "tarv: unknown command version (did you mean --version?)\n"},
      {"continue", "tarv: unknown command continue (did you mean --continue?)\n"},
      {"zzzz", "launch [zzzz]"},
      {"--verison", "tarv: unknown flag --verison (did you mean --version?)\n+usage"},
      {"--json ask", "tarv: unknown flag --json\n+usage"},
      {"-", "tarv: unknown flag -\n+usage"},
      {"--model", "tarv: --model needs a value\n+usage"},
      {"--fast=1 ask", "tarv: --fast doesn't take a value\n+usage"},
      {"refactor --bad", "tarv: unknown flag --bad\n+usage"},
      {"-p hi", "tarv: -p isn't an tarv flag; to run one request and exit, use tarv ask \"hi\"\n"},
      {"-p --fast", "tarv: -p isn't an tarv flag; to run one request and exit, use tarv ask \"<prompt>\"\n"},
      {"--print='a b'",
       "tarv: --print=a b isn't an tarv flag; to run one request and exit, use tarv ask \"a b\"\n"},
  };
  // EXPECT_EQ lets the loop go on after a failure, so one run reports every row that is off, and
  // the added text names its line.
  for (const auto& [line, expected] : cases) EXPECT_EQ(parse(line), expected) << "tarv " << line;
}

}  // namespace
}  // namespace tarv::cli
