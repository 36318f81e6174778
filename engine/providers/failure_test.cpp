#include "engine/providers/failure.h"

#include <gtest/gtest.h>

#include "engine/providers/error_words.h"

namespace tarv::providers {
namespace {

TEST(Failure, KeepsNoSecretInItsDetails) {
  const Secrets secrets = {"long-key", "a\"b-secret", "x", "404"};
  const std::pair<std::string, std::string> cases[] = {
      {"plain long-key", "plain ********"},
      {"{ \"m\" : \"long-key a\\\"b-secret\\u0020é\" }", "{\"m\":\"******** *********** é\"}"},
      {"{broken long-key", "{broken ********"},
      {R"({"code":404,"m":"max"})", R"({"code":404,"m":"max"})"},
      {std::string(65536, 'x') + "long-key", std::string(65536, 'x')},
  };
  for (const auto& [body, details] : cases) EXPECT_EQ(readFailure(400, body, secrets).message, details);
}

// As the servers word them.
TEST(Failure, TellsWhatAProviderMeans) {
  using enum ProviderErrorKind;
  const struct {
    int status;  // 0: inside a stream
    std::string body;
    ProviderErrorKind kind;
    bool tooLong = false;
  } cases[] = {
      {429, R"({"error":{"message":"Slow down"}})", rateLimited},
      {429, R"({"error":{"code":"credits","type":"insufficient_quota"}})", quotaExhausted},
      {402, R"({"error":{"message":"Insufficient Balance","code":"invalid_request_error"}})", quotaExhausted},
      {400,
       R"({"type":"error","error":{"type":"invalid_request_error","message":"Your credit balance is too low"}})",
       quotaExhausted},
      {429, R"({"error":{"message":"Rate limit exceeded: free-models-per-day","code":429}})", quotaExhausted},
      {429,
       R"([{"error":{"code":429,"message":"Quota exceeded, limit: 0, model: gemini","status":"RESOURCE_EXHAUSTED"}}])",
       quotaExhausted},
      {400,
       R"([{"error":{"code":400,"message":"API key not valid. Please pass one.","status":"INVALID_ARGUMENT"}}])",
       unauthorized},
      {429, R"({"error":{"message":"Request too large for gpt on tokens per min: 9"}})", rateLimited, true},
      {400, R"({"error":{"type":"exceed_context_size_error","message":"the request exceeds it"}})",
       invalidRequest, true},
      {400, "PROMPT IS TOO LONG: 9", invalidRequest, true},
      {500, R"({"error":{"message":"input length and `max_tokens` exceed context limit: 9 + 9 > 9"}})",
       serverError, true},
      {413, "", requestTooLarge, true},
      {429, "prompt is too long", rateLimited},
      {502, "<html>", badGateway},
      {404, "", providerError},
      {0, R"({"error":{"code":503}})", unavailable},
      {0, R"({"error":{"code":"400"}})", invalidRequest},
      {0, R"({"error":{"code":null,"type":"rate_limit_error"}})", rateLimited},
      {0, R"({"error":{"code":"context_length_exceeded"}})", invalidRequest, true},
      {0, R"({"error":"It broke"})", serverError},
      {200, R"({"base_resp":{"status_code":1008,"status_msg":"insufficient balance"}})", quotaExhausted},
      {200, R"({"error":{"message":"User not found.","code":401}})", unauthorized},
      {200, R"({"error":{"message":"Slow down","code":429}})", rateLimited},
  };
  for (const auto& c : cases) {
    const auto failure = readFailure(c.status ? std::optional(c.status) : std::nullopt, c.body, {});
    EXPECT_EQ(errorKindName(failure.kind), errorKindName(c.kind)) << c.body;
    EXPECT_EQ(isContextOverflow(failure), c.tooLong) << c.body;
  }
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
  EXPECT_EQ(classifyHttpFailure(readFailure({}, R"({"error":{"code":425}})", {})).kind, dropped);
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
      {400, R"([{"error":{"code":400,"message":"Odd","status":"INVALID_ARGUMENT"}}])",
       "API access denied · HTTP 400 · INVALID_ARGUMENT: Odd"},
      {400, R"({"error":{"code":"","message":"max_tokens too large"}})",
       "API access denied · HTTP 400 · max_tokens too large"},
      {422, R"({"detail":[{"msg":"Field required","input":{"messages":[]}}]})",
       "API access denied · HTTP 422 · Field required"},
      {400,
       R"({"error":{"message":"Provider returned error","code":400,"metadata":{"provider_name":"P","raw":"{\"error\":{\"message\":\"No tools\"}}"}}})",
       "API access denied · HTTP 400 · Provider: P · No tools"},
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
