// The wire form of the Anthropic Messages API.
#pragma once

#include <optional>
#include <string>

#include "engine/providers/event_stream.h"
#include "engine/providers/wire.h"

namespace tarv::anthropicMessages {

Result<std::string> encodeRequest(const ModelCallRequest& request, const providers::WireOptions& options);

ModelCallOutcome decodeStream(net::ByteSource& body, const ModelCallRequest& request,
                              const providers::Secrets& secrets);

// Signed thinking goes back as it came, or not at all.
Result<std::optional<std::string>> filterReplay(const ProviderReplay& replay,
                                                const std::vector<ToolCall>& calls, bool keepText,
                                                bool keepReasoning);

}  // namespace tarv::anthropicMessages
