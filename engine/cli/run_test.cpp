/*
 * Runs whole command lines through runCommandLine, runCaptured and reportError and compares the
 * exact texts and statuses. The outputs are strings in memory, so a case can tell what went to out
 * from what went to err. Most cases are mistakes that are caught before a command does its work.
 */
#include "engine/cli/run.h"

#include <gtest/gtest.h>

#include "engine/cli/help.h"
#include "engine/cli/report.h"

namespace tarv::cli {
namespace {

struct Ran {
  // Stays at -1 when runCommandLine gives an error, which no expected status equals.
  int status = -1;
  std::string out, err;
};

// Each call starts with fresh strings and sinks, so no output carries over from one case to the
// next. The name of an error is lost here; only the missing status shows it.
Ran run(std::vector<std::string_view> args) {
  Ran ran;
  output::TextSink out(ran.out), err(ran.err);
  const auto outcome = runCommandLine(args, out, err);
  if (outcome) ran.status = outcome->status;
  return ran;
}

// The cases with several wrong flags fix which one is named. With --auto --model m pr it is the
// permission mode, since that is checked before the list of names; with --profile p --model m
// status it is the profile.
TEST(Run, FlagsBeforeTheCommandMustGoWithIt) {
  const std::string suchAs = " apply to a session and to tarv ask, tarv pr, tarv issue, and tarv acp\n";
  const std::pair<std::vector<std::string_view>, std::string> cases[] = {
      {{"--model", "m", "status"}, "tarv: agent-run flags such as --model" + suchAs},
      {{"--model", "m", "--version"}, "tarv: agent-run flags such as --model" + suchAs},
      {{"--model", "m", "ask", "hello"},
       "tarv: put agent-run flags after the command, as in tarv ask --model <id>\n"},
      {{"--auto", "--model", "m", "pr"},
       "tarv: put agent-run flags after the command, as in tarv pr --permission-mode <mode>\n"},
      {{"--ultrafast", "--fast", "acp"},
       "tarv: put agent-run flags after the command, as in tarv acp --fast\n"},
      {{"--ultrafast", "--provider-strict", "acp"}, "tarv: agent-run flags such as --ultrafast" + suchAs},
      {{"--add-dir", "d", "status"},
       "tarv: --add-dir and --no-additional-dirs are only supported for interactive, resume, ask, ACP, PR, "
       "and issue launches\n"},
      {{"--profile", "p", "--model", "m", "status"}, "tarv: --profile applies to interactive sessions\n"},
      {{"--instances", "2", "status"}, "tarv: --instances applies to interactive sessions\n"},
      {{"--control-dir", "d", "--control-key-fd", "3", "status"},
       "tarv: --control-dir applies to interactive sessions\n"},
  };
  // A refusal goes to err alone and leaves out empty, so a script that reads the output never
  // takes it for a result.
  for (const auto& [args, message] : cases) {
    const Ran ran = run(args);
    EXPECT_EQ(ran.err, message);
    EXPECT_EQ(ran.status, 2);
    EXPECT_EQ(ran.out, "");
  }
  // These lines pass the flag check. What the status is afterwards depends on the command, so only
  // the usage status 2 is ruled out.
  for (const std::vector<std::string_view>& args : std::initializer_list<std::vector<std::string_view>>{
           {"--ultrafast", "acp"}, {"--no-ultrafast", "--no-fast", "acp"}, {"--add-dir", "d", "acp"}}) {
    EXPECT_NE(run(args).status, 2);
  }
}

TEST(Run, MistakesInArgumentsShowTheUsage) {
  const std::pair<std::vector<std::string_view>, std::string> cases[] = {
      {{"status", "--jsn"},
       "tarv status: unknown flag --jsn (did you mean --json?)\nusage: tarv status [--json]\n"},
      {{"credits", "--bad"}, "tarv credits: unknown flag --bad\nusage: tarv credits [--json]\n"},
      {{"-v", "x"}, "usage: tarv --version\n"},
      {{"completion"}, "usage: tarv completion bash|zsh|fish\n"},
      {{"completion", "Bash"},
       "tarv completion: unknown shell Bash; choose bash, zsh, or fish\nusage: tarv completion "
       "bash|zsh|fish\n"},
      {{"slack", "status", "refresh"}, "usage: tarv slack <install|status|refresh> [--json]\n"},
      {{"slack", "Status"}, "usage: tarv slack <install|status|refresh> [--json]\n"},
  };
  for (const auto& [args, message] : cases) {
    const Ran ran = run(args);
    EXPECT_EQ(ran.err, message);
    EXPECT_EQ(ran.status, 2);
  }
  // Only the start is compared, because the full usage text follows. The value 101 is the first
  // one above the range.
  EXPECT_TRUE(
      run({"sessions", "--limit", "101"})
          .err.starts_with("tarv sessions: --limit takes a whole number from 1 to 100, not 101\nusage: "));
  EXPECT_TRUE(run({"sessions", "--limit", "_5"}).err.find("not _5\n") != std::string::npos);
  // Underscores between digits are accepted, so this reads as 100, the upper end of the range,
  // while a leading underscore as in _5 is a mistake.
  EXPECT_NE(run({"sessions", "--limit", "1_0_0"}).status, 2);
  // A negative number in the place of a value must not be taken for an unknown flag.
  EXPECT_NE(run({"config", "set", "max_agent_steps", "-5"}).status, 2);
  EXPECT_TRUE(run({"pr", "--add-dir", "x"})
                  .err.starts_with("tarv pr: unknown flag --add-dir; it goes before the command: tarv "
                                   "--add-dir <path> pr\nusage: tarv pr "));
}

// With --json the mistake goes to out as one line and err stays empty. The flag counts on either
// side of the mistake: before the word now, and after the bad limit.
TEST(Run, MistakesAreJsonWhenAskedFor) {
  const Ran ran = run({"slack", "--json", "now"});
  EXPECT_EQ(ran.status, 2);
  EXPECT_EQ(ran.err, "");
  EXPECT_EQ(ran.out,
            "{\"kind\":\"slack\",\"error\":\"invalid arguments\",\"code\":\"InvalidSlackArguments\"}\n");
  EXPECT_EQ(run({"sessions", "--limit", "0", "--json"}).out,
            "{\"kind\":\"sessions\",\"error\":\"--limit takes a whole number from 1 to 100, not 0\",\"code\":"
            "\"InvalidLocalSurfaceArgs\"}\n");
}

TEST(Run, CapturesBothOutputs) {
  std::string text;
  EXPECT_EQ(runCaptured({}, text), 1);
  EXPECT_EQ(text, "This command opens an interactive session and cannot run here.\n");
  // What runCaptured writes is added to the text, so the launch message has to go before the next
  // comparison.
  text.clear();
  EXPECT_EQ(runCaptured(std::vector<std::string_view>{"help"}, text), 0);
  EXPECT_EQ(text, topUsage());
}

// Status 1 comes with a message. The statuses 129 and 141 come with none, as nobody is left to
// read it.
TEST(Run, ErrorsThatEndACommandAreReported) {
  const auto report = [](Error error) {
    std::string text;
    output::TextSink sink(text);
    const int status = reportError(error, sink);
    return std::pair(status, text);
  };
  EXPECT_EQ(report(Error::OutOfMemory), std::pair(1, std::string("tarv: out of memory\n")));
  EXPECT_EQ(report(Error::TerminalHungUp), std::pair(129, std::string()));
  EXPECT_EQ(report(Error::OutputReaderGone), std::pair(141, std::string()));
  EXPECT_TRUE(report(Error::ConfiguredModelNotSelected).second.find("in ~/.tarv/settings.json") !=
              std::string::npos);
}

}  // namespace
}  // namespace tarv::cli
