// Gives the session a title: the user's, or one that a model makes of the last messages.
#pragma once

#include "engine/acp/prompt.h"

namespace tarv::acp {

// "/rename" and what stands behind it.
PromptOutcome runRename(PromptContext& context, std::string_view title);

// A title as it is kept: one printable line of at most 240 bytes, without quotes around it. Errors:
// EmptyTitle, TitleTooLong, MultilineTitle, InvalidTitle.
Result<std::string> cleanTitle(std::string_view text);

// The last messages, for the model that is to name them; empty when nobody has said anything.
std::string titleExcerpt(std::span<const ConversationFrame> history);

}  // namespace tarv::acp
