// Every tool call of a model's reply enters here.
#pragma once

#include <optional>
#include <string>

#include "engine/conversation/tool.h"
#include "engine/conversation/tool_context.h"
#include "engine/conversation/tool_output.h"

namespace tarv {

struct PreparedFileMutation;

namespace tools {

// Under what right a call of write_file or edit_file may change its file. Other tools don't need one.
struct FileMutationAuthority {
  PreparedFileMutation* approved = nullptr;  // the change that was judged; it is committed as it is
  // Nobody has to be asked: without `approved` the change is prepared here. Never outside the workspace and
  // its added folders.
  bool withoutApproval = false;
};

// Why the tool can't run in this context at all, as a text for the model.
std::optional<std::string> checkAvailability(ToolContext& context, const ToolCall& call);

// The answer to a call of a tool that is none of these.
ToolRunResult unsupportedTool(std::span<const ToolDef> tools, std::string_view name);

// Runs one call with the tools of the context. Whatever the model can act on is an output; errors end the
// call without one: Cancelled, LiveToolAuthorityUnavailable, failures of the machine.
Result<ToolRunResult> dispatchCall(ToolContext& context, const ToolCall& call,
                                   const FileMutationAuthority& authority = {});

}  // namespace tools
}  // namespace tarv
