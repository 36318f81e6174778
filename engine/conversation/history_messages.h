// What happens within a turn as the messages that a model reads. For whole turns:
// engine/compaction/request_history.h.
#pragma once

#include "engine/conversation/message.h"
#include "engine/conversation/turn.h"

namespace tarv::conversation {

// The answer to one tool call. Outside text in it can't speak as the engine.
ModelMessage toolMessage(const ToolResult& result);
// What began a turn, or the engine's words in its place. Only a user's text can hold tags of the engine's.
ModelMessage promptMessage(const UserInput& input, std::string_view text);
// A text that came into a running turn, marked with who wrote it.
ModelMessage steeringMessage(const SteeringEntry& entry);

// Adds a message. One that is `injected` is written into the message that it belongs to: the last tool
// result, else the user message before it.
void append(Conversation& messages, ModelMessage message);

// What happened within a turn, in its order: steps, steering, context notes. The prompt stands before it, the
// final answer after it.
void appendExecutionMessages(Conversation& messages, const TurnRecord& turn);

}  // namespace tarv::conversation
