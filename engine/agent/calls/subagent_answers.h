// What calls of the subagent tool and their JSON answers say, in a few words for the user.
#pragma once

#include <string>
#include <string_view>

#include "engine/conversation/message.h"
#include "engine/conversation/tool.h"

namespace tarv::subagentAnswers {

// "sent to reviewer", "reviewer still running"; empty when the call's own title says as much.
std::string summary(const ToolCall& call, std::string_view answer);

// Whether the user has written something that no text of the model has followed. False once a wait has been
// told so.
bool userUnanswered(const Conversation& conversation);

// How a call failed: "Failed", "Busy", "Interrupted", "Message not sent to".
std::string_view failureWord(std::string_view answer);

}  // namespace tarv::subagentAnswers
