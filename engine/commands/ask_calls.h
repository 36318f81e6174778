// Follows the tool calls of a one-shot run: people see what is done, scripts get two lines for each call and
// its record in the result.
#pragma once

#include <map>
#include <span>

#include "engine/commands/ask_output.h"
#include "engine/conversation/tool_def.h"
#include "engine/conversation/tool_output.h"

namespace tarv {

class AskCalls {
 public:
  AskCalls(AskOutput& output, std::span<const ToolDef> tools, std::string workspace)
      : output_(output), tools_(tools), workspace_(std::move(workspace)) {}

  void onEvent(const ToolEvent& event);
  // What a call gave, before its end is told.
  void onResult(const ToolCall& call, const Result<ToolRunResult>& result);

  // Somebody else has told the user what becomes of this call.
  void toldOf(const ToolCall& call);

  // The turn has ended by an error: so have its calls.
  void endOpen(ToolOutcome outcome, std::string_view error);
  std::vector<AskToolCall> takeRecords();

 private:
  struct OpenCall {
    std::size_t number = 0;
    ToolCall call;
    std::string shown;  // the line that told of it
    std::int64_t startedAtMs = 0;
    bool startTold = false;
    bool endTold = false;
    std::optional<ToolOutput> output;

    const std::string& id() const { return call.id; }
  };

  OpenCall& open(const ToolEvent& event);
  void announce(const ToolEvent& event);
  void start(const ToolEvent& event);
  void end(const ToolEvent& event);
  void show(OpenCall& call, const std::string& title);
  void showEnd(const OpenCall& call, const ToolEvent& event);
  static bool isNews(const OpenCall& call, const ToolEvent& event);

  AskOutput& output_;
  const std::span<const ToolDef> tools_;
  const std::string workspace_;
  std::mutex mutex_;
  std::vector<OpenCall> open_;
  std::vector<std::string> silenced_;  // lines not to be shown again when their calls are repeated
  std::string putOff_;                 // the last line on calls that wait for rules to be read
  std::size_t opened_ = 0;
  std::map<std::size_t, AskToolCall> records_;  // by the calls' numbers: parallel ones end in any order
};

}  // namespace tarv
