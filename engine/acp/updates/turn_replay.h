// A stored turn as the updates that once told of it.
#pragma once

#include "engine/acp/updates/tool_view.h"
#include "engine/acp/updates/update_sink.h"
#include "engine/conversation/frame.h"

namespace tarv::acp {

class TurnReplay {
 public:
  TurnReplay(UpdateSink& updates, ToolViewer& viewer) : updates_(updates), viewer_(viewer) {}

  // What a summary replaced is not shown: it stands in the log itself.
  Result<> send(const ConversationFrame& frame);

  // Before a call is sent that reads a saved result which no call so far has given.
  std::function<void(const ToolCall& call, const ToolCallView& view)> onUnknownHandle;

 private:
  Result<> sendInput(const UserInput& input);
  Result<> sendExecution(const TurnRecord& turn);
  Result<> sendSteering(const SteeringEntry& entry);
  Result<> sendCall(const ToolCall& call, const ToolResult* result);
  Result<> sendAgentText(std::string_view text);

  UpdateSink& updates_;
  ToolViewer& viewer_;
};

}  // namespace tarv::acp
