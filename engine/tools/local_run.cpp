/*
 * Gives each tool call a copy of the common context whose output, progress and approval lead back
 * to this run. Writing and asking have a lock each, so a waiting question does not hold up output.
 */
#include "engine/tools/local_run.h"

namespace tarv {

ToolContext LocalRun::contextFor(const ToolCall& call, const CallControl& control) {
  ToolContext context = base_;
  context.callId = call.id;
  context.toolName = call.name;
  context.control = control;
  if (!output_.quiet) {
    context.output = [this](OutputStream, std::string_view text) { write(text); };
    context.progress = [this](std::string_view line) { write(std::string(line) + "\n"); };
  }
  context.approve = [this](const ApprovalRequest& request) -> Result<ApprovalDecision> {
    if (!output_.prompt) return fail(Error::PermissionPromptUnavailable);
    std::lock_guard lock(asking_);
    return output_.prompt(request);
  };
  return context;
}

void LocalRun::write(std::string_view text) {
  if (text.empty()) return;
  std::lock_guard lock(writing_);
  // The mark is cleared in any case, but a text that brings its own line feed needs no second one.
  if (lineBreakDue_.exchange(false) && text[0] != '\n') output_.write("\n");
  output_.write(text);
  endsMidLine_ = text.back() != '\n';
}

}  // namespace tarv
