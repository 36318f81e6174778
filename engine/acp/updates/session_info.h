// What the client shows beside the conversation: the session's title, and how full the model's context is.
#pragma once

#include "engine/acp/prompt.h"

namespace tarv::acp {

// That names conversations; empty where there is none.
std::string titleModel(const AcpSession& session);

// What makes a title of the source. A sign-in that the provider refuses is renewed once.
titles::Request titleRequest(const PromptContext& context, std::string model, std::string source);

// Before a prompt's first turn: has a model name a young session while the turn runs.
// `observer` sees its call; may be null.
void startTitle(PromptContext& context, std::string_view prompt, ModelCallObserver* observer);
// Keeps its title and tells the client, if it is there by now.
void takeReadyTitle(AcpServer& server);

// At the end of a prompt, before its answer.
Result<> tellTitleAndUsage(PromptContext& context);

// The title, and when the session was last used.
Result<> sendTitle(AcpServer& server);
// Nothing is sent while the numbers are not known.
Result<> sendUsage(AcpServer& server);

}  // namespace tarv::acp
