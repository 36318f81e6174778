// Whole calls against a scripted model, over all four wire forms: encoder, HTTP, decoder and driver.
#include <gtest/gtest.h>

#include <cstdlib>

#include "engine/base/files/files.h"
#include "engine/providers/account_probe.h"
#include "engine/providers/build_call.h"
#include "engine/providers/open_backend.h"
#include "tests/support/scripted_model.h"

namespace tarv::providers {
namespace {

using namespace std::chrono_literals;
using test::ScriptedModel;
using Clock = std::chrono::steady_clock;

constexpr std::string_view secret = "sk-secret-key-of-the-user";

ConfiguredProvider connection(const ScriptedModel& model, Protocol protocol) {
  ConfiguredProvider provider;
  provider.name = "local";
  provider.baseUrl = model.url();
  provider.protocol = protocol;
  provider.auth = ConnectionAuth::bearer;
  provider.authEnv = "LOCAL_KEY";
  return provider;
}

std::vector<std::shared_ptr<ProviderBackend>> allBackends(const ScriptedModel& model) {
  setenv("TARV_TEST_GATEWAY_CHAT_URL", (model.url() + "/v4/ai/language-model").c_str(), 1);
  std::vector<std::shared_ptr<ProviderBackend>> all;
  for (const auto protocol :
       {Protocol::openaiChatCompletions, Protocol::openaiResponses, Protocol::anthropicMessages}) {
    all.push_back(configuredBackend(connection(model, protocol), nullptr));
  }
  setenv("TARV_TEST_OPENAI_CODEX_RESPONSES_URL", (model.url() + "/codex/responses").c_str(), 1);
  setenv("TARV_TEST_XAI_GROK_RESPONSES_URL", (model.url() + "/v1/responses").c_str(), 1);
  setenv("TARV_TEST_GEMINI_BASE_URL", model.url().c_str(), 1);
  for (const auto kind :
       {ProviderKind::codex, ProviderKind::grok, ProviderKind::google, ProviderKind::gateway}) {
    all.push_back(*openBackend({kind, {}, {}}));
  }
  return all;
}

ModelCallRequest question(const ProviderBackend& backend, const std::string& text) {
  ModelCallRequest request;
  request.model = {backend.provider(), "scripted"};
  constexpr CredentialKind credentials[] = {
      CredentialKind::aiGatewayApiKey, CredentialKind::chatgptSubscription, CredentialKind::grokSubscription,
      CredentialKind::googleSubscription, CredentialKind::configured};
  request.credential = Credential{.kind = credentials[static_cast<int>(backend.provider().kind)],
                                  .secret = SecretString(secret),
                                  .accountId = "account"};
  request.instructions.push_back({.role = Role::system, .text = "Be brief."});
  request.messages.push_back({.role = Role::user, .text = text});
  request.tools = {{.name = "read", .description = "Reads"}, {.name = "list", .description = "Lists"}};
  return request;
}

ModelReply replyOf(ProviderBackend& backend, ModelCallRequest request) {
  CallFailureNote note;
  auto outcome = buildCallOutcome(backend, std::move(request), note);
  if (!outcome) throw std::runtime_error(std::string(errorName(outcome.error())));
  return std::get<ModelReply>(std::move(*outcome));
}

// A conversation with everything in it: reasoning, calls side by side, an image in a result, an answer.
TEST(Calls, AreAlikeOverEveryWireForm) {
  std::string streamed;
  for (int form = 0; form < 7; ++form) {
    ScriptedModel model({test::think("Hm.")
                             .say("Let me look.")
                             .call("read", R"({"path":"ä"})")
                             .call("list", "{}")
                             .usage(20, 7, 5),
                         test::say("It shows a cat.")});
    const auto backend = std::move(allBackends(model)[static_cast<std::size_t>(form)]);
    SCOPED_TRACE(form);
    ModelCallRequest request = question(*backend, "What is there?");
    std::string text, reasoning;
    request.onEvent = [&](const StreamEvent& event) {
      if (const auto* piece = std::get_if<stream::TextPiece>(&event)) text += piece->text;
      if (const auto* piece = std::get_if<stream::ReasoningPiece>(&event)) reasoning += piece->text;
    };
    const ModelReply reply = replyOf(*backend, request);
    EXPECT_EQ(reply.text, "Let me look.");
    EXPECT_EQ(text, reply.text);
    EXPECT_TRUE(reasoning.starts_with("Hm."));
    ASSERT_EQ(reply.calls.size(), 2u);
    EXPECT_EQ(reply.calls[0].name + reply.calls[0].arguments, R"(read{"path":"ä"})");
    EXPECT_EQ(reply.calls[1].name + reply.calls[1].arguments, "list{}");
    EXPECT_EQ(reply.finish, FinishReason::toolCalls);
    EXPECT_TRUE(reply.completed);
    EXPECT_EQ(reply.usage.input, 20u);
    EXPECT_EQ(reply.usage.output, 7u);
    EXPECT_EQ(reply.usage.cacheRead, 5u);

    ModelMessage answer{.role = Role::assistant, .text = reply.text, .calls = reply.calls};
    if (!reply.replay.empty()) answer.replay = ProviderReplay{request.model, reply.replay};
    request.messages.push_back(answer);
    ModelMessage picture{.role = Role::tool,
                         .text = "cat.png",
                         .callId = reply.calls[0].id,
                         .toolName = "read",
                         .hasToolResult = true};
    picture.resultImages.push_back({.base64 = std::string("aW1n"), .mediaType = "image/png"});
    request.messages.push_back(picture);
    request.messages.push_back({.role = Role::tool,
                                .text = "Denied",
                                .callId = reply.calls[1].id,
                                .toolName = "list",
                                .isError = true});
    EXPECT_EQ(replyOf(*backend, request).text, "It shows a cat.");

    const auto asked = model.request(1);
    EXPECT_EQ(asked.header("authorization"), "Bearer " + std::string(secret));
    EXPECT_EQ(asked.toolResult(), "Denied");
    EXPECT_TRUE(asked.body.contains("aW1n") && asked.body.contains("Be brief.")) << asked.body;
    EXPECT_EQ(asked.body.contains("Hm."), !reply.replay.empty()) << asked.body;
    EXPECT_EQ(model.connectionCount(), 1) << "the connection is kept between calls";
  }
}

TEST(Calls, TellRefusalsWithoutSecrets) {
  const struct {
    int status;
    std::string body;
    ProviderErrorKind kind;
  } cases[] = {
      {401, R"({"error":{"message":"bad key sk-secret-key-of-the-user"}})", ProviderErrorKind::unauthorized},
      {429, R"({"error":{"code":"slow_down"}})", ProviderErrorKind::rateLimited},
      {429, R"({"error":{"code":"insufficient_quota"}})", ProviderErrorKind::quotaExhausted},
      {500, "oops", ProviderErrorKind::serverError},
      {301, "", ProviderErrorKind::providerError},
  };
  const std::string traces = testing::TempDir() + "tarv-calls-test.log";
  log::reset();
  log::configure(traces, std::nullopt, false);
  for (const auto& c : cases) {
    ScriptedModel model({});
    model.otherwise(test::failure(c.status, c.body).header("Retry-After", "7"));
    for (const auto& backend : allBackends(model)) {
      if (backend->provider().kind == ProviderKind::google) continue;  // has words of its own
      CallFailureNote note;
      const auto outcome = buildCallOutcome(*backend, question(*backend, "Hi"), note);
      ASSERT_TRUE(outcome) << errorName(outcome.error());
      const auto& refusal = std::get<ProviderFailure>(*outcome);
      EXPECT_EQ(refusal.kind, c.kind) << c.body;
      EXPECT_EQ(refusal.status, c.status);
      EXPECT_EQ(refusal.retryAfterSeconds, 7u);
      EXPECT_FALSE(refusal.message.contains(secret));
      EXPECT_EQ(refusal.message.size(), c.body.size());
    }
  }
  log::reset();
  const auto traced = fs::readFile(fs::here, traces);
  EXPECT_TRUE(traced && traced->contains("provider_admitted") && !traced->contains(secret));
}

// What a server says reaches the user's screen, the session's file and the next request.
TEST(Calls, NoSecretComesBackInAnAnswer) {
  const std::string team = "team-of-the-user-12345";
  setenv("LOCAL_TEAM", team.c_str(), 1);
  for (const std::string& told : {std::string(secret), team}) {
    ScriptedModel model({test::think("For " + told).say("Hi."),
                         test::say("H").error("overloaded", "For " + told),
                         test::failure(400, "For " + told)});
    ConfiguredProvider provider = connection(model, Protocol::openaiChatCompletions);
    provider.headers = {{"X-Team", "LOCAL_TEAM"}};
    const auto backend = configuredBackend(provider, nullptr);
    const std::string replay = replyOf(*backend, question(*backend, "Hi")).replay;
    EXPECT_TRUE(replay.contains("For ") && !replay.contains(told)) << replay;
    for (int failure = 0; failure < 2; ++failure) {
      CallFailureNote note;
      const auto outcome = buildCallOutcome(*backend, question(*backend, "Hi"), note);
      const std::string& message = std::get<ProviderFailure>(*outcome).message;
      EXPECT_TRUE(message.contains("For ") && !message.contains(told)) << message;
    }
    EXPECT_EQ(model.request(0).header("X-Team"), team);
  }
}

// What holds for most models of a provider need not hold for each of them.
TEST(Calls, AModelThatCannotThinkIsAskedWithoutIt) {
  ScriptedModel model({test::failure(400, "Unsupported parameter: 'reasoning_effort'"), test::say("Hi."),
                       test::say("Again."), test::failure(400, "An effort was wasted")});
  ConfiguredProvider provider = connection(model, Protocol::openaiChatCompletions);
  provider.modelDefaults = ModelSpec{.reasoningEfforts = {{"low", {{"reasoning_effort", "\"low\""}}}}};
  const auto backend = configuredBackend(provider, nullptr);
  ModelCallRequest request = question(*backend, "Hi");
  request.options.effort = base::parseAutoOrName("low");
  EXPECT_EQ(replyOf(*backend, request).text, "Hi.");
  EXPECT_EQ(replyOf(*backend, request).text, "Again.");
  CallFailureNote note;
  EXPECT_TRUE(std::holds_alternative<ProviderFailure>(*buildCallOutcome(*backend, request, note)));
  EXPECT_TRUE(model.request(0).body.contains("reasoning_effort"));
  for (const int later : {1, 2, 3}) EXPECT_FALSE(model.request(later).body.contains("reasoning_effort"));
}

TEST(Calls, OllamaSaysHowMuchItRemembers) {
  ScriptedModel model({test::say("Hi.")});
  model.serve("/api/ps", R"({"models":[{"model":"scripted:latest","context_length":4096}]})");
  ConfiguredProvider provider = connection(model, Protocol::openaiChatCompletions);
  provider.name = "ollama-local";
  const auto backend = configuredBackend(provider, nullptr);
  EXPECT_FALSE(backend->loadedContext("scripted"));
  EXPECT_EQ(replyOf(*backend, question(*backend, "Hi")).text, "Hi.");
  EXPECT_EQ(backend->loadedContext("scripted"), 4096u);
}

TEST(Calls, KeysGoOnlyToWhomTheyAreFor) {
  using Kind = CredentialKind;
  const struct {
    std::optional<ConnectionAuth> auth;  // nothing: the gateway
    Kind kind;
    std::string key;
    Error error;
  } cases[] = {
      {ConnectionAuth::bearer, Kind::aiGatewayApiKey, "k", Error::ConfiguredProviderCredentialRequired},
      {ConnectionAuth::bearer, Kind::configured, "k\r\nX-A: b", Error::InvalidConfiguredProviderCredential},
      {ConnectionAuth::bearer, Kind::configured, "", Error::MissingConfiguredProviderCredential},
      {ConnectionAuth::none, Kind::configured, "k", Error::UnexpectedConfiguredProviderCredential},
      {std::nullopt, Kind::configured, "k", Error::ConfiguredCredentialCannotAuthorizeGateway},
      {std::nullopt, Kind::geminiApiKey, "k", Error::SubscriptionCredentialCannotAuthorizeGateway},
  };
  ScriptedModel model({});
  for (const auto& c : cases) {
    std::shared_ptr<ProviderBackend> backend = allBackends(model).back();
    if (c.auth) {
      ConfiguredProvider provider = connection(model, Protocol::openaiResponses);
      provider.auth = *c.auth;
      backend = configuredBackend(provider, nullptr);
    }
    ModelCallRequest request = question(*backend, "Hi");
    request.credential = Credential{.kind = c.kind, .secret = SecretString(c.key)};
    CallFailureNote note;
    const auto outcome = buildCallOutcome(*backend, request, note);
    EXPECT_EQ(outcome ? Error::None : outcome.error(), c.error);
  }
  EXPECT_TRUE(model.requests().empty());
}

// Variables can send the gateway's key to another address on this machine, and nowhere else.
TEST(Calls, TheGatewaysAddressIsCheckedBeforeItGetsAKey) {
  ScriptedModel refused({}), taken({test::say("Here.")});
  const auto backend = *openBackend({});
  const auto withUser = "http://me:pw@" + refused.url().substr(7) + "/v4/ai/language-model";
  setenv("TARV_TEST_GATEWAY_CHAT_URL", withUser.c_str(), 1);
  CallFailureNote note;
  EXPECT_EQ(buildCallOutcome(*backend, question(*backend, "Hi"), note).error(), Error::InvalidE2EGatewayUrl);
  unsetenv("TARV_TEST_GATEWAY_CHAT_URL");
  setenv("TARV_GATEWAY_CHAT_URL", withUser.c_str(), 1);
  setenv("TARV_GATEWAY_BASE_URL", taken.url().c_str(), 1);
  EXPECT_EQ(replyOf(*backend, question(*backend, "Hi")).text, "Here.");
  unsetenv("TARV_GATEWAY_CHAT_URL");
  unsetenv("TARV_GATEWAY_BASE_URL");
  EXPECT_TRUE(refused.requests().empty());
}

TEST(ModelList, IsFetchedOnlyWhereTheUserWantsIt) {
  setenv("LOCAL_KEY", "k", 1);
  for (const bool fetch : {false, true}) {
    ScriptedModel server({});
    server.serve("/models", R"({"data":[{"id":"m"},{"id":"m"},{"id":"a\nb"},{"id":5}]})");
    ConfiguredProvider provider = connection(server, Protocol::openaiResponses);
    provider.fetchModels = fetch;
    const auto list = configuredBackend(provider, nullptr)->listModels({});
    EXPECT_EQ(list->size(), fetch ? 1u : 0u);
    EXPECT_EQ(server.otherRequests().size(), fetch ? 1u : 0u);

    server.serve("/models", "[");
    std::string warning;
    const auto warn = [&](std::string_view text) { warning = text; };
    EXPECT_TRUE(configuredBackend(provider, nullptr)->listModels({.warn = warn}));
    EXPECT_EQ(warning.ends_with("the reply was not a model list; showing the models in settings"), fetch);
  }
}

TEST(Calls, AnthropicsKeysGoUnderTheirOwnName) {
  const std::string key = "sk-ant-api03-abcdefgh";
  setenv("LOCAL_KEY", key.c_str(), 1);
  ScriptedModel model({test::say("Hi.")});
  model.serve("/models", R"({"data":[{"id":"m"}]})");
  ConfiguredProvider provider = connection(model, Protocol::anthropicMessages);
  provider.fetchModels = true;
  const auto backend = configuredBackend(provider, nullptr);
  EXPECT_EQ(backend->listModels({})->size(), 1u);
  ModelCallRequest request = question(*backend, "Hi");
  request.credential->secret = SecretString(key);
  EXPECT_EQ(replyOf(*backend, request).text, "Hi.");
  for (const auto& sent : {model.otherRequests().at(0), model.request(0)}) {
    EXPECT_EQ(sent.header("x-api-key"), key);
    EXPECT_EQ(sent.header("Authorization"), "");
  }
}

TEST(Calls, GatewayTriesAgainWithinItsLimit) {
  ScriptedModel model({test::failure(503, "busy").header("Retry-After", "0"), test::say("Here.")});
  const auto backend = std::move(allBackends(model).back());
  ModelCallRequest request = question(*backend, "Hi");
  request.attempts = 2;
  int admissions = 0;
  request.admit = [&]() -> Result<> { return ++admissions, Result<>(); };
  const ModelReply reply = replyOf(*backend, request);
  EXPECT_EQ(reply.text, "Here.");
  EXPECT_TRUE(reply.recoveredAfterRetry);
  EXPECT_EQ(admissions, 1);
}

TEST(Calls, EndAtOnceWhenCancelled) {
  Clock::duration fastest = 1h;
  for (const auto& answer : {test::silence(), test::say("One").hang()}) {
    ScriptedModel model({});
    model.otherwise(answer);
    for (const auto& backend : allBackends(model)) {
      CancelSource source;
      ModelCallRequest request = question(*backend, "Hi");
      request.control.cancel = source.token();
      Clock::time_point asked;
      std::jthread user([&] {
        std::this_thread::sleep_for(50ms);
        asked = Clock::now();
        source.cancel();
      });
      CallFailureNote note;
      const auto outcome = buildCallOutcome(*backend, request, note);
      const auto ended = Clock::now();
      user.join();
      ASSERT_FALSE(outcome);
      EXPECT_EQ(outcome.error(), Error::Cancelled);
      fastest = std::min<Clock::duration>(fastest, ended - asked);
      EXPECT_LT(ended - asked, 2s);
    }
  }
  EXPECT_LT(fastest, 50ms);  // a busy machine holds some of them up
}

TEST(Calls, KeepTheLimitsOfTheConnection) {
  const struct {
    test::ModelAnswer answer;
    ConnectionTimeouts timeouts;
    Error error;
    std::optional<std::uint32_t> noted;
  } cases[] = {
      {test::silence(), {.firstResponseMs = 60}, Error::Timeout, 60},
      {test::say("One").hang(),
       {.firstResponseMs = 60000, .stallMs = 60},
       Error::StreamStalled,
       std::nullopt},
      // A server of one's own may take its time to begin, but not for ever.
      {test::silence(), {.stallMs = 60}, Error::Timeout, 60},
  };
  for (const auto& c : cases) {
    ScriptedModel model({c.answer});
    ConfiguredProvider provider = connection(model, Protocol::openaiResponses);
    provider.timeouts = c.timeouts;
    const auto backend = configuredBackend(provider, nullptr);
    CallFailureNote note;
    const auto outcome = buildCallOutcome(*backend, question(*backend, "Hi"), note);
    ASSERT_FALSE(outcome);
    EXPECT_EQ(outcome.error(), c.error);
    EXPECT_EQ(note.firstResponseTimeoutMs, c.noted);
    EXPECT_TRUE(note.requestSent && note.transport);
  }
}

TEST(AccountProbe, AsksAsTheAccountsProviderWants) {
  ScriptedModel server({});
  server.serve("/me", "{}", 401);
  const AccountProbe probe{.url = server.url() + "/me",
                           .token = SecretString(secret),
                           .kind = AccountKind::chatgpt,
                           .accountId = "a"};
  EXPECT_EQ(probeAccount(probe, {})->head.status, 401);
  const auto asked = server.otherRequests().front();
  EXPECT_EQ(asked.header("chatgpt-account-id") + asked.header("originator"), "atarv");
  server.serve("/me", std::string((1 << 20) + 1, 'x'));
  EXPECT_EQ(probeAccount(probe, {}).error(), Error::UsageResponseTooLarge);
}

class Recorder : public ModelCallObserver {
 public:
  void onModelCall(const ModelCallEvent& event) override {
    constexpr std::string_view kinds[] = {"started", "admitted", "output", "ended"};
    seen += std::to_string(event.call) + std::string(kinds[static_cast<int>(event.kind)]) +
            std::string(event.failure) + " ";
  }
  std::string seen;
};

TEST(Calls, ReportThemselves) {
  ScriptedModel model({test::say("a").say("b"), test::failure(429, "")});
  const auto backend = configuredBackend(connection(model, Protocol::openaiChatCompletions), nullptr);
  Recorder recorder;
  ModelCallRequest request = question(*backend, "Hi");
  request.observer = &recorder;
  CallFailureNote note;
  ASSERT_TRUE(buildCallOutcome(*backend, request, note));
  ASSERT_TRUE(buildCallOutcome(*backend, request, note));
  request.messages.push_back({.role = Role::system, .text = "late"});
  EXPECT_EQ(buildCallOutcome(*backend, request, note).error(), Error::InvalidProviderPrompt);
  EXPECT_EQ(recorder.seen,
            "0started 0admitted 0output 0ended 1started 1admitted 1endedrate_limited "
            "2started 2endedInvalidProviderPrompt ");
}

}  // namespace
}  // namespace tarv::providers
