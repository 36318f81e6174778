/*
 * Adds up token counts, writes them as JSON in the shape that each reader wants, and turns finish
 * reasons into words and back. An absent count is kept apart from zero: adding skips it, and
 * writing gives null or no key, depending on the form. The two word tables are indexed by the
 * value of FinishReason, so both must keep the order of the enum.
 */
#include "engine/conversation/usage.h"

namespace tarv {
namespace {

using Names = std::array<std::string_view, 6>;
constexpr Names names = {"stop", "length", "content_filter", "tool_calls", "provider_error", "other"};
constexpr Names eventNames = {"stop", "length", "content-filter", "tool-calls", "error", "other"};

std::optional<FinishReason> find(const Names& all, std::string_view name) {
  auto found = std::ranges::find(all, name);
  if (found == all.end()) return std::nullopt;
  // The place in the table is the enum's value: "tool_calls" stands at 3, which is
  // FinishReason::toolCalls.
  return static_cast<FinishReason>(found - all.begin());
}

void addCount(std::optional<std::uint64_t>& total, const std::optional<std::uint64_t>& part) {
  if (!part) return;
  std::uint64_t sum = 0;
  // An absent total starts from 0, so absent plus 7 gives 7.
  total = __builtin_add_overflow(total.value_or(0), *part, &sum) ? UINT64_MAX : sum;
}

}  // namespace

void TokenUsage::add(const TokenUsage& part) {
  addCount(input, part.input);
  addCount(output, part.output);
  addCount(cacheRead, part.cacheRead);
  addCount(cacheWrite, part.cacheWrite);
  addCount(reasoning, part.reasoning);
}

void writeUsage(json::JsonWriter& out, const TokenUsage& usage, UsageForm form) {
  struct Count {
    std::string_view snakeCase, camelCase, prompt;
    const std::optional<std::uint64_t>& value;
    bool always, never;  // in the ask form
  };
  const Count counts[] = {
      {"input_tokens", "inputTokens", "inputTokens", usage.input, true, false},
      {"output_tokens", "outputTokens", "outputTokens", usage.output, true, false},
      {"cache_read_tokens", "cacheReadTokens", "cachedReadTokens", usage.cacheRead, false, false},
      {"cache_write_tokens", "cacheWriteTokens", "cachedWriteTokens", usage.cacheWrite, false, false},
      {"reasoning_tokens", "reasoningTokens", "thoughtTokens", usage.reasoning, false, true}};
  out.beginObject();
  // A total is written only when both of its parts are known.
  if (form == UsageForm::prompt && usage.input && usage.output)
    out.member("totalTokens", *usage.input + *usage.output);
  for (const Count& count : counts) {
    if (form == UsageForm::ask && count.never) continue;
    // In the ask form an absent output becomes null, but an absent cacheRead gets no key; the
    // prompt form has no nulls at all.
    const bool withNull = form == UsageForm::ask ? count.always : form != UsageForm::prompt;
    const std::string_view name = form == UsageForm::prompt     ? count.prompt
                                  : form == UsageForm::runEvent ? count.camelCase
                                                                : count.snakeCase;
    if (count.value)
      out.member(name, *count.value);
    else if (withNull)
      out.key(name).null();
  }
  out.endObject();
}

std::string_view finishReasonName(FinishReason reason) {
  return names.at(static_cast<std::size_t>(reason));
}
std::optional<FinishReason> parseFinishReason(std::string_view name) {
  return find(names, name);
}

std::optional<FinishReason> parseFinishReasonEvent(std::string_view name) {
  return find(eventNames, name);
}

}  // namespace tarv
