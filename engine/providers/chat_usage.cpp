#include "engine/providers/chat_usage.h"

namespace tarv::openaiChat {
namespace {

Result<std::optional<std::uint64_t>> readCount(json::Field value) {
  if (!value.given()) return std::nullopt;
  const auto count = value.count();
  if (!count) return fail(Error::InvalidChunk);
  return count;
}

std::optional<std::uint64_t> nestedCount(json::Field details, std::string_view name,
                                         std::optional<std::uint64_t> bound) {
  const auto count = details[name].count();
  return count && bound && *count <= *bound ? count : std::nullopt;
}

}  // namespace

Result<> ChatUsage::read(json::Field usage, bool settles) {
  if (!usage.is(json::Kind::object)) return fail(Error::InvalidChunk);
  const auto prompt = TRY(readCount(usage["prompt_tokens"]));
  auto completion = TRY(readCount(usage["completion_tokens"]));
  const auto total = TRY(readCount(usage["total_tokens"]));
  // Some servers count the reasoning only in the total.
  std::optional<std::uint64_t> hidden;
  if (prompt && completion && total && *total > *prompt + *completion) {
    hidden = *total - *prompt - *completion;
    completion = *total - *prompt;
  }
  const Count newPrompt{prompt ? prompt : prompt_.value, prompt_.settled || (settles && prompt)};
  const Count newCompletion{completion ? completion : completion_.value,
                            completion_.settled || (settles && completion)};
  const Count newTotal{total ? total : total_.value, total_.settled || (settles && total)};

  if (newTotal.value) {
    const std::uint64_t sum = newPrompt.value.value_or(0) + newCompletion.value.value_or(0);
    const bool totalFinal = total || newTotal.settled;
    const bool partsFinal = (newPrompt.settled && newCompletion.settled) || (prompt && completion);
    if ((totalFinal && *newTotal.value < sum) ||
        (partsFinal && (totalFinal ? *newTotal.value != sum : *newTotal.value > sum))) {
      return fail(Error::InvalidChunk);
    }
  }
  for (const auto& [before, after] :
       {std::pair{&prompt_, &newPrompt}, {&completion_, &newCompletion}, {&total_, &newTotal}}) {
    if (before->value &&
        (*after->value < *before->value || (before->settled && *after->value != *before->value))) {
      return fail(Error::ConflictingIdentity);
    }
  }
  prompt_ = newPrompt;
  completion_ = newCompletion;
  total_ = newTotal;
  if (const auto cached = nestedCount(usage["prompt_tokens_details"], "cached_tokens", prompt_.value))
    cached_ = cached;
  const auto reasoning =
      nestedCount(usage["completion_tokens_details"], "reasoning_tokens", completion_.value);
  if (reasoning || hidden) reasoningTokens_ = reasoning ? reasoning : hidden;
  return {};
}

TokenUsage ChatUsage::counts() const {
  return {.input = prompt_.value,
          .output = completion_.value,
          .cacheRead = cached_,
          .reasoning = reasoningTokens_};
}

}  // namespace tarv::openaiChat
