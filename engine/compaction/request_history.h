// The stored conversation as messages for the model. Here the model is told how a session goes on after a
// compaction, a crash, a closed window or a cancelled turn.
#pragma once

#include <span>

#include "engine/conversation/frame.h"
#include "engine/conversation/message.h"

namespace tarv::history {

using Frames = std::span<const ConversationFrame>;
using Messages = std::vector<ModelMessage>;

// Appends the messages of the frames from `start` to `end`. The others are read for what they say about
// these. `resuming`: the turn that comes next goes on with the last of them.
void appendFrameMessages(Messages& to, Frames frames, std::size_t start, std::size_t end, bool resuming);

// All of them.
void appendAllFrameMessages(Messages& to, Frames frames);
// For a turn that goes on with the last one.
void appendResumedMessages(Messages& to, Frames frames);

// Of a turn, what stands between the user's message and the final answer.
void appendExecutionMessages(Messages& to, const TurnRecord& turn);

// Whether nothing ran in it: no tool and no part of an answer that called one.
bool ranNothing(const InterruptedTurn& turn);

}  // namespace tarv::history
