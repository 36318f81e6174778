// The wire form of OpenAI-style chat completions.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "engine/providers/event_stream.h"
#include "engine/providers/wire.h"

namespace tarv::openaiChat {

Result<std::string> encodeRequest(const ModelCallRequest& request, const providers::WireOptions& options);

ModelCallOutcome decodeStream(net::ByteSource& body, const ModelCallRequest& request,
                              const providers::Secrets& secrets);

// The reasoning as a whole or not at all: it belongs to exactly the calls that it came with.
Result<std::optional<std::string>> filterReplay(const ProviderReplay& replay,
                                                const std::vector<ToolCall>& calls, bool keepText,
                                                bool keepReasoning);

}  // namespace tarv::openaiChat
