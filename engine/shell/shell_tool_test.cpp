/*
 * Runs real commands through the shell tool and checks the answers, the records and what is left
 * running. The fixture gives each test a folder, a session registry and a context of its own; its
 * helpers build the JSON of a call and take it through parse, check and run in one step. Many
 * tests lean on time: a short yield_time_ms hands back a running session, which later calls follow
 * or stop. Processes are counted by the folder they work in, so the tests need a Linux /proc.
 */
#include "engine/shell/shell_tool.h"

#include <gtest/gtest.h>

#include "engine/base/files/test_folder.h"
#include "engine/base/system/clock.h"
#include "engine/conversation/tool_context.h"
#include "engine/shell/launch.h"
#include "engine/shell/replay.h"
#include "engine/shell/rows.h"
#include "engine/shell/session.h"

namespace tarv::shell {
namespace {

// How many processes work in this folder.
std::size_t processesOf(const TestFolder& folder) {
  // The links in /proc show the folder that each process works in. The path comes in as $0, which
  // spares quoting it in the script, and grep -c prints 0 when nothing matches, so stoul() still
  // has a number to read. Processes in subfolders count too.
  process::RunOptions options;
  options.arguments = {"/bin/sh", "-c", "ls -l /proc/[0-9]*/cwd 2>/dev/null | grep -c -- \"-> $0\"",
                       folder.path()};
  return std::stoul(process::run(options)->output);
}

// Sets variables of this process for one test.
class Variables {
 public:
  Variables(std::initializer_list<std::pair<const char*, std::string>> values) {
    for (const auto& [name, value] : values) {
      const char* old = getenv(name);
      before_[name] = old ? std::optional<std::string>(old) : std::nullopt;
      setenv(name, value.c_str(), 1);
    }
  }
  ~Variables() {
    for (const auto& [name, value] : before_)
      value ? setenv(name.c_str(), value->c_str(), 1) : unsetenv(name.c_str());
  }

 private:
  std::map<std::string, std::optional<std::string>> before_;
};

// Members are destroyed from last to first, so the registry ends its commands while the folder
// they work in still exists.
class ShellTool : public testing::Test {
 protected:
  ShellTool() {
    setenv("TARV_TEST_SHELL_GRACE_MS", "800", 1);
    context.workspaceRoot = folder.path();
    context.shellSessions = &sessions;
  }

  // A failure at any stage comes back as a ToolOutput: arguments that don't parse, a refusal by
  // check(), or an error from run(), of which only the name is left as text.
  ToolOutput call(json::Value arguments) {
    auto parsed = shell::toolRow().parse(context, json::toText(arguments));
    if (!parsed) return std::move(parsed.error());
    if (auto refused = (*parsed)->check(context)) return ToolOutput::failure(*refused);
    auto output = (*parsed)->run(context);
    return output ? std::move(*output) : ToolOutput::failure(std::string(errorName(output.error())));
  }

  ToolOutput run(std::string_view command, json::Object more = {}) {
    // Members in more replace these, so a test can ask for the user profile instead of the clean
    // one.
    json::Value arguments(json::Object{{"action", "run"}, {"profile", "clean"}, {"command", command}});
    for (json::Member& member : more) arguments.set(member.key, std::move(member.value));
    return call(std::move(arguments));
  }

  ToolOutput interact(std::string_view id, std::string_view chars = {}) {
    return call(json::Object{{"action", "interact"}, {"session_id", id}, {"chars", chars}});
  }
  // Of a refused call.
  static std::string code(const ToolOutput& output) {
    json::Value answer = parsed(output);
    const json::Value* error = answer.find("error");
    const std::string* found = error ? json::stringMember(*error, "code") : nullptr;
    return found ? *found : output.text;
  }

  bool exists(std::string_view name) const { return fs::exists(folder.folder(), name); }

  static json::Value parsed(const ToolOutput& output) {
    auto value = json::parse(output.text);
    EXPECT_TRUE(value) << output.text;
    return value ? std::move(*value) : json::Value();
  }
  static std::string text(const ToolOutput& output, std::string_view member) {
    json::Value answer = parsed(output);
    const std::string* found = json::stringMember(answer, member);
    return found ? *found : "(none)";
  }

  TestFolder folder;
  ShellSessionRegistry sessions;
  ToolContext context;
};

TEST_F(ShellTool, AnswersOutputAndExitStatus) {
  ToolOutput output = run("echo out; echo err >&2; exit 3");
  EXPECT_TRUE(output.failed);
  EXPECT_EQ(text(output, "state"), "completed");
  EXPECT_EQ(text(output, "output_delta"), "out\nerr\n");
  EXPECT_EQ(parsed(output).find("exit_code")->integer(), 3);
  EXPECT_EQ(output.process, (ProcessOutcome{ProcessOutcome::Kind::exitCode, 3}));
}

TEST_F(ShellTool, RecordTellsTheCommandWithoutItsSecrets) {
  ToolOutput output = run("false --password hunter2-is-long && ls; exit 2");
  json::Value record = json::parse(output.commandRecord).value();
  EXPECT_EQ(*record.find("command")->string(), "false --password [redacted] && ls; exit 2");
  EXPECT_TRUE(record.find("duration_ms")->integer());
  record.remove("duration_ms");
  record.remove("command");
  EXPECT_EQ(json::toText(record),
            R"({"kind":"command","cwd":")" + folder.path() +
                R"(","exit_code":2,"signal":null,"timed_out":false,"stdout_bytes":0,"stderr_bytes":0,)"
                R"("truncated":false,"output_file":null,"stdout_file":null,"stderr_file":null})");
}

TEST_F(ShellTool, LongCommandIsFollowedAndStopped) {
  // Returns after 0.3 s, while the command sleeps. read finds its input at the end and doesn't
  // block, so the text more follows at about 0.6 s, when the main thread is already waiting in
  // interact().
  ToolOutput first = run("echo begun; read x; sleep 0.6; echo more; sleep 600", {{"yield_time_ms", 300}});
  EXPECT_EQ(text(first, "state"), "running");
  EXPECT_EQ(text(first, "output_delta"), "begun\n");
  EXPECT_FALSE(first.failed);
  std::string id = text(first, "session_id");

  std::jthread stopper([&] {
    clock::sleepMs(1000);
    ToolOutput last = call(json::Object{{"action", "stop"}, {"session_id", id}});
    EXPECT_EQ(text(last, "state"), "stopped");
    EXPECT_EQ(text(last, "output_delta"), "more\n");
    EXPECT_EQ(parsed(last).find("signal")->integer(), 15);
    EXPECT_FALSE(last.failed);
  });
  std::jthread second([&] {
    clock::sleepMs(500);
    EXPECT_EQ(code(interact(id)), "ExecutionBusy");
  });
  // The stop takes the session over from this wait at about one second, and the text more goes
  // into the stop's answer, not this one. The second thread's call at half a second finds the
  // session busy with this same wait.
  EXPECT_EQ(code(interact(id)), "WaitPreempted");
  stopper.join();

  EXPECT_EQ(text(interact(id), "state"), "stopped");  // as often as the model asks
  EXPECT_EQ(code(interact(id, "y\n")), "ExecutionTerminal");
  EXPECT_EQ(code(interact("shell-99")), "ExecutionNotFound");
}

TEST_F(ShellTool, NothingACommandStartedOutlivesItsStop) {
  // In the background, in a process group of its own, without a parent, and deaf to polite signals.
  const std::string family =
      "sleep 600 & echo $!; set -m; sleep 600 & echo $!; set +m; sh -c 'sleep 600 & echo $!';"
      "trap '' TERM; sh -c 'sleep 600 & echo $!; wait' & echo $!; wait";
  CancelSource turn;
  context.control.cancel = turn.token();
  auto begin = [&] {
    std::string id = text(run(family, {{"yield_time_ms", 500}}), "session_id");
    // The shell itself, three sleeps on their own, and the inner sh with its sleep make six.
    EXPECT_GE(processesOf(folder), 6);
    return id;
  };
  auto stop = [&](const std::string& id, bool force) {
    return call(json::Object{{"action", "stop"}, {"session_id", id}, {"force", force}});
  };
  const std::pair<std::string, std::function<ToolOutput()>> ends[] = {
      {"stop", [&] { return stop(begin(), false); }},
      {"force", [&] { return stop(begin(), true); }},
      {"deaf and silent",
       [&] {
         // Ignores the polite signal and holds none of the command's pipes, so waiting for the
         // output to close would miss it.
         return stop(
             text(run("(trap '' TERM; exec sleep 600) >/dev/null 2>&1 & wait", {{"yield_time_ms", 300}}),
                  "session_id"),
             false);
       }},
      {"time-out",
       [&] {
         return run(family, {{"timeout_ms", 500}});
       }},
      {"cancel",
       [&] {
         // Stands last because nothing resets turn: a command started afterwards would find its
         // token cancelled already.
         std::jthread user([&] { clock::sleepMs(500), turn.cancel(); });
         return run(family);
       }},
  };
  for (auto& [name, end] : ends) {
    std::int64_t started = clock::monotonicMs();
    ToolOutput output = end();
    EXPECT_EQ(text(output, "state"), "stopped") << name << output.text;
    EXPECT_LT(clock::monotonicMs() - started, 5000) << name;
    EXPECT_EQ(processesOf(folder), 0) << name;
  }
}

// A program in the background holds the pipes of a command that has ended.
TEST_F(ShellTool, WhatStaysBehindHoldsNobodyUp) {
  const std::int64_t started = clock::monotonicMs();
  // yes can keep the output pipe open for 8 s, so an answer within 5 s shows that the tool doesn't
  // wait for the pipe to close.
  EXPECT_EQ(text(run("timeout 8 yes & exit 0"), "state"), "completed");
  EXPECT_LT(clock::monotonicMs() - started, 5000);

  // Another folder, since yes from the first command may still be at work in the fixture's own.
  const TestFolder other;
  CancelSource turn;
  context.control.cancel = turn.token();
  std::jthread user([&] { clock::sleepMs(300), turn.cancel(); });
  run("sleep 600 & exit 0", {{"cwd", other.path()}});
  EXPECT_EQ(processesOf(other), 0);
}

TEST_F(ShellTool, TimeOutIsTold) {
  EXPECT_LE(run("yes; sleep 600", {{"timeout_ms", 300}}).text.size(), 16384u);
  ToolOutput output = run("echo partial; sleep 600", {{"timeout_ms", 300}});
  EXPECT_TRUE(output.failed);
  EXPECT_EQ(text(output, "error"), "TimeoutExpired");
  EXPECT_EQ(text(output, "notice"), "tarv: timed out after 300 ms");
  EXPECT_EQ(text(output, "output_delta"), "partial\n");
  EXPECT_EQ(output.process, ProcessOutcome{ProcessOutcome::Kind::timedOut});
}

TEST_F(ShellTool, TheShorterOfTwoTimeLimitsCounts) {
  for (auto [ofTheRun, ofTheCall] : {std::pair{200, 60'000}, {60'000, 200}}) {
    context.limits.commandMs = ofTheRun;
    EXPECT_EQ(text(run("sleep 600", {{"timeout_ms", ofTheCall}}), "notice"), "tarv: timed out after 200 ms");
  }
  context.limits.commandMs = 200;
  EXPECT_EQ(text(run("sleep 600"), "notice"), "tarv: timed out after 200 ms");
  // Only the wait is set now, so the yield of 60 s shrinks to 200 ms and the command goes on.
  context.limits = {.commandWaitMs = 200};
  EXPECT_EQ(text(run("sleep 600", {{"yield_time_ms", 60'000}}), "state"), "running");
}

TEST_F(ShellTool, SoManyCommandsRunAndSoManyAreRemembered) {
  std::vector<std::string> ids;
  const auto begin = [&] { return run("exec sleep 600", {{"yield_time_ms", 0}}); };
  const auto stop = [&](const std::string& id) {
    return text(call(json::Object{{"action", "stop"}, {"session_id", id}, {"force", true}}), "state");
  };
  while (ids.size() < 64) ids.push_back(text(begin(), "session_id"));
  EXPECT_EQ(code(begin()), "ExecutionCapacityExceeded");
  // 31 stops leave 33 commands running. The first id is still known after the three quick
  // commands; after a 32nd stop and one more start it is forgotten, while the second one stays.
  for (std::size_t i = 0; i < 31; ++i) EXPECT_EQ(stop(ids[i]), "stopped");
  for (int i = 0; i < 3; ++i) run("true");  // takes no place from those that the model knows
  EXPECT_EQ(text(interact(ids[0]), "state"), "stopped");
  EXPECT_EQ(stop(ids[31]), "stopped");
  begin();
  EXPECT_EQ(code(interact(ids[0])), "ExecutionNotFound");
  EXPECT_EQ(text(interact(ids[1]), "state"), "stopped");
}

// What commands do that makes careless callers hang or stumble.
TEST_F(ShellTool, OddCommandsEndWithAPlainAnswer) {
  struct Case {
    std::string command;
    std::string output;
    bool escaped = false;
  };
  // Input is at its end and there is no terminal. A background sleep of 4 s must not hold up the
  // answer, and closed output doesn't mean that the command has ended. The bytes 342 202 254 make
  // up one euro sign: the first two are held back until the third arrives, even when the other
  // stream writes a line break in between. A lone 377 is no valid UTF-8 and comes out escaped.
  const Case cases[] = {
      {"cat; read x || echo end of input", "end of input\n"},
      {"{ echo secret? >/dev/tty; } 2>/dev/null || echo no terminal", "no terminal\n"},
      {"sleep 4 & echo done", "done\n"},
      {"exec >&- 2>&-; sleep 0.2", ""},
      {"printf '\\033[31mred\\033[0m\\n'", "\033[31mred\033[0m\n"},
      {"printf 'a\\377\\n'", "a\\xff\n", true},
      {"printf '\\342\\202'; sleep 0.2; echo >&2; sleep 0.2; printf '\\254'", "\n€"},
      {"printf 'a\\0b'", std::string("a\0b", 3)},
      {"yes '' | head -c 3", "\n\n\n"},
      {"printf '\\342\\202'; sleep 0.2; printf '\\254'", "€"},
  };
  for (const Case& test : cases) {
    std::int64_t started = clock::monotonicMs();
    ToolOutput output = run(test.command);
    EXPECT_LT(clock::monotonicMs() - started, 4000) << test.command;
    EXPECT_EQ(text(output, "state"), "completed") << test.command;
    EXPECT_EQ(text(output, "output_delta"), test.output) << test.command;
    EXPECT_EQ(parsed(output).find("output_terminal_safe") != nullptr, test.escaped) << test.command;
  }
}

TEST_F(ShellTool, LongOutputKeepsItsEndsAndCanBeReadWhole) {
  context.sessionFolder = folder.path("session");
  // About 2 MB, of which the answer holds at most 16384 bytes, so the middle is left out there and
  // the replay has to keep the whole.
  ToolOutput output = run("seq 1 300000; echo last >&2");
  EXPECT_FALSE(output.failed);
  EXPECT_LE(output.text.size(), 16384);
  std::string shown = text(output, "output_delta");
  EXPECT_TRUE(shown.starts_with("1\n2\n3\n")) << shown.substr(0, 100);
  EXPECT_TRUE(shown.ends_with("\n300000\nlast\n"));
  ASSERT_TRUE(output.replay);
  EXPECT_EQ(text(output, "full_output_handle"), output.replay->handle);

  auto tape = ReplayReader::open(context.sessionFolder, output.replay->handle);
  ASSERT_TRUE(tape);
  std::string whole;
  for (auto piece = tape->next().value(); piece; piece = tape->next().value()) whole += piece->bytes;
  std::string expected;
  for (int i = 1; i <= 300'000; ++i) expected += std::to_string(i) + "\n";
  // Compared inside EXPECT_TRUE, as EXPECT_EQ would print both long texts on a mismatch.
  EXPECT_TRUE(whole == expected + "last\n");

  EXPECT_FALSE(run("echo short").replay);  // the model has seen all of it
}

TEST_F(ShellTool, AnswersTellWhatTheyThemselvesLeaveOut) {
  // Nearly 170000 bytes, too many for this answer. What follows is short, yet the last answer must
  // still say that output was cut.
  ToolOutput cut = run("seq 1 30000; sleep 0.5; echo end; sleep 0.6", {{"yield_time_ms", 300}});
  EXPECT_TRUE(parsed(cut).find("output_truncated"));
  const std::string id = text(cut, "session_id");
  StartRequest request{.folder = folder.path(), .arguments = {"/bin/sh", "-c", "echo a; sleep 600"}};
  request.answerBytes = 1000;
  // Made by hand, so that result(true) can tell of a stop that didn't settle without a process
  // that really resists one. Asked plainly afterwards, the session still runs.
  Session deaf("shell-9", request, {});
  clock::sleepMs(300);
  SessionResult lost = deaf.result(true);
  EXPECT_TRUE(lost.text.contains(R"("state":"lost")")) << lost.text;
  EXPECT_TRUE(lost.text.contains(R"("error":"StopSettlementTimedOut")")) << lost.text;
  EXPECT_TRUE(deaf.result().running());
  EXPECT_TRUE(parsed(interact(id)).find("output_truncated"));  // of all of it, at its end

  const Variables hook{{"TARV_TEST_COMMAND_OUTPUT_INCOMPLETE_AFTER_EXIT", "1"}};
  const ToolOutput incomplete = run("echo a");
  EXPECT_TRUE(incomplete.failed && parsed(incomplete).find("output_incomplete")) << incomplete.text;
}

TEST(Launch, ShellThatIsNotInstalledMakesRoomForBash) {
  for (std::string_view shell : {"/nowhere/zsh", "/bin/sh", "zsh", ""}) {
    auto choice = defaultChoice(shell, {});
    ASSERT_TRUE(choice) << shell;
    EXPECT_EQ(choice->path, "/bin/bash") << shell;
  }
  EXPECT_EQ(defaultChoice("/usr/bin/bash", {})->path, "/usr/bin/bash");
  EXPECT_EQ(defaultChoice("/usr/bin/pwsh", {})->path, "/bin/bash");
}

TEST_F(ShellTool, FolderAndSurroundingsAreChecked) {
  (void)fs::makeDir(folder.folder(), "sub");
  folder.write("file", "");
  const std::pair<std::string, std::string> cases[] = {
      {"sub", folder.path("sub")},
      {"missing", "shell: the folder in cwd does not exist: missing. Leave cwd out to run in the workspace."},
      {"file", "shell: cwd is not a folder: file"},
  };
  for (auto& [cwd, answer] : cases) {
    ToolOutput output = run("pwd", {{"cwd", cwd}});
    EXPECT_EQ(output.failed ? output.text : text(output, "output_delta"),
              output.failed ? answer : answer + "\n");
  }
  context.sessionId = "s1";
  // TARV_AGENT must have no value: unquoted, it then leaves no word behind, and anything in it
  // would follow s1.
  EXPECT_EQ(text(run("echo $AI_AGENT $TARV_SESSION_ID $TARV_AGENT"), "output_delta"), "tarv s1\n");
}

TEST_F(ShellTool, ACommandReachesItsSessionWhileItRuns) {
  auto access = std::make_shared<const env::Map>(env::Map{{"TARV_MCP_CALL_TOKEN", "pass"}});
  const std::weak_ptr<const env::Map> held = access;
  // exchange() hands over the only strong pointer, so held expires only if the tool has let go of
  // it by the time the call returns.
  context.commandAccess = [&] { return std::exchange(access, nullptr); };
  const ToolOutput first = run("echo $TARV_MCP_CALL_TOKEN");
  EXPECT_EQ(text(first, "output_delta"), "pass\n");
  EXPECT_TRUE(held.expired());
}

TEST_F(ShellTool, ACommandThatNobodyAgreedToStartsNothingOfTheUsers) {
  folder.write(".bash_profile", "echo started; cd /");
  // HOME leads a login shell to the file just written; its echo and its cd must show in neither
  // answer.
  const Variables variables{{"HOME", folder.path()}};
  const std::string here = folder.path() + "\n";
  EXPECT_EQ(text(run("pwd", {{"profile", "user"}}), "output_delta"), here);
  // The text in unasked runs in place of the command that the call gave.
  context.unasked = {.text = "pwd; echo as judged", .cleanShell = true};
  EXPECT_EQ(text(run("pwd", {{"profile", "user"}}), "output_delta"), here + "as judged\n");
}

// What people keep in their startup files, and what a command must do all the same.
TEST_F(ShellTool, StartupFilesDontChangeWhatCommandsDo) {
  struct Case {
    std::string startup;
    std::string command;
    std::string output;
    bool tellsTheModel = false;
  };
  folder.write("mytool", "#!/bin/sh\necho mine", 0700);
  // The first row takes the folder out of PATH, yet mytool must be found. If the rm alias applied,
  // x would survive and ls would print it, while the alias ll has to work. exec cat and exit 7
  // never return from the startup file; the command must run all the same, and the model is told.
  const Case cases[] = {
      {"PATH=/usr/local/bin:/usr/bin:/bin", "mytool", "mine\n"},
      {"echo welcome; echo warning >&2; printf no-end", "echo a; echo b >&2", "a\nb\n"},
      {"alias rm='echo kept' ll='echo list'", "touch x && rm x && ls x 2>/dev/null; ll", "list\n"},
      {"exec cat", "echo \"it's\" $#", "it's 0\n", true},
      {"exit 7", "echo runs", "runs\n", true},
  };
  const std::string path = folder.path() + ":" + getenv("PATH");
  const Variables variables{{"HOME", folder.path()}, {"PATH", path}};
  for (const Case& test : cases) {
    for (const char* name : {".bash_profile", ".zshrc"}) folder.write(name, test.startup);
    // The notice about startup files comes once per registry, so each row needs a new one; the
    // second run below must have none.
    ShellSessionRegistry registry;
    context.shellSessions = &registry;
    const ToolOutput output = run(test.command, {{"profile", "user"}});
    EXPECT_EQ(text(output, "output_delta"), test.output) << test.startup;
    EXPECT_EQ(text(output, "notice").contains("start-up files ended"), test.tellsTheModel) << output.text;
    EXPECT_EQ(text(run("pwd", {{"profile", "user"}}), "notice"), "(none)") << test.startup;
  }
}

// A server that the model starts with "&" must be able to write its log.
TEST_F(ShellTool, WhatGoesOnInTheBackgroundCanStillWrite) {
  // Writes only after 1.5 s, when the command itself has ended. A failed write leaves the
  // background shell before touch, so served appears only if the output can still be written to.
  run("(sleep 1.5; for i in 1 2 3; do echo log || exit; sleep 0.1; done; touch served) & echo started");
  for (int tries = 0; tries < 100 && !exists("served"); ++tries) clock::sleepMs(100);
  EXPECT_TRUE(exists("served"));
}

TEST_F(ShellTool, CommandsMayCleanUpWhenTheirTimeIsUp) {
  // The shell runs a trap only once the command in the foreground has ended, hence the short
  // sleeps: a long one could hold the clean-up back.
  const std::string command = "trap 'rm lock; exit' TERM; touch lock; while :; do sleep 0.05; done";
  run(command, {{"timeout_ms", 500}});
  EXPECT_FALSE(exists("lock"));
  {
    // Its end at the closing brace must give the command the same chance to clean up as a time-out
    // does. The context points to it, so no call may follow the block.
    ShellSessionRegistry ends;
    context.shellSessions = &ends;
    run(command, {{"yield_time_ms", 500}});
    EXPECT_TRUE(exists("lock"));
    EXPECT_EQ(ends.running(), std::vector{command});
  }
  EXPECT_FALSE(exists("lock"));
}

TEST_F(ShellTool, IdsOfAResumedConversationStayItsOwn) {
  // Numbers go on from the highest one, 11, although shell-2 sorts after shell-11 as text;
  // shell-ab_1 has no plain number and doesn't count.
  sessions.numberAfter({"shell-2", "shell-ab_1", "shell-11"});
  EXPECT_EQ(text(run("sleep 600", {{"yield_time_ms", 0}}), "session_id"), "shell-12");
}

TEST_F(ShellTool, CommandsKnowTheirSessionButNotItsSecrets) {
  // The session id already in the environment becomes the parent's, and the call token there
  // doesn't reach the command.
  const Variables variables{{"TARV_SESSION_ID", "outer"}, {"TARV_MCP_CALL_TOKEN", "secret"}};
  context.sessionId = "inner";
  EXPECT_EQ(text(run("echo $TARV_SESSION_ID $TARV_PARENT_SESSION_ID $TARV_MCP_CALL_TOKEN"), "output_delta"),
            "inner outer\n");
}

TEST_F(ShellTool, OutputIsShownWhileACallWaits) {
  std::string seen;
  // Notes the stream before each piece; b arrives under 1 although the command sent it to standard
  // error.
  context.output = [&](OutputStream stream, std::string_view bytes) {
    (seen += stream == OutputStream::standardOutput ? "1:" : "2:") += bytes;
  };
  ToolOutput first =
      run("echo a; sleep 0.5; echo b >&2; sleep 600", {{"yield_time_ms", 200}, {"timeout_ms", 1000}});
  EXPECT_EQ(seen, "1:a\n");
  // b is written at about 0.5 s with no call waiting, so the next interact() has to hand it on.
  // The limit then ends the command at 1 s, and its notice is given once.
  clock::sleepMs(500);
  ToolOutput last = interact(text(first, "session_id"));
  EXPECT_EQ(seen, "1:a\n1:b\n");  // said in between
  EXPECT_EQ(text(last, "notice"), "tarv: timed out after 1000 ms");
  EXPECT_EQ(text(interact(text(first, "session_id")), "notice"), "(none)");
}

TEST_F(ShellTool, NewWordsOfTheUserEndAWait) {
  CancelSource steering;
  context.steering = steering.token();
  // Cuts the wait short after 0.2 s of the default 30 s; the command itself goes on, and the
  // fixture's registry ends it.
  std::jthread user([&] { clock::sleepMs(200), steering.cancel(); });
  ToolOutput output = run("sleep 600");
  EXPECT_EQ(text(output, "state"), "running");
  EXPECT_TRUE(text(output, "steering_notice").starts_with("New steering arrived"));
}

}  // namespace
}  // namespace tarv::shell
