// The stored conversation as messages for the model. Here the model is told how a session goes on after a
// compaction, a crash, a closed window or a cancelled turn.
#pragma once

#include <span>

#include "engine/conversation/frame.h"
#include "engine/conversation/message.h"
#include "engine/providers/backend.h"

namespace tarv::compaction {

// Whole turns and summaries, oldest first. `resuming`: the turn that comes next goes on with the last of
// them.
void appendFrameMessages(Conversation& messages, std::span<const ConversationFrame> frames,
                         bool resuming = false);

// How a session that was cut off goes on: the prompt that stands for the last turn's own, which tells the
// model whether tools may have run.
std::string_view resumePrompt(std::span<const ConversationFrame> frames);
// Without the turns at the end that were cut off again before they did anything.
std::span<const ConversationFrame> withoutIdleResumes(std::span<const ConversationFrame> frames);

// A model that sees the images itself needs no words that a tool once found for them.
Result<> dropVisionExchanges(Conversation& messages, const ProviderBackend& provider, const ModelRef& target);

// Leaves of each wordless answer's replay what `target` can still use of it.
Result<> projectProviderReplays(Conversation& messages, const ProviderBackend& provider,
                                const ModelRef& target);

}  // namespace tarv::compaction
