// What a model call used, and how its answer ended.
#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

namespace tarv {

// Token counts as a provider reports them; a count that it did not report is absent.
struct TokenUsage {
  std::optional<std::uint64_t> input;
  std::optional<std::uint64_t> output;
  std::optional<std::uint64_t> cacheRead;
  std::optional<std::uint64_t> cacheWrite;
  std::optional<std::uint64_t> reasoning;

  // Adds the counts that `part` has; a sum that does not fit becomes the largest value.
  void add(const TokenUsage& part);
  bool operator==(const TokenUsage&) const = default;
};

enum class FinishReason : std::uint8_t { stop, length, contentFilter, toolCalls, providerError, other };

// The word in session logs and for hooks: "content_filter", "provider_error".
std::string_view finishReasonName(FinishReason reason);
std::optional<FinishReason> parseFinishReason(std::string_view name);

// The word on the gateway's stream and in run events: "content-filter", "error".
std::string_view finishReasonEventName(FinishReason reason);
std::optional<FinishReason> parseFinishReasonEvent(std::string_view name);

}  // namespace tarv
