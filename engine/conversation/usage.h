// What a model call used, and how its answer ended.
#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

#include "engine/base/json/json.h"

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

// Each reader has its own form of the counts.
enum class UsageForm : std::uint8_t {
  log,       // {"input_tokens":1,"output_tokens":null,…}: all five
  ask,       // the same, but the cache counts only when present and no reasoning count
  prompt,    // {"inputTokens":1}: those present
  runEvent,  // {"inputTokens":1,"outputTokens":null,…}: all five
};
void writeUsage(json::JsonWriter& out, const TokenUsage& usage, UsageForm form);

enum class FinishReason : std::uint8_t { stop, length, contentFilter, toolCalls, providerError, other };

// The word in session logs and for hooks: "content_filter", "provider_error".
std::string_view finishReasonName(FinishReason reason);
std::optional<FinishReason> parseFinishReason(std::string_view name);

// By the word on the gateway's stream: "content-filter", "error".
std::optional<FinishReason> parseFinishReasonEvent(std::string_view name);

}  // namespace tarv
