// Whether a model takes a reasoning effort, and what people read when it doesn't.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "engine/config/connections/model_entry.h"
#include "engine/providers/call.h"

namespace tarv {

namespace providers {

// Nothing when the model takes the effort, else the sentence that says which it takes.
std::optional<std::string> checkReasoningEffort(const ModelCapabilities& model,
                                                const ReasoningEffort& requested, std::string_view modelId);

}  // namespace providers

namespace providers {

// The same sentence, and what is used instead.
std::string fallbackNotice(std::string_view message, const ReasoningEffort& fallback);
// The efforts that messages of the request change to, as far as the model offers them; their names at most
// 256 bytes, for a trace.
struct UsedEfforts {
  std::size_t count = 0;
  std::string names;
};
UsedEfforts listUsedEfforts(const CallOptions& options, const Conversation& messages);

}  // namespace providers
}  // namespace tarv
