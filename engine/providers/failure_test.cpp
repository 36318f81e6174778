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

TEST(Failure, IsToldInOneSentence) {
  const std::string denied = "API access denied";
  const struct {
    int status;
    std::string body, expected;
  } cases[] = {
      {429, "", "HTTP 429"},
      {502, "Bad gateway", "HTTP 502: Bad gateway"},
      {407, "No.\r\nAsk\nsomebody.", "HTTP 407: No. Ask somebody."},
      {502, "<html>\n<head><TITLE>502 Bad Gateway</TITLE></head><body>nginx</body>", "HTTP 502: Bad Gateway"},
      {503, "<!DOCTYPE html><title lang=\"en\">Down &amp;\n out</title>", "HTTP 503: Down & out"},
      {500, "<html><body>Oops</body></html>", "HTTP 500"},
      {500, "<Error>Busy</Error>", "HTTP 500: <Error>Busy</Error>"},
      {400, R"({"error":{"code":"bad","message":"bad"}})", "API access denied · HTTP 400 · bad"},
      {404, R"({"error":{"type":"none","message":"No. Providers considered: a, b. Sorry"}})",
       "API access denied · HTTP 404 · Provider: a, b · none: No. Providers considered: a, b. Sorry"},
      {400, R"({"error":{"param":{"name":"p","message":"odd"}}})", "API access denied · HTTP 400 · p: odd"},
      {403,
       R"({"error":{"code":"forbidden","provider":"P","message":"It is scoped to Quorvel Ombrel Pass"}})",
       "API access denied · HTTP 403 · Provider: P · forbidden: It is scoped to Quorvel Ombrel Pass · This "
       "API key works "
       "only with Ombrel Pass models at standard speed. Choose one under Ombrel Pass in /models, or use a "
       "standard API "
       "key."},
  };
  for (const auto& c : cases) EXPECT_EQ(describeFailure(c.status, c.body, denied), c.expected);
  EXPECT_EQ(describeFailure(500, std::string(2000, 'x'), denied).size(), 1024u);
  EXPECT_FALSE(
      describeFailure(401, "key sk-ant-api03-abcdefghijklmnopqrstuvwxyz0123456789", "").contains("abcdefgh"));
}

}  // namespace
}  // namespace tarv::providers
