// What Google's refusals, lists and plans mean.
#include <gtest/gtest.h>

#include "engine/providers/failure.h"
#include "engine/providers/gemini.h"
#include "engine/providers/gemini_backend.h"
#include "engine/providers/gemini_failure.h"
#include "engine/providers/gemini_plan.h"
#include "tests/support/scripted_model.h"

namespace tarv::gemini {
namespace {

using namespace std::chrono_literals;

std::string error(const std::string& message, const std::string& details = "") {
  return R"({"error":{"message":")" + message + R"(","details":[)" + details + "]}}";
}

std::string detail(const std::string& type, const std::string& members) {
  return R"({"@type":"type.googleapis.com/google.rpc.)" + type + "\"," + members + "}";
}

// The kind, the seconds to wait and the beginning of the message.
std::string described(int status, const std::string& body, bool plan) {
  ProviderFailure refusal{.status = status, .message = body};
  describeRefusal(refusal, plan);
  std::string out(providers::errorKindName(refusal.kind));
  if (refusal.retryAfterSeconds) out += " " + std::to_string(*refusal.retryAfterSeconds) + "s";
  if (refusal.allowanceExhausted) out += " used up";
  if (refusal.needsAnotherKey) out += " other key";
  return out + ": " + refusal.message.substr(0, 66);
}

TEST(GeminiFailure, SaysWhatToDo) {
  const std::string badKey = error("x", detail("ErrorInfo", R"("reason":"API_KEY_INVALID")"));
  const auto quota = [](const std::string& id, const std::string& wait, const std::string& more = "") {
    return error("", detail("QuotaFailure", R"("violations":[{"quotaId":")" + id + "\"" + more + "}]") + "," +
                         detail("RetryInfo", R"("retryDelay":")" + wait + "\""));
  };
  const struct {
    int status;
    bool plan;
    std::string body;
    std::string expected;
  } cases[] = {
      {400, false, badKey,
       "forbidden other key: Google refused this Gemini API key. Paste a valid key: tarv login "},
      {400, true, badKey,
       "forbidden other key: Your Google account needs an active Google AI Ultra subscription t"},
      {400, false, error("User Location Is NOT Supported for this"),
       "invalid_request: Gemini API is not available in your current location."},
      {400, false, error("The input token count (9) exceeds the maximum number of tokens allowed (8)."),
       "invalid_request: Gemini request exceeds the context window."},
      {400, false, "no json", "invalid_request: Gemini request failed (HTTP 400)."},
      {401, false, error("Bad key"), "unauthorized: Google refused this Gemini API key (HTTP 401). Bad key"},
      {401, true, "", "unauthorized: Google authentication failed. Sign in with Google again."},
      {403, true, error("x", detail("ErrorInfo", R"("reason":"ACCESS_TOKEN_SCOPE_INSUFFICIENT")")),
       "forbidden: Sign in with Google again."},
      {404, false, "", "provider_error: Gemini endpoint or project is not allowlisted (HTTP 404)."},
      {404, false, error("models/gemini-9 is not found"),
       "provider_error: This Gemini model is not available (HTTP 404). models/gemini-9 is "},
      {429, false, "", "rate_limited 15s: Rate limited by Gemini; retry in 15 s."},
      {429, false, quota("PerMinute", "12.01s"), "rate_limited 13s: Rate limited by Gemini; retry in 13 s."},
      {429, true, quota("PerMonth", "7200s"),
       "quota_exhausted 7200s used up: Monthly Google AI Ultra plan allowance used up; resets in 2 h. All"},
      {429, false, quota("PerDay", "90000s", R"(,"quotaDimensions":{"model":"gemini-y"})"),
       "quota_exhausted 90000s used up: Daily limit reached for gemini-y; resets in 1 d 1 h. Switch models"},
      {429, false, quota("PerDay", "5s", R"(,"quotaValue":"0")"),
       "invalid_request: This Gemini model is unavailable on this route. Switch to a suppor"},
      {429, false, error("Rate limit exceeded for model gemini-x (limit: 0 requests per day)"),
       "invalid_request: Gemini model gemini-x is unavailable on this route. Switch to a su"},
      {429, true, error("You have reached your monthly allowance for Gemini"),
       "quota_exhausted used up: Monthly Google AI Ultra plan allowance used up. All Gemini models "},
      {503, true, "", "unavailable: Gemini service error (HTTP 503); please retry."},
      {413, false, "", "request_too_large: Gemini request failed (HTTP 413)."},
  };
  for (const auto& c : cases) EXPECT_EQ(described(c.status, c.body, c.plan), c.expected);
}

TEST(GeminiPlan, IsLeftAloneWhileItIsUsedUp) {
  PlanPause pause;
  const PlanPause::Time now{};
  EXPECT_TRUE(pause.ask(false, now).send);
  pause.begin(3600, now);
  EXPECT_EQ(pause.ask(false, now + 1min).resetAfterSeconds, 3540u);
  EXPECT_TRUE(pause.ask(true, now + 1min).send) << "the user may have changed the plan";
  EXPECT_TRUE(pause.ask(false, now + 5min).send) << "one finds out";
  EXPECT_FALSE(pause.ask(false, now + 6min).send);
  EXPECT_TRUE(pause.ask(false, now + 1h).send);
  pause.begin({}, now);
  EXPECT_FALSE(pause.ask(false, now + 1min).send);
  pause.end();
  EXPECT_TRUE(pause.ask(false, now + 1min).send);
}

std::string ids(const std::vector<ModelEntry>& models) {
  std::string out;
  for (const ModelEntry& model : models) out += model.id + " ";
  return out;
}

TEST(GeminiModels, AreThoseThatTalk) {
  const std::string builtin = "gemini-4-hydrogen gemini-4-neon gemini-4-carbon gemini-3.5-flash-lite ";
  test::ScriptedModel server({});
  setenv("TARV_TEST_GEMINI_BASE_URL", (server.url() + "//").c_str(), 1);
  const auto backend = makeBackend();
  const Credential key{.kind = CredentialKind::geminiApiKey, .secret = SecretString("a key")};
  EXPECT_EQ(ids(*backend->listModels({})), builtin);
  EXPECT_TRUE(server.otherRequests().empty());

  const auto model = [](const std::string& id, const std::string& more = "") {
    return R"({"name":"models/)" + id + R"(","supportedGenerationMethods":["generateContent"])" + more + "}";
  };
  server.serve("/v1beta/models",
               R"({"models":[)" + model("gemini-4-carbon") + "," + model("gemini-4-neon") + "," +
                   model("gemini-4-neon") + "," + model("Gemini-Pro") + "," + model("gemini-2.5-pro") + "," +
                   model("gemini-x-embedding-1") + R"(,{"name":"models/gemini-z"},)" +
                   model("gemini-5", R"(,"displayName":"  Five ","outputTokenLimit":0)") + "]}");
  const auto listed = backend->listModels({.credential = key});
  ASSERT_TRUE(listed);
  EXPECT_EQ(ids(*listed), "gemini-4-neon gemini-4-carbon gemini-5 ");
  EXPECT_EQ(listed->back().name, "Five");
  EXPECT_EQ(listed->back().maxOutputTokens, 65536u);
  EXPECT_EQ(server.otherRequests()[0].header("x-goog-api-key"), "a key");

  server.serve("/v1beta/models", R"({"error":{"details":[{"reason":"API_KEY_INVALID"}]}})", 400);
  EXPECT_EQ(ids(*backend->listModels({.credential = key})), builtin);
  EXPECT_EQ(requestModels(key, {}).error().reason, CatalogFailureReason::authentication);
  unsetenv("TARV_TEST_GEMINI_BASE_URL");
}

}  // namespace
}  // namespace tarv::gemini
