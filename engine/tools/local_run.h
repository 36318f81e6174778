// What tools show and ask in a run that the engine drives itself, without a client: on the run's own output.
#pragma once

#include <atomic>
#include <functional>
#include <mutex>
#include <string_view>

#include "engine/conversation/tool_context.h"

namespace tarv {

struct LocalOutput {
  std::function<void(std::string_view)> write;
  bool quiet = false;  // neither progress nor the text of running tools
  // Asks at the terminal. Empty: nobody is there.
  std::function<Result<ApprovalDecision>(const ApprovalRequest&)> prompt;
};

// Its tools may run beside each other: lines stay whole and questions come one at a time.
class LocalRun {
 public:
  // `base` holds what all calls have in common. The run must outlive its contexts.
  LocalRun(ToolContext base, LocalOutput output) : base_(std::move(base)), output_(std::move(output)) {}

  ToolContext contextFor(const ToolCall& call, const CallControl& control);

  // The next text starts on a new line: something else has written to the terminal.
  void breakLine() { lineBreakDue_ = true; }
  bool endsMidLine() const { return endsMidLine_; }

 private:
  void write(std::string_view text);

  const ToolContext base_;
  const LocalOutput output_;
  std::mutex writing_;
  std::mutex asking_;
  std::atomic<bool> lineBreakDue_ = false;
  std::atomic<bool> endsMidLine_ = false;
};

}  // namespace tarv
