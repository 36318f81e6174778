#include "engine/agent/calls/call_report.h"

#include <gtest/gtest.h>

namespace tarv::toolReports {
namespace {

TEST(CallReport, TellsHowACallEnded) {
  TurnHost host;
  host.describeCall = [](const ToolCall& call) { return "Using " + call.name; };
  const auto command = [](ProcessOutcome::Kind kind, std::int64_t value) {
    CallOutcome outcome;
    outcome.run.output.process = {kind, value};
    outcome.run.output.failed = true;
    return outcome;
  };
  const CallOutcome good;
  CallOutcome bad{.run = {.output = ToolOutput::failure("")}, .end = ToolOutcome::failed};
  CallOutcome notRun = CallOutcome::notRun("");
  CallOutcome lost;
  lost.run.output.terminal = {.kind = TerminalOutcome::Kind::failed,
                              .failure = TerminalOutcome::Failure::sessionLost};
  struct Case {
    std::string tool, arguments;
    CallOutcome outcome;
    std::string shown, title;
  };
  const std::string run = R"({"action":"run","command":"make"})";
  const Case cases[] = {
      {"read_file", "{}", good, "text", "Using read_file"},
      {"read_file", "{}", CallOutcome::notRun("", ToolOutcome::denied, "Denied"), "no",
       "Denied: Using read_file"},
      {"edit_file", "{}", good, "No changes to a.txt; it already", "No changes to a.txt; it already"},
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
  };
  for (const Case& one : cases) {
    const ToolCall call{.id = "1", .name = one.tool, .arguments = one.arguments};
    EXPECT_EQ(ended(host, {.call = call, .runs = call}, one.outcome, one.shown).title, one.title);
  }

  const ToolCall shell{.id = "1", .name = "shell", .arguments = run};
  const std::string answer =
      R"({"state":"running","notice":"a\nshell snapshot unavailable x\nb","output_delta":"new\n"})";
  const ToolEvent event = ended(host, {.call = shell, .runs = shell}, good, answer);
  EXPECT_EQ(event.title, "Still running: Using shell");
  EXPECT_EQ(event.text, "new\n");
  EXPECT_EQ(event.notice, "a\nb");
  EXPECT_EQ(stoppedLabel({.name = "shell", .arguments = R"({"action":"interact","session_id":"1"})"}),
            "Stopped waiting for");
}

}  // namespace
}  // namespace tarv::toolReports
