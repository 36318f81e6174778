// The wire form of OpenAI Responses, for custom connections and for subscriptions that speak it.
#pragma once

#include <optional>
#include <string>

#include "engine/providers/event_stream.h"
#include "engine/providers/wire.h"

namespace tarv::openaiResponses {

Result<std::string> encodeRequest(const ModelCallRequest& request, const providers::WireOptions& options);

// The elements of "input", without its brackets.
Result<> writeInputItems(providers::BodyWriter& w, const ModelCallRequest& request,
                         providers::Messages messages);

// The member "tools".
void writeTools(providers::BodyWriter& w, const ToolSelection& tools);

ModelCallOutcome decodeStream(net::ByteSource& body, const ModelCallRequest& request,
                              const providers::Secrets& secrets);

// Of an answer's items only its messages, only its reasoning, all or none.
Result<std::optional<std::string>> filterReplay(const ProviderReplay& replay,
                                                const std::vector<ToolCall>& calls, bool keepText,
                                                bool keepReasoning);

}  // namespace tarv::openaiResponses
