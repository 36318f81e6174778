// Tool calls of one reply, with a host that only notes what happens.
#include "engine/agent/calls/tool_round.h"

#include <fmt/format.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include "engine/agent/calls/call_targets.h"
#include "engine/agent/turn/test_host.h"
#include "engine/agent/turn/turn.h"
#include "engine/base/files/test_folder.h"
#include "engine/permissions/decision.h"
#include "engine/shell/rows.h"
#include "engine/tools/rows.h"

namespace tarv {
namespace {

// At namespace scope, so that it outlives every Round whose host is given it.
const std::array tools{toolRows::readFile, toolRows::editFile, toolRows::writeFile, shell::toolRow()};

// Without arguments a call carries an empty JSON object, which can be read. A text such as "{"
// would count as malformed and the call would never reach the host.
ToolCall call(std::string id, std::string name, std::string arguments = "{}") {
  return {.id = std::move(id), .name = std::move(name), .arguments = std::move(arguments)};
}

// A runner with its host, which admits calls in automatic mode and stands in for the tools. A test
// sets execute to choose what a call answers and replaces the hooks in host.on that it cares
// about; ran, ends and mostAtOnce then tell what happened. One Round is one turn: its runner stays
// the same over several runs, so counts of repeated calls carry over from one run to the next.
struct Round {
  Round() {
    host.on.tools = tools;
    host.on.workspace = folder.path();
    host.on.permissionMode = [] { return PermissionMode::automatic; };
    host.on.execute = [this](const ToolCall& call, const ToolPermit&) -> Result<ToolRunResult> {
      {
        // Held for the notes alone and released before execute is called. Were it held longer,
        // calls could not overlap, mostAtOnce would stay at 1 and the tests whose calls wait for
        // each other would hang.
        std::lock_guard lock(mutex);
        ran.push_back(call.id);
        mostAtOnce = std::max(mostAtOnce, ++running);
      }
      // With no execute set, call "1" succeeds with "did 1".
      Result<ToolRunResult> result = execute ? execute(call) : answer("did " + call.id);
      std::lock_guard lock(mutex);
      --running;
      return result;
    };
    host.on.toolEvent = [this](const ToolEvent& event) {
      // Keyed by call id, so a later run that uses an id again overwrites its outcome. A test that
      // replaces this hook gets no ends unless it calls the old one too.
      if (event.kind == ToolEvent::Kind::ended) ends[event.callId] = event.outcome;
    };
  }

  static ToolRunResult answer(std::string text) { return {.output = ToolOutput::success(std::move(text))}; }

  // Prepares and runs under the same token. Once a test has cancelled it, later runs of the same
  // Round start with a cancelled token.
  ToolRound run(std::vector<ToolCall> calls) {
    runner.prepare(std::move(calls), cancel.token());
    return runner.run(cancel.token());
  }

  TestFolder folder;
  turn::TestHost host;
  TurnOptions options;
  CancelSource cancel;
  std::function<Result<ToolRunResult>(const ToolCall&)> execute;
  std::map<std::string, ToolOutcome> ends;
  std::vector<std::string> ran;
  // Both change under the mutex, since execute may be entered from several threads.
  int running = 0, mostAtOnce = 0;
  std::mutex mutex;
  // Comes last because its initializer uses host and options, and members are built in the order
  // in which they are declared.
  ToolRunner runner{{.host = host, .options = options, .turnId = 1}};
};

// In the order of the results, so that a comparison also checks that results follow the order of
// the calls and not the order in which they ended.
std::vector<std::string> outputs(const ToolRound& round) {
  std::vector<std::string> all;
  for (const ToolResult& result : round.results) all.push_back(result.output);
  return all;
}

// The calls are r00 to r09, s10 to s12 and r13 to r19: reads on both sides of three shell calls.
// Reads may overlap, up to 8 at once, while a shell call has to be alone.
TEST(ToolRound, ReadsTogetherAndChangesOneByOne) {
  Round round;
  std::atomic<int> reading = 0;
  round.execute = [&](const ToolCall& call) -> Result<ToolRunResult> {
    if (call.name != "read_file") {
      // The call counts itself, so 1 means that no read before or after it is still running.
      EXPECT_EQ(round.running, 1) << call.id;
    } else if (call.id < "r04") {  // the first ones wait for each other
      // r00 to r03 spin until all four have arrived, so the test hangs if fewer than four reads
      // run together. The count is never reset: in the second run it is past 4 already and nobody
      // waits, which matters because calls then come singly.
      ++reading;
      while (reading < 4) std::this_thread::yield();
    }
    return Round::answer(call.id);
  };
  std::vector<ToolCall> calls;
  std::vector<std::string> ids;
  for (int i = 0; i < 20; ++i) {
    const bool change = i >= 10 && i < 13;
    ids.push_back(fmt::format("{}{:02}", change ? "s" : "r", i));
    calls.push_back(call(ids.back(), change ? "shell" : "read_file"));
  }
  EXPECT_EQ(outputs(round.run(calls)), ids);
  // Four is certain because of the wait above; eight is the most that the runner may have going at
  // once.
  EXPECT_GE(round.mostAtOnce, 4);
  EXPECT_LE(round.mostAtOnce, 8);

  // Where the user may be asked about each, one after the other.
  round.host.on.permissionMode = [] { return PermissionMode::ask; };
  // Only the high mark needs a reset. The same calls in ask mode must bring it no higher than 1,
  // reads included, and still give the same outputs.
  round.mostAtOnce = 0;
  EXPECT_EQ(outputs(round.run(calls)), ids);
  EXPECT_EQ(round.mostAtOnce, 1);
}

// For tools of the host, declaredReadOnly decides. "look" has it and may overlap with its like;
// "change" lacks it and runs alone, even beside another "change".
TEST(ToolRound, OnlyHostToolsThatReadRunTogether) {
  // Static, because the tool definitions below hold the addresses of these texts.
  static constexpr ToolText look{.name = "look"}, change{.name = "change"};
  const std::array hostTools{
      ToolDef{.text = &look, .kind = ToolKind::hostTool, .builtIn = false, .declaredReadOnly = true},
      ToolDef{.text = &change, .kind = ToolKind::hostTool, .builtIn = false}};
  Round round;
  round.host.on.tools = hostTools;
  std::atomic<int> looking = 0;
  round.execute = [&](const ToolCall& call) -> Result<ToolRunResult> {
    if (call.name == "look") {
      // Calls 1 and 2 can only finish together. Call 5 comes when the count is already 2 and
      // passes straight through.
      ++looking;
      while (looking < 2) std::this_thread::yield();
    } else {
      // Leaves a neighbour that was wrongly started alongside enough time to show up in running.
      std::this_thread::sleep_for(std::chrono::milliseconds(20));
      EXPECT_EQ(round.running, 1) << call.id;
    }
    return Round::answer(call.id);
  };
  EXPECT_EQ(outputs(round.run({call("1", "look"), call("2", "look"), call("3", "change"), call("4", "change"),
                               call("5", "look")})),
            (std::vector<std::string>{"1", "2", "3", "4", "5"}));
}

// The slow call ends only after the end of the quick one has been told. If events were held back
// until both calls were done, or told in the order of the calls, this would hang.
TEST(ToolRound, TellsAnEndWhileOtherCallsRun) {
  Round round;
  std::atomic<bool> told = false;
  // A copy of the fixture's own handler, called first below, so that ends is still filled.
  const auto note = round.host.on.toolEvent;
  round.host.on.toolEvent = [&](const ToolEvent& event) {
    note(event);
    if (event.kind == ToolEvent::Kind::ended && event.callId == "quick") told = true;
  };
  round.execute = [&](const ToolCall& call) -> Result<ToolRunResult> {
    while (call.id == "slow" && !told) std::this_thread::yield();
    return Round::answer(call.id);
  };
  EXPECT_EQ(outputs(round.run({call("slow", "read_file"), call("quick", "read_file")})),
            (std::vector<std::string>{"slow", "quick"}));
}

// Calls that the provider has already executed bring their result along. They go through the round
// for their events and results, but the host is not asked to execute them.
TEST(ToolRound, KeepsWhatAProviderHasFound) {
  Round round;
  round.host.on.describeCall = [](const ToolCall&) { return "Searching cats"; };
  std::vector<std::string> titles;
  round.host.on.toolEvent = [&](const ToolEvent& event) { titles.push_back(event.title); };
  // Copied before either result is set, so the two share name and arguments and differ in id and
  // result.
  ToolCall found = call("1", "exa_search", R"({"query":"cats"})"), failed = found;
  failed.id = "2";
  found.providerExecuted = failed.providerExecuted = true;
  found.providerResult = "[]";
  // An object with an error makes the call count as failed, and its message ends up in the title.
  // The empty list of the other one is a success.
  failed.providerResult = R"({"error":{"type":"tool_execution_failed","message":"No answer"}})";
  const ToolRound done = round.run({found, failed});
  ASSERT_EQ(done.results.size(), 2u);
  EXPECT_FALSE(done.results[0].failed);
  EXPECT_TRUE(done.results[1].failed);
  EXPECT_TRUE(round.ran.empty());
  // Two calls give four events. Only the title of the failed end differs: it gains "Failed:" in
  // front and the provider's message behind.
  EXPECT_EQ(titles, (std::vector<std::string>{"Searching cats", "Searching cats", "Searching cats",
                                              "Failed: Searching cats: No answer"}));

  // Nor is it lost to an error of a call before it.
  round.execute = [&](const ToolCall&) -> Result<ToolRunResult> {
    // Cancels from inside the running call, as if the user had stopped it halfway.
    round.cancel.cancel();
    return fail(Error::Cancelled);
  };
  const ToolRound stopped = round.run({call("3", "shell"), found});
  EXPECT_EQ(stopped.error, Error::Cancelled);
  // Call 3 leaves no result, yet the provider's call behind it keeps its own although the round
  // has ended with an error.
  EXPECT_EQ(outputs(stopped), std::vector<std::string>{"[]"});
}

// Seven calls, each with its own fate: denied by policy, admitted, no decision to be had, a change
// refused, the same change again, an unknown tool and arguments of a wrong type. Only the admitted
// one may reach execute, but all seven must get a result.
TEST(ToolRound, RunsNothingThatWasNotAdmitted) {
  Round round;
  int asked = 0;
  round.host.on.decidePermission = [&](const ToolCall& call, PermissionMode) -> Result<PermissionDecision> {
    // An error of the decision itself. This one costs only its own call: the calls after it are
    // still handled.
    if (call.id == "lost") return fail(Error::FileNotFound);
    return PermissionDecision{.outcome = call.id == "yes" ? PermissionOutcome::once
                                                          : PermissionOutcome::policyDenied};
  };
  // The write calls are decided here, with the prepared content at hand. That asked reaches 1
  // shows it, since decidePermission would have answered policyDenied for them.
  round.host.on.decideMutation = [&](const ToolCall&, const PreparedFileMutation& change,
                                     PermissionMode) -> Result<PermissionDecision> {
    ++asked;
    EXPECT_EQ(change.after, "new");
    return PermissionDecision{.outcome = PermissionOutcome::deny};
  };
  const std::string change = R"({"path":"a.txt","content":"new"})";
  const ToolRound result =
      round.run({call("no", "shell"), call("yes", "read_file"), call("lost", "shell"),
                 call("change", "write_file", change), call("again", "write_file", change),
                 call("unknown", "fly"), call("broken", "write_file", R"({"path":7})")});
  EXPECT_EQ(round.ran, std::vector<std::string>{"yes"});
  EXPECT_EQ(asked, 1) << "a refused change is not asked about again";
  ASSERT_EQ(result.results.size(), 7u);
  // Failed exactly when the id is not "yes".
  for (const ToolResult& one : result.results) EXPECT_EQ(one.failed, one.callId != "yes") << one.output;
  EXPECT_TRUE(result.results[0].output.contains("policy_denied"));
  // The second, identical change takes over the answer to the first, word for word.
  EXPECT_EQ(result.results[4].output, result.results[3].output);
  EXPECT_EQ(result.results[5].output, "Unsupported tool: fly");
  EXPECT_EQ(round.ends["no"], ToolOutcome::denied);
  // A path that is a number is a failure of the call, not a denial, so the outcome differs from
  // that of "no".
  EXPECT_EQ(round.ends["broken"], ToolOutcome::failed);

  // A text from this hook becomes the result as it stands. The call below has the id "yes", which
  // decidePermission would admit, so the refusal wins over the permission.
  round.host.on.refusal = [](const ToolCall& call) -> std::optional<std::string> {
    if (call.name != "shell") return std::nullopt;
    return "not here";
  };
  EXPECT_EQ(outputs(round.run({call("yes", "shell", R"({"action":"run"})")})),
            std::vector<std::string>{"not here"});
  // Taken away again, or the shell calls below would end with "not here" before the permission is
  // looked at.
  round.host.on.refusal = nullptr;

  // Unlike the lost decision above, this error ends the whole round.
  round.host.on.decidePermission = [](const ToolCall&, PermissionMode) -> Result<PermissionDecision> {
    return fail(Error::NonInteractivePermissionRequired);
  };
  const ToolRound ended = round.run({call("1", "shell"), call("2", "shell")});
  EXPECT_EQ(ended.error, Error::NonInteractivePermissionRequired);
  // Still the one "yes" from the first run: neither the refused call nor these two were executed.
  EXPECT_EQ(round.ran.size(), 1u);
  // The second call gets an end too, although the round was over with the first.
  EXPECT_EQ(round.ends["2"], ToolOutcome::denied);
}

// The old_string is not in the file, so the edit is refused either way. The refusal may help the
// model by quoting a similar line, here the one with "tulip", but only if mayRead allows the file.
TEST(ToolRound, QuotesNoFileThatTheModelMayNotRead) {
  Round round;
  round.folder.write("secrets", "user = ada\npassword = tulip\n");
  round.host.on.decideMutation = [](const ToolCall&, const PreparedFileMutation&,
                                    PermissionMode) -> Result<PermissionDecision> {
    return PermissionDecision{};
  };
  for (const bool mayRead : {true, false}) {
    round.host.on.mayRead = [&](std::string_view) { return mayRead; };
    const std::string refusal =
        round
            .run({call("1", "edit_file",
                       R"({"path":"secrets","old_string":"password = rose","new_string":""})")})
            .results[0]
            .output;
    EXPECT_EQ(refusal.contains("tulip"), mayRead) << refusal;
  }
}

// The same failing edit on a file in another folder. In automatic mode its lines stay out of the
// refusal; with full access they may be quoted.
TEST(ToolRound, ARefusalQuotesNothingOutsideTheWorkspace) {
  Round round;
  const TestFolder elsewhere;
  elsewhere.write("secrets", "user = ada\npassword = tulip\n");
  round.host.on.decideMutation = [](const ToolCall&, const PreparedFileMutation&,
                                    PermissionMode) -> Result<PermissionDecision> {
    return PermissionDecision{};
  };
  // The doubled braces are for fmt, which turns them into the single ones of the JSON.
  const ToolCall edit = call("1", "edit_file",
                             fmt::format(R"({{"path":"{}","old_string":"password = rose","new_string":""}})",
                                         elsewhere.path("secrets")));
  EXPECT_FALSE(round.run({edit}).results[0].output.contains("tulip"));
  round.host.on.permissionMode = [] { return PermissionMode::fullAccess; };
  EXPECT_TRUE(round.run({edit}).results[0].output.contains("tulip"));
}

// The first call finishes, the second is cancelled while it runs and the third never starts. Each
// still gets its ended event, so nobody is left waiting for one.
TEST(ToolRound, ACancelLeavesNoCallOpen) {
  Round round;
  round.execute = [&](const ToolCall& call) -> Result<ToolRunResult> {
    if (call.id == "1") return Round::answer("done");
    round.cancel.cancel();
    return fail(Error::Cancelled);
  };
  const ToolRound result = round.run({call("1", "shell"), call("2", "shell"), call("3", "shell")});
  EXPECT_EQ(result.error, Error::Cancelled);
  EXPECT_EQ(outputs(result), std::vector<std::string>{"done"});
  // Names the call that was interrupted. It has no result of its own, which is why outputs holds
  // only "done".
  EXPECT_EQ(result.openCall, "2");
  EXPECT_EQ(round.ran.size(), 2u);
  EXPECT_EQ(round.ends["1"], ToolOutcome::completed);
  EXPECT_EQ(round.ends["2"], ToolOutcome::cancelled);
  EXPECT_EQ(round.ends["3"], ToolOutcome::cancelled);
}

// Here execute returns output after the cancel instead of Error::Cancelled. That output is kept as
// the result, and the end reads as cancelled although the output itself is marked as a failure.
TEST(ToolRound, AStoppedCommandHasNotFailed) {
  Round round;
  round.host.on.describeCall = [](const ToolCall&) { return "Running make"; };
  ToolEvent end;
  round.host.on.toolEvent = [&](const ToolEvent& event) { end = event; };
  round.execute = [&](const ToolCall&) -> Result<ToolRunResult> {
    round.cancel.cancel();
    return ToolRunResult{.output = ToolOutput::failure("half of it")};
  };
  EXPECT_EQ(outputs(round.run({call("1", "shell")})), std::vector<std::string>{"half of it"});
  EXPECT_EQ(end.title, "Cancelled: Running make");
  EXPECT_EQ(end.outcome, ToolOutcome::cancelled);
}

// Each case pairs arguments that can't be used with a part of the answer that the model gets. The
// first text breaks off after 10 bytes. The second has 10 bytes as well, with the bare a at offset
// 8, counted from 0. The third names a key twice, and the fourth is valid JSON but no object.
TEST(ToolRound, TellsWhatIsWrongWithArguments) {
  const std::pair<const char*, const char*> cases[] = {
      {R"({"path":"a)", R"("failure":"truncated","received_bytes":10})"},
      {R"({"path":a})", R"("failure":"syntax_error","received_bytes":10,"error_offset":8})"},
      {R"({"path":"a","path":"b"})", R"("failure":"rejected_value")"},
      {R"(["a"])", "Tool arguments must be a JSON object. The call was not executed."},
  };
  for (const auto& [arguments, error] : cases) {
    // A fresh turn for every case, since several rounds of malformed calls in a row would end the
    // turn.
    Round round;
    const auto calls = round.runner.prepare({call("1", "read_file", arguments)}, {});
    // The unreadable text is replaced, so whoever parses the arguments later finds valid JSON.
    // That the call must not run is told by usable() alone.
    EXPECT_EQ(calls[0].arguments, "{}");
    EXPECT_FALSE(calls[0].usable());
    const ToolRound result = round.runner.run({});
    EXPECT_TRUE(result.results[0].failed);
    EXPECT_TRUE(result.results[0].output.contains(error)) << result.results[0].output;
    EXPECT_TRUE(round.ran.empty());
  }
}

// A link that leads elsewhere than when the model asked, and rules that it has not read.
TEST(ToolRound, RunsNothingOnWhatIsNoLongerMeant) {
  Round round;
  for (const char* name : {"a", "b"}) ASSERT_TRUE(fs::makeDir(round.folder.folder(), name, 0700));
  round.folder.write("a/secret", "1");
  round.folder.write("b/secret", "2");
  const std::string link = round.folder.path() + "/now";
  // The old link has to go first, as symlink fails where the name exists. On the first use there
  // is nothing to unlink, so that result is not looked at.
  const auto pointTo = [&](const char* place) {
    ::unlink(link.c_str());
    ASSERT_EQ(::symlink(place, link.c_str()), 0);
  };
  pointTo("a");
  // Every call that is executed moves the link to b, whatever its name.
  round.execute = [&](const ToolCall&) -> Result<ToolRunResult> {
    pointTo("b");
    return Round::answer("moved");
  };
  const ToolCall read = call("2", "read_file", R"({"path":"now/secret"})");
  // When the round begins, now/secret means a/secret. Call 1 turns the link, so call 2 would read
  // b/secret and is not executed. The target of call 3 has not changed, and it runs.
  ToolRound result = round.run({call("1", "shell", R"({"action":"run","command":"mv"})"), read,
                                call("3", "read_file", R"({"path":"made/meanwhile"})")});
  EXPECT_EQ(round.ran, (std::vector<std::string>{"1", "3"}));
  EXPECT_TRUE(result.results[1].output.starts_with("Not executed: the target of this call changed"));

  round.folder.write("b/AGENTS.md", "Speak softly.");
  // Outlives the single run and remembers which rules it has handed out. That is why the same read
  // is put off once and goes through the next time.
  SessionRules rules(
      {.workspace = round.folder.path(), .fileLimit = {.off = true}, .totalLimit = {.off = true}});
  round.host.on.projectRules = [&](const std::vector<CallTarget>& targets) { return rules.load(targets); };
  result = round.run({read});
  EXPECT_TRUE(result.results[0].output.starts_with("Scoped project instructions were added"));
  EXPECT_EQ(result.results[0].displayOutput, "Reading project instructions before continuing: b/AGENTS.md");
  // Put off, neither failed nor denied: the rules travel in a note and the model may repeat the
  // call.
  EXPECT_EQ(round.ends["2"], ToolOutcome::deferred);
  ASSERT_EQ(result.notes.size(), 1u);
  EXPECT_TRUE(result.notes[0].text.contains("Speak softly.")) << result.notes[0].text;
  EXPECT_EQ(outputs(round.run({read})), std::vector<std::string>{"moved"});

  // What follows may count on the call that was put off: no commit without the file.
  ASSERT_TRUE(fs::makeDir(round.folder.folder(), "c", 0700));
  round.folder.write("c/AGENTS.md", "Speak up.");
  round.ran.clear();
  result = round.run({call("4", "read_file", R"({"path":"c/x"})"), call("5", "shell", R"({"action":"run","command":"x"})"),
                      read});
  // Call 4 is put off for the rules in c, and shell call 5 falls with it because it might rely on
  // it. The read at the end still runs, as the rules of b are already known.
  EXPECT_EQ(round.ran, std::vector<std::string>{"2"});
  EXPECT_TRUE(result.results[1].output.starts_with("Not executed: a call before this one"));
}

// Three kinds of failure end a turn here, each at the third round in a row: malformed arguments, a
// command that fails the same way and a shell request that is invalid.
TEST(ToolRound, EndsATurnThatFailsInCircles) {
  Round round;
  std::string answer = "exit 1";
  round.execute = [&](const ToolCall&) -> Result<ToolRunResult> {
    return ToolRunResult{.output = ToolOutput::failure(answer)};
  };
  // Gives "" for a round without a stop, so a sum of two is empty only if neither round stopped.
  const auto reason = [&](std::vector<ToolCall> calls) {
    const ToolRound result = round.run(std::move(calls));
    return result.stop ? result.stop->reason : "";
  };
  const ToolCall broken = call("1", "read_file", "{");
  EXPECT_EQ(reason({broken}), "");
  // A round with one readable call starts the count anew. Otherwise the second round of the next
  // line would already be the third and stop.
  EXPECT_EQ(reason({broken, call("2", "read_file")}), "") << "one of them could be read";
  EXPECT_EQ(reason({broken}) + reason({broken}), "");
  EXPECT_EQ(reason({broken}), "repeated_malformed_tool_arguments");

  const ToolCall make = call("1", "shell", R"({"action":"run","command":"make"})");
  EXPECT_EQ(reason({make}) + reason({make}), "");
  // Another command in between breaks the row, so the two that follow count as 1 and 2.
  EXPECT_EQ(reason({call("1", "shell", R"({"action":"run","command":"ls"})")}), "");
  EXPECT_EQ(reason({make}) + reason({make}), "");
  answer = R"({"output_delta":"another mistake","duration_ms":1})";
  EXPECT_EQ(reason({make}), "") << "the model works on it";
  // Only the duration differs, and that does not make it a new failure: changed text counts 1,
  // this one 2 and the next one 3.
  answer = R"({"output_delta":"another mistake","duration_ms":2})";
  EXPECT_EQ(reason({make}), "");
  EXPECT_EQ(reason({make}), "repeated_shell_execution_failure");

  answer = R"({"error":{"code":"invalid_shell_request","executed":false,"problems":["no command"]}})";
  round.host.on.describeCall = [](const ToolCall&) { return "Running"; };
  std::string title;
  round.host.on.toolEvent = [&](const ToolEvent& event) { title = event.title; };
  const ToolCall empty = call("1", "shell", R"({"action":"run"})");
  EXPECT_EQ(reason({empty}) + reason({empty}), "") << "a slip that the model was told of once";
  EXPECT_EQ(reason({empty}), "terminal_validation_retry");
  // The number comes from the one entry in problems.
  EXPECT_EQ(title, "Failed: Running · 1 invalid field") << "whatever the model reads besides";
}

// Small models read one file again and again until the money is gone.
TEST(ToolRound, EndsATurnThatGoesRoundInCircles) {
  Round round;
  std::string text = "moo";
  round.execute = [&](const ToolCall&) -> Result<ToolRunResult> { return Round::answer(text); };
  const auto again = [&] { return round.run({call("1", "read_file", R"({"path":"a"})")}); };
  EXPECT_EQ(again().results[0].output + again().results[0].output, "moomoo");
  // The first two answers come back bare. From the third equal one the model is told of the
  // repetition, but the turn goes on.
  EXPECT_TRUE(again().results[0].output.contains("this same result 3 times"));
  text = "changed";
  // Nineteen equal results pass and the twentieth stops the turn. The three "moo" before do not
  // count towards it, or the stop would fall inside this loop.
  for (int i = 1; i < 20; ++i) EXPECT_FALSE(again().stop) << i;
  EXPECT_EQ(again().stop->reason, "repeated_tool_call");

  // Also by turns, and with a tool that there isn't.
  Round other;
  // The tool's text is still the "changed" of above, as the copied function refers to the same
  // variable.
  other.execute = round.execute;
  int rounds = 0;
  while (!other.run({call("1", ++rounds % 2 ? "read_file" : "nosuch", "{}")}).stop) ASSERT_LT(rounds, 30);
}

// A command that exits with 7 after 20000 ms, sixty times over. The stop at the third equal
// failure must not strike here, nor may the advice against a retry appear, for waiting is the
// purpose of the command.
TEST(ToolRound, ACommandMayWaitForAServer) {
  Round round;
  round.execute = [&](const ToolCall&) -> Result<ToolRunResult> {
    ToolRunResult result{.output = ToolOutput::failure(R"({"output_delta":"refused","duration_ms":20000})")};
    result.output.process = {.kind = ProcessOutcome::Kind::exitCode, .value = 7};
    return result;
  };
  const ToolCall wait = call("1", "shell", R"({"action":"run","command":"sleep 20; curl -f localhost"})");
  for (int i = 0; i < 60; ++i) {
    const ToolRound result = round.run({wait});
    ASSERT_FALSE(result.stop) << i;
    ASSERT_FALSE(result.results[0].output.contains("Do not retry")) << i;
  }
}

TEST(ToolRound, TellsTheModelThatItRepeatsAFailure) {
  Round round;
  round.execute = [&](const ToolCall&) -> Result<ToolRunResult> {
    return ToolRunResult{.output = ToolOutput::failure("no such file")};
  };
  std::string shown;
  // Keeps the text of the latest event, to compare what the user is shown with what the model
  // reads.
  round.host.on.toolEvent = [&](const ToolEvent& event) { shown = event.text; };
  const ToolCall read = call("1", "read_file", R"({"path":"a"})");
  EXPECT_EQ(round.run({read}).results[0].output, "no such file");
  EXPECT_EQ(
      round.run({read}).results[0].output,
      "no such file\n\nThis exact call has already failed 2 times this turn with the same arguments. Do not "
      "retry it unchanged.");
  EXPECT_EQ(shown, "no such file") << "the user reads what happened";
  // Other arguments make it another call, whose count begins at 1.
  EXPECT_EQ(round.run({call("1", "read_file", R"({"path":"b"})")}).results[0].output, "no such file");
}

// A successful call between two failures silences the warning but does not clear the count: the
// second failure comes back bare, and the next one is announced as the third.
TEST(ToolRound, ATestMayFailAgainAfterAChange) {
  Round round;
  round.execute = [&](const ToolCall& call) -> Result<ToolRunResult> {
    if (call.name != "shell") return Round::answer("edited");
    ToolRunResult result{.output = ToolOutput::failure("1 test failed")};
    result.output.process = {.kind = ProcessOutcome::Kind::exitCode, .value = 1};
    return result;
  };
  const ToolCall test = call("1", "shell", R"({"action":"run","command":"make test"})");
  round.run({test});
  round.run({call("1", "read_file")});
  EXPECT_EQ(round.run({test}).results[0].output, "1 test failed");
  EXPECT_TRUE(round.run({test}).results[0].output.contains("has already failed 3 times"));
}

// The check comes before the execution and can change the arguments or stop the call. An answer
// that makes no sense stops it as well, with a message of its own.
TEST(ToolRound, ACheckMayBlockAndRewrite) {
  Round round;
  ToolCheckAnswer answer;
  std::string seen;
  round.host.on.checkCall = [&](const ToolCall&) -> Result<ToolCheckAnswer> { return answer; };
  round.execute = [&](const ToolCall& call) -> Result<ToolRunResult> {
    seen = call.arguments;
    return Round::answer("did 1");
  };
  using Verdict = ToolCheckAnswer::Verdict;
  const auto run = [&](ToolCheckAnswer next) {
    answer = std::move(next);
    return round.run({call("1", "read_file", R"({"path":"a"})")}).results[0].output;
  };
  EXPECT_EQ(run({Verdict::rewrite, R"({"path":"b"})"}), "did 1");
  EXPECT_EQ(seen, R"({"path":"b"})");
  EXPECT_TRUE(run({Verdict::block, "Not today."}).contains(R"("message":"Not today.")"));
  const std::string_view failed = "a pre-execution lifecycle check failed";
  EXPECT_TRUE(run({Verdict::block, ""}).contains(failed));
  // Both an empty reason and one of 4097 characters are turned down, and the call stays blocked.
  EXPECT_TRUE(run({Verdict::block, std::string(4097, 'x')}).contains(failed));
  // Valid JSON, but arguments have to be an object.
  EXPECT_TRUE(run({Verdict::rewrite, "[]"}).contains(failed));
  // Only the good rewrite was executed.
  EXPECT_EQ(round.ran.size(), 1u);
}

TEST(ToolRound, LongResultsAreCutAndKept) {
  Round round;
  std::string saved;
  round.host.on.saveResult = [&](std::string_view text) -> Result<std::string> {
    saved = text;
    return "result-1.txt";
  };
  // 5 + 20000 + 3 = 20008 bytes, more than the 16384 that the shell result may keep.
  const std::string whole = "begin" + std::string(20000, 'x') + "end";
  round.execute = [&](const ToolCall&) -> Result<ToolRunResult> { return Round::answer(whole); };
  const ToolRound result = round.run({call("1", "read_file"), call("2", "shell")});
  // The same text from read_file stays whole: the cut depends on the tool, not on the length
  // alone.
  EXPECT_EQ(result.results[0].output, whole);
  const ToolResult& cut = result.results[1];
  EXPECT_EQ(saved, whole);
  EXPECT_EQ(cut.outputHandle, "result-1.txt");
  EXPECT_LE(cut.output.size(), 16384u);
  // The lower bound makes sure that the room is used and not just a short excerpt given.
  EXPECT_GE(cut.output.size(), 16300u);
  EXPECT_TRUE(cut.output.contains("begin") && cut.output.contains("end\n</tool_result_preview>"))
      << cut.output;
  // Tells the full 20008 bytes, not the size of the preview.
  EXPECT_EQ(cut.storedBytes, whole.size());
}

}  // namespace
}  // namespace tarv
