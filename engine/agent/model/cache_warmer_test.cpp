/*
 * Checks against a scripted model that a gateway request is repeated before the cache expires,
 * with an output limit of one token, and that nothing is repeated once the next request is
 * announced. The fixture builds the warmer, and the tests call onRequest and start by hand and
 * count what reaches the model.
 */
#include "engine/agent/model/cache_warmer.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "engine/base/system/clock.h"
#include "engine/providers/gateway_backend.h"
#include "tests/support/scripted_model.h"

namespace tarv {
namespace {

using testing::HasSubstr;

// The cache lives for half a second.
class CacheWarmerTest : public testing::Test {
 protected:
  // The lifetime is a const member of the warmer, so its variable has to be set before emplace.
  CacheWarmerTest() {
    setenv("TARV_TEST_CACHE_WARMING_TTL_MS", "500", 1);
    setenv("TARV_TEST_GATEWAY_CHAT_URL", (model.url() + "/v4/ai/language-model").c_str(), 1);
    warmer.emplace();
    warmer->use(gateway::makeBackend());
    request.model = {{.kind = ProviderKind::gateway}, "anthropic/scripted"};
    request.messages.push_back({.role = Role::user, .text = "Hello"});
    request.credential = Credential{.kind = CredentialKind::tarvLogin, .secret = SecretString("key")};
  }
  ~CacheWarmerTest() override { unsetenv("TARV_TEST_CACHE_WARMING_TTL_MS"); }

  // Returns early once `wanted` requests are there; the count is that of the whole test, not of
  // this wait.
  std::size_t sentWithin(std::int64_t milliseconds, std::size_t wanted) {
    for (; milliseconds > 0 && model.requests().size() < wanted; milliseconds -= 20) clock::sleepMs(20);
    return model.requests().size();
  }

  test::ScriptedModel model{{}};
  std::optional<CacheWarmer> warmer;
  ModelCallRequest request;
};

TEST_F(CacheWarmerTest, RepeatsTheRequestBeforeTheCacheExpires) {
  model.otherwise(test::say("x").usage(100, 1, 0));
  // A busy machine may miss the moment; then it is too late to save anything.
  for (int tries = 0; tries < 40 && model.requests().empty(); ++tries) {
    ASSERT_TRUE(warmer->onRequest(request));
    warmer->start(request, clock::nowMs());
    sentWithin(600, 1);
  }
  ASSERT_FALSE(model.requests().empty());
  EXPECT_THAT(model.request(0).body, HasSubstr(R"("maxOutputTokens":1)"));
  // 99 is out of reach, so this waits its full time.
  const std::size_t sent = sentWithin(600, 99);  // one of an earlier try may have come late
  EXPECT_EQ(sentWithin(1000, sent + 1), sent) << "the cache had nothing left";
}

TEST_F(CacheWarmerTest, StopsWhenTheConversationGoesOn) {
  warmer->start(request, clock::nowMs());
  EXPECT_TRUE(warmer->onRequest(request));
  // Twice the lifetime, so a repeat would have shown.
  EXPECT_EQ(sentWithin(1000, 1), 0u);
  request.model.model = "openai/scripted";
  EXPECT_FALSE(warmer->onRequest(request));
}

}  // namespace
}  // namespace tarv
