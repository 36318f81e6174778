/*
 * Checks the way of a call's arguments from text to request. parseStrict() must take what has a
 * single meaning, and for what it turns down, retryAnswer() must name the problems and offer a
 * corrected call only where nothing had to be guessed. repairArguments() and inferAction() are
 * tried by themselves on parsed JSON. Nothing here starts a command; most tests are tables that
 * pair an input with its exact expected text.
 */
#include "engine/shell/shell_request.h"

#include <gtest/gtest.h>

#include "engine/shell/shell_repair.h"
#include "engine/shell/shell_retry.h"

namespace tarv::shell {
namespace {

TEST(ShellRequest, ReadsWhatModelsWrite) {
  // A cwd that spells null in words counts as left out, the blank chars and the false force don't
  // spoil the run, and the quoted 5e3 is read as 5000.
  auto request = parseStrict(
      R"({"action":"run","command":"ls","cwd":" NULL ","chars":"","force":false,"yield_time_ms":"5e3"})");
  ASSERT_TRUE(request);
  EXPECT_EQ(request->command, "ls");
  EXPECT_FALSE(request->cwd);
  EXPECT_EQ(request->yieldMs, 5000);
  EXPECT_EQ(parseStrict(R"({"action":"interact","session_id":"shell-1"})")->yieldMs, 5000);
  EXPECT_EQ(parseStrict(R"({"action":"interact","session_id":"shell-1","yield_time_ms":900000})")->yieldMs,
            300'000);
  // Every field filled in, as some models do.
  request = parseStrict(
      R"({"action":"run","command":"ls","cwd":"","profile":"","shell":"","timeout_ms":0,"yield_time_ms":0,)"
      R"("session_id":"","chars":"","tty":false,"force":false})");
  ASSERT_TRUE(request);
  // The yield of 0 was given, so it must replace the run default of 30000, while a time limit of 0
  // means that there is none.
  EXPECT_FALSE(request->cwd || request->profile || request->shell || request->timeoutMs || request->yieldMs);
  // stop takes no time limit, yet a blank one is dropped before refused fields are looked for.
  EXPECT_TRUE(parseStrict(R"({"action":"stop","session_id":"shell-1","timeout_ms":0})"));
  EXPECT_EQ(parseStrict(R"({"action":"interact","session_id":"shell-1","chars":"\n"})")->chars, "\n");
  auto shell = parseStrict(
      R"({"action":"run","command":"ls","tty":true,"shell":"{\"kind\":\"executable\",\"path\":\"/bin/zsh\"}"})");
  ASSERT_TRUE(shell);
  EXPECT_EQ(shell->shell->path, "/bin/zsh");
}

// Every call that can't run as it is, with the answer's problems and the corrected call, if one is offered.
TEST(ShellRequest, WrongCallsAreExplainedAndMendedWithoutGuessing) {
  struct Case {
    std::string call;
    std::string problems;
    std::string retry;
  };
  // An empty retry says that no corrected call may be offered. A second command beside the
  // wrapper, a cwd given to stop or a session_id beside a command each leave open what was meant;
  // the quoted 2_000 and a null extra don't.
  const Case cases[] = {
      {"ls", R"(["Shell arguments must be a JSON object."])", ""},
      {"[]", R"(["Shell arguments must be one bounded object."])", ""},
      {R"({"command":"ls"})", R"(["action is required."])", R"({"action":"run","command":"ls"})"},
      {R"({"command":"ls","session_id":"shell-1"})", R"(["action is required."])", ""},
      {R"({"action":"Run","command":"ls"})",
       R"(["action must be run, interact, or stop; put the shell command in command."])", ""},
      {R"({"request":{"action":"run","command":"ls"}})",
       R"(["Put the action fields at the top level; shell takes no request wrapper."])",
       R"({"action":"run","command":"ls"})"},
      {R"({"command":"ls","request":{"action":"run","command":"rm"}})",
       R"(["Put the action fields at the top level; shell takes no request wrapper."])", ""},
      {R"({"action":"run","command":"ls","yield_time_ms":"2_000","extra":null})",
       R"(["extra is not accepted for run.","yield_time_ms must be an integer."])",
       R"({"action":"run","command":"ls","yield_time_ms":2000})"},
      {R"({"action":"stop","session_id":"shell-1","cwd":"src"})", R"(["cwd is not accepted for stop."])", ""},
      {R"({"action":"interact"})", R"(["session_id is required for interact."])", ""},
      {R"({"action":"run"})", R"(["command is required for run."])", ""},
      {R"({"action":"run","command":"ls\u0000x"})", R"(["command must not contain NUL bytes."])", ""},
      {R"({"action":"run","command":""})", R"(["command must contain 1-65536 bytes."])", ""},
      {R"({"action":"run","command":"ls","timeout_ms":"-5"})", R"(["timeout_ms must be an integer."])", ""},
      {R"({"action":"run","command":7,"tty":"yes"})",
       R"(["command must be a string.","tty must be a boolean."])", ""},
  };
  for (const Case& test : cases) {
    EXPECT_FALSE(parseStrict(test.call)) << test.call;
    // The whole answer is compared, so the order of the problems and of the corrected call's
    // members counts too.
    std::string expected =
        R"({"error":{"code":"invalid_shell_request","executed":false,"problems":)" + test.problems;
    if (!test.retry.empty())
      expected += R"(,"instruction":"Call shell once using retry_with exactly.","retry_with":)" + test.retry;
    EXPECT_EQ(retryAnswer(test.call, true), expected + "}}");
  }
  // 20000 bytes are over the 16384 that are analysed; the command of 70000 bytes is also over its
  // own limit and gets the advice to use a file.
  EXPECT_NE(retryAnswer(std::string(20'000, ' '), true).find("too large"), std::string::npos);
  const json::Object tooLong{{"action", "run"}, {"command", std::string(70'000, 'x')}};
  EXPECT_TRUE(retryAnswer(json::toText(tooLong), true).contains("write_file"));
}

TEST(ShellRequest, AlmostRightCallsAreRepaired) {
  // An empty second text means no change, and then the input must come out as it went in. A
  // timeout of 30 turns into 30000 ms while 120000 stays, and a word with a space gets quotes
  // unless it is the only one in the list. Two real folders, or an action of rm -r x beside a
  // command, are left alone.
  const std::pair<std::string, std::string> cases[] = {
      {R"({"command":"ls","cwd":"none","workdir":"src","action":"run"})",
       R"({"command":"ls","action":"run","cwd":"src"})"},
      {R"({"action":"run","command":["BASH","-lc","ls -la | wc"]})",
       R"({"action":"run","command":"ls -la | wc"})"},
      {R"({"action":"run","command":["git","status","--short"]})",
       R"({"action":"run","command":"git status --short"})"},
      {R"({"action":"run","command":["grep","-rn","foo bar","src"]})",
       R"({"action":"run","command":"grep -rn 'foo bar' src"})"},
      {R"({"action":"run","command":["make && ls"]})", R"({"action":"run","command":"make && ls"})"},
      {R"({"command":"ls","timeout":120000,"workdir":"src"})",
       R"({"command":"ls","cwd":"src","timeout_ms":120000,"action":"run"})"},
      {R"({"action":"run","command":"ls","timeout":30})", R"({"action":"run","command":"ls","timeout_ms":30000})"},
      {R"({"action":"run","command":"ls","cwd":"a","workdir":"b"})", ""},
      {R"({"action":"rm -r x","command":"ls"})", ""},
      {R"({"action":"exec","command":"ls"})", R"({"action":"run","command":"ls"})"},
      {R"({"action":"git status"})", R"({"action":"run","command":"git status"})"},
      {R"({"action":"run","session_id":"shell-1"})", ""},
  };
  for (auto& [given, repaired] : cases) {
    json::Value arguments = json::parse(given).value();
    EXPECT_EQ(repairArguments(arguments).has_value(), !repaired.empty()) << given;
    EXPECT_EQ(json::toText(arguments), repaired.empty() ? given : repaired);
  }
}

TEST(ShellRequest, MissingActionIsInferredOnlyWhenOneFits) {
  // A session_id alone fits both interact and stop, so nothing is inferred, and nothing is either
  // when action is there but null.
  const std::pair<std::string, std::string> cases[] = {
      {R"({"command":"ls","runner":"local"})", "run"},
      {R"({"session_id":"shell-1","chars":"y\n"})", "interact"},
      {R"({"session_id":"shell-1","force":true})", "stop"},
      {R"({"session_id":"shell-1"})", ""},
      {R"({"command":"ls","chars":""})", "run"},
      {R"({"command":"ls","action":null})", ""},
  };
  for (auto& [given, action] : cases) EXPECT_EQ(inferAction(json::parse(given).value()), action) << given;
}

}  // namespace
}  // namespace tarv::shell
