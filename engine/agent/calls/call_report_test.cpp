/*
 * Pins the exact wording that users see for finished tool calls. A table runs ended over pairs of
 * outcome and answer text and compares the titles; a running shell command is then checked for its
 * text and notice too. The second test builds a short conversation and checks how titleOf finds
 * the call behind a saved result, and when it falls back to the host.
 */
#include "engine/agent/calls/call_report.h"

#include <gtest/gtest.h>

#include "engine/agent/turn/test_host.h"
#include "engine/tools/rows.h"

namespace tarv::toolReports {
namespace {

// The definition is that of read_file whatever the name. It only has to be there, because a failed
// call without one gets no reason in its title. Both calls are the same, as if nothing had been
// unwrapped.
PlannedCall planned(std::string tool, std::string arguments) {
  const ToolCall call{.id = "1", .name = std::move(tool), .arguments = std::move(arguments)};
  return {.call = call, .runs = call, .tool = &toolRows::readFile, .title = "Using " + call.name};
}

TEST(CallReport, TellsHowACallEnded) {
  // Marked as failed on purpose: the label of the process must win over the general "Failed".
  const auto command = [](ProcessOutcome::Kind kind, std::int64_t value) {
    CallOutcome outcome;
    outcome.run.output.process = {kind, value};
    outcome.run.output.failed = true;
    return outcome;
  };
  const CallOutcome good;
  // Sets both marks of failure, in the output and in the end state.
  const CallOutcome bad{.run = {.output = ToolOutput::failure("")}, .end = ToolOutcome::failed};
  // Made with the defaults, which must also lead to a "Failed" title.
  const CallOutcome notRun = CallOutcome::notRun("");
  CallOutcome lost;
  // Has no failed mark in its output, so "Failed" must come from the terminal label, and the
  // detail from its table of failures.
  lost.run.output.terminal = {.kind = TerminalOutcome::Kind::failed,
                              .failure = TerminalOutcome::Failure::sessionLost};
  CallOutcome changed;
  // Gives " +3 / -1" after the title.
  changed.run.file = FilePresentation{.additions = 3, .deletions = 1};
  struct Case {
    std::string tool, arguments;
    CallOutcome outcome;
    std::string shown, title;
  };
  const std::string run = R"({"action":"run","command":"make"})";
  const std::string message = R"({"action":"message","agent":"ann","message":"go"})";
  // The pairs cover each order of precedence. For read_file, a message ending in " failed" yields
  // to the error's name, while "It is a folder" stays. For edit_file, the tool's prefix and the
  // second line of the reason are dropped. For the subagent, an answer without a summary of its
  // own falls back to the plain title "Using subagent".
  const Case cases[] = {
      {"read_file", "{}", good, "text", "Using read_file"},
      {"read_file", "{}", CallOutcome::notRun("", ToolOutcome::denied, "Denied"), "no",
       "Denied: Using read_file"},
      {"read_file", "{}", CallOutcome::notRun("", ToolOutcome::deferred), "Reading rules", "Reading rules"},
      {"read_file", "{}", bad,
       R"({"error":{"message":"read_file failed","details":{"path":"a","error":"FileNotFound"}}})",
       "Failed: Using read_file: file not found"},
      {"read_file", "{}", bad, R"({"error":{"message":"It is a folder","details":{"error":"IsDir"}}})",
       "Failed: Using read_file: It is a folder"},
      {"edit_file", "{}", good, "No changes to a.txt; it already", "No changes to a.txt; it already"},
      {"edit_file", "{}", changed, "edited a.txt", "Using edit_file +3 / -1"},
      {"edit_file", "{}", notRun, "edit_file failed: no such text\nin a.txt",
       "Failed: Using edit_file: no such text"},
      {"shell", run, command(ProcessOutcome::Kind::exitCode, -1), "", "Exited -1: Using shell"},
      {"shell", run, command(ProcessOutcome::Kind::timedOut, 0), "", "Timed out: Using shell"},
      {"shell", run, lost, "", "Failed: Using shell: terminal session was lost"},
      {"shell", run, bad, R"({"error":{"code":"TerminalEnded"}})",
       "Failed: Using shell · ended when tarv exited"},
      {"shell", run, bad,
       R"({"error":{"code":"invalid_action_fields","action":"run","invalid_fields":["a"]}})",
       "Failed: Using shell · 1 invalid field"},
      {"subagent", message, good, R"({"ok":true,"pending":true})", "ann still running · go"},
      {"subagent", message, good, R"({"ok":true,"delivery":"applied"})", "ann feedback applied · go"},
      {"subagent", message, good, R"({"ok":true,"delivery":"not_applied"})", "Using subagent"},
      {"subagent", R"({"action":"wait"})", good, R"({"ok":true,"subagents":["ann","bob"]})",
       "waited for ann, bob"},
      {"subagent", message, bad, R"({"ok":false,"error_code":"child_busy"})", "Busy: Using subagent"},
  };
  for (const Case& one : cases)
    EXPECT_EQ(ended(planned(one.tool, one.arguments), one.outcome, one.shown).title, one.title);

  // The middle line of the notice, about the shell snapshot, must be dropped, and the lines around
  // it joined as "a\nb".
  const std::string answer =
      R"({"state":"running","notice":"a\nshell snapshot unavailable x\nb","output_delta":"new\n"})";
  // The outcome carries neither label nor process, so "Still running" can only come from the state
  // in the answer.
  const ToolEvent event = ended(planned("shell", run), good, answer);
  EXPECT_EQ(event.title, "Still running: Using shell");
  EXPECT_EQ(event.text, "new\n");
  EXPECT_EQ(event.notice, "a\nb");
  // An interact call that sends no input counts as waiting, so stopping it cancels nothing but the
  // wait.
  EXPECT_EQ(stoppedLabel({.name = "shell", .arguments = R"({"action":"interact","session_id":"1"})"}),
            "Stopped waiting for");
}

TEST(CallReport, ASavedResultIsNamedByItsCall) {
  turn::TestHost host;
  // Only the reading tool is on offer. old_tool has no definition here, so it is expected under
  // its bare name.
  host.on.tools = std::span(&toolRows::readToolResult, 1);
  // A text of its own shows when titleOf has fallen back to the host.
  host.on.describeCall = [](const ToolCall&) { return "from the host"; };
  Conversation conversation;
  // The call must stand before its result, since the search goes backwards from the result to the
  // call with id 7.
  conversation.push_back({.role = Role::assistant, .calls = {{.id = "7", .name = "old_tool"}}});
  conversation.push_back({.role = Role::tool,
                          .text = R"(<tool_result_preview handle="result-1.txt">)",
                          .callId = "7",
                          .toolName = "old_tool"});
  // The handle is found with or without its ending, as "result-1" and "result-1.txt" both lead to
  // old_tool. No message mentions result-2: with a query it still gets a general title, and
  // without one the host's text is used.
  const std::pair<std::string_view, std::string_view> cases[] = {
      {R"({"handle":"result-1"})", "Reading more output from old_tool"},
      {R"({"handle":"result-1.txt","query":"x"})", "Searching old_tool output for \"x\""},
      {R"({"handle":"result-2","query":"x"})", "Searching saved output for \"x\""},
      {R"({"handle":"result-2"})", "from the host"},
  };
  for (const auto& [arguments, title] : cases) {
    const ToolCall call{.id = "8", .name = "read_tool_result", .arguments = std::string(arguments)};
    EXPECT_EQ(titleOf(host, call, &conversation), title);
  }
}

}  // namespace
}  // namespace tarv::toolReports
