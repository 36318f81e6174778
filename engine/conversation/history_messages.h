// Past turns as the messages that a model reads.
#pragma once

#include <span>

#include "engine/base/error.h"
#include "engine/conversation/frame.h"
#include "engine/conversation/message.h"

namespace tarv::history {

// The answer to one tool call. Outside text in it can't speak as the engine.
ModelMessage toolMessage(const ToolResult& result);
// A text that came into a running turn, marked with who wrote it.
ModelMessage steeringMessage(const SteeringEntry& entry);

// Adds a message. One that is `injected` is written into the message that it belongs to: the last tool
// result, else the user message before it.
void append(Conversation& messages, ModelMessage message);

// What happened within a turn, in its order: steps, steering, context notes. The prompt stands before it, the
// final answer after it.
void appendExecutionMessages(Conversation& messages, const TurnRecord& turn);

// How a session that was cut off goes on: the prompt that stands for the last turn's own, which tells the
// model whether tools may have run.
std::string_view resumePrompt(std::span<const ConversationFrame> frames);
// Without the turns at the end that were cut off again before they did anything.
std::span<const ConversationFrame> withoutIdleResumes(std::span<const ConversationFrame> frames);

// Whole turns and summaries, oldest first. `resuming`: the new turn goes on with the last of them.
void appendFrameMessages(Conversation& messages, std::span<const ConversationFrame> frames,
                         bool resuming = false);

}  // namespace tarv::history
