#include "engine/providers/failure.h"

#include <gtest/gtest.h>

namespace tarv::providers {
namespace {

TEST(Failure, KeepsNoSecretInItsDetails) {
  const Secrets secrets = {"key", "a\"b", ""};
  const std::string deep = std::string(65, '[') + std::string(65, ']');
  const std::pair<std::string, std::string> cases[] = {
      {"plain key", "plain ***"},
      {"{ \"m\" : \"kekey a\\\"b\\u0020é\" }", "{\"m\":\"ke*** **** é\"}"},
      {"{broken", "Provider error details could not be decoded"},
      {deep, "Provider error details exceeded the nesting limit"},
      {std::string(65537, 'x'), "Provider error details exceeded the local limit"},
  };
  for (const auto& [body, details] : cases) EXPECT_EQ(captureErrorDetails(body, secrets), details);
}

TEST(Failure, TellsWhatAProviderMeans) {
  const struct {
    std::string body;
    std::string_view code;
  } codes[] = {
      {R"({"error":{"code":7,"type":"insufficient_quota"}})", "insufficient_quota"},
      {R"({"error":{"type":"error","error":{"type":"insufficient_quota"}}})", "insufficient_quota"},
      {R"({"error":{"type":"AI_APICallError","error":{"code":"insufficient_quota"}}})", "insufficient_quota"},
      {R"({"providerError":{"code":"insufficient_quota"}})", "insufficient_quota"},
      {R"({"code":"own","error":{"code":"insufficient_quota"}})", "own"},
      {R"({"error":{"code":"","type":"error"}})", ""},
      {"<html>", ""},
  };
  for (const auto& c : codes) {
    const auto kind =
        c.code == "insufficient_quota" ? ProviderErrorKind::quotaExhausted : ProviderErrorKind::rateLimited;
    EXPECT_EQ(classifyErrorBody(ProviderErrorKind::rateLimited, c.body), kind) << c.body;
    EXPECT_EQ(classifyErrorBody(ProviderErrorKind::invalidRequest, c.body),
              ProviderErrorKind::invalidRequest);
  }
  EXPECT_TRUE(
      isContextOverflow({.kind = ProviderErrorKind::invalidRequest, .message = "PROMPT IS TOO LONG: 9"}));
  EXPECT_FALSE(isContextOverflow({.kind = ProviderErrorKind::rateLimited, .message = "prompt is too long"}));
  EXPECT_TRUE(isQuotaBody(R"({"error":{"code":1,"type":"credit_card_required"}})"));
  EXPECT_FALSE(isQuotaBody(R"({"error":"insufficient_quota"})"));
}

TEST(Failure, SaysWhetherToAskAgain) {
  using enum RetryClass;
  const std::tuple<int, std::uint64_t, RetryClass, std::uint32_t> cases[] = {
      {503, 30, server, 30000}, {501, 30, rejected, 0},
      {429, 0, rateLimited, 0}, {429, 5000000, rateLimited, 4294967295},
      {401, 5, signIn, 0},      {408, 5, dropped, 0},
      {404, 5, rejected, 0}};
  for (const auto& [status, after, kind, delay] : cases) {
    const RetryDecision decision = classifyHttpStatus(status, after);
    EXPECT_EQ(decision.kind, kind) << status;
    EXPECT_EQ(decision.delayMs.value_or(0), delay) << status;
  }
  EXPECT_EQ(classifyHttpFailure({.kind = ProviderErrorKind::quotaExhausted, .status = 429}).kind, rejected);
  EXPECT_EQ(classifyHttpFailure({.kind = ProviderErrorKind::gatewayTimeout}).kind, server);
}

}  // namespace
}  // namespace tarv::providers
