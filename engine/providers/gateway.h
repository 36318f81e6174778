// The wire form of the maker's AI gateway: one form for the models of every upstream provider.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "engine/providers/event_stream.h"
#include "engine/providers/wire.h"

namespace tarv::gateway {

Result<std::string> encodeRequest(const ModelCallRequest& request);

ModelCallOutcome decodeStream(net::ByteSource& body, const ModelCallRequest& request,
                              const providers::Secrets& secrets);

// What of an answer's stored parts still fits: `calls` are those that stay.
Result<std::optional<std::string>> filterReplay(const ProviderReplay& replay,
                                                const std::vector<ToolCall>& calls, bool keepText,
                                                bool keepReasoning);
// Whether the parts are one compaction item: the provider's own summary of what came before.
bool isCompactionItem(std::string_view parts);

}  // namespace tarv::gateway
