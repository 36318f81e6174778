/*
 * Checks how counts are added and which keys and nulls each form writes.
 */
#include "engine/conversation/usage.h"

#include <gtest/gtest.h>

namespace tarv {
namespace {

TEST(TokenUsage, addsWhatIsKnown) {
  // Adding 5 to UINT64_MAX - 1 does not fit, so output stops at the maximum. Input stays 10
  // because the part has none, and reasoning begins at 7.
  TokenUsage total{.input = 10, .output = UINT64_MAX - 1};
  total.add({.output = 5, .reasoning = 7});
  EXPECT_EQ(total, (TokenUsage{.input = 10, .output = UINT64_MAX, .reasoning = 7}));
}

TEST(TokenUsage, isWrittenAsEachReaderExpects) {
  auto written = [](const TokenUsage& usage, UsageForm form) {
    std::string text;
    json::JsonWriter writer(text);
    writeUsage(writer, usage, form);
    return text;
  };
  // Output and cacheWrite are absent, which shows where the forms write null and where they leave
  // the key out. For want of output, the prompt form has no totalTokens either.
  const TokenUsage usage{.input = 12, .cacheRead = 4, .reasoning = 7};
  EXPECT_EQ(written(usage, UsageForm::log),
            R"({"input_tokens":12,"output_tokens":null,"cache_read_tokens":4,"cache_write_tokens":null,)"
            R"("reasoning_tokens":7})");
  EXPECT_EQ(written(usage, UsageForm::ask),
            R"({"input_tokens":12,"output_tokens":null,"cache_read_tokens":4})");
  EXPECT_EQ(written(usage, UsageForm::prompt),
            R"({"inputTokens":12,"cachedReadTokens":4,"thoughtTokens":7})");
  EXPECT_EQ(written(usage, UsageForm::runEvent),
            R"({"inputTokens":12,"outputTokens":null,"cacheReadTokens":4,"cacheWriteTokens":null,)"
            R"("reasoningTokens":7})");
  EXPECT_EQ(written({}, UsageForm::prompt), "{}");
}

}  // namespace
}  // namespace tarv
