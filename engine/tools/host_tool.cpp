/*
 * Passes a tool call on to the host of the session. Parsing checks the arguments and keeps a copy
 * of the call, and `run` later hands that copy to the host's function, or fails when there is
 * none.
 */
#include "engine/tools/host_tool.h"

#include "engine/conversation/tool_arguments.h"
#include "engine/conversation/tool_context.h"

namespace tarv::tools {
namespace {

class HostToolRequest final : public ToolRequest {
 public:
  HostToolRequest(ToolCall call, bool readOnly) : call_(std::move(call)), readOnly_(readOnly) {}

  Result<ToolOutput> run(ToolContext& context) override {
    if (!context.runHostTool) return ToolOutput::failure("Host tool executor is unavailable");
    return context.runHostTool(call_);
  }
  bool readOnly() const override { return readOnly_; }

 private:
  const ToolCall call_;
  const bool readOnly_;
};

}  // namespace

ParsedCall parseHostTool(ToolContext& context, std::string_view arguments) {
  if (auto mistake = conversation::argumentError(context.toolName, arguments))
    return std::unexpected(ToolOutput::failure(std::move(*mistake)));
  const ToolDef* tool = ToolDef::find(context.tools, context.toolName);
  ToolCall call{.id = context.callId, .name = context.toolName, .arguments = std::string(arguments)};
  // A name that isn't in the table counts as not read-only.
  return std::make_unique<HostToolRequest>(std::move(call), tool && tool->declaredReadOnly);
}

}  // namespace tarv::tools
