// Which models the subscriptions offer, and with what they are asked.
#include "engine/providers/subscriptions.h"

#include <gtest/gtest.h>

#include "tests/support/scripted_model.h"

namespace tarv {
namespace {

// Flattens a list into one string, so that a single comparison covers order, ids, windows, efforts
// and flags. A model with neither flag ends in a bare "; ", as in "odd 0; ".
std::string described(const std::vector<ModelEntry>& models) {
  std::string out;
  for (const ModelEntry& model : models) {
    out += model.id + " " + std::to_string(model.contextWindow);
    for (const ReasoningEffort& effort : model.reasoningEfforts) out += " " + effort.name;
    out += std::string(model.supports.vision ? " sees" : "") + (model.supports.fast ? " fast; " : "; ");
  }
  return out;
}

// One entry that tarv can't read must not hide the rest.
TEST(Subscriptions, ListTheirModels) {
  // Of six elements two may come through. The others fail one by one: hidden by its visibility,
  // chat-only by supported_in_api, "bad id" by its blank, and 7 because it is no object. The last
  // one is kept although its window of -1 is unusable, and shows 0 instead.
  const auto codex = codex::parseModelList(R"({"models":[
      {"slug":"gpt-7","visibility":"list","supported_in_api":true,"context_window":272000,
       "supported_reasoning_levels":[{"effort":"low"},{"effort":"high"}],"input_modalities":["text","image"],
       "additional_speed_tiers":["fast"]},
      {"slug":"hidden","visibility":"hide","supported_in_api":true},
      {"slug":"chat-only","visibility":"list","supported_in_api":false},
      {"slug":"bad id","visibility":"list","supported_in_api":true}, 7,
      {"slug":"odd","visibility":"list","supported_in_api":true,"context_window":-1}]})");
  EXPECT_EQ(described(codex.value()), "gpt-7 272000 low high sees fast; odd 0; ");
  // Valid JSON without the array is an error, not an empty list.
  EXPECT_EQ(codex::parseModelList("{}").error(), Error::InvalidCodexModelCatalog);

  const std::string grok = R"({"data":[
      {"model":"grok-5","api_backend":"responses","context_window":256000,"supports_reasoning_effort":true,
       "reasoning_efforts":[{"value":"high"}]},
      {"model":"old","api_backend":"chat"}]})";
  // The same catalog is read twice. Without the second list nothing says that grok-5 takes images,
  // so "sees" is missing; with it the word appears and the rest stays the same. The entry with the
  // chat backend is left out both times.
  EXPECT_EQ(described(*grok::parseModelList(grok, "")), "grok-5 256000 high fast; ");
  EXPECT_EQ(described(*grok::parseModelList(
                grok, R"({"models":[{"id":"grok-5","input_modalities":["text","image"]}]})")),
            "grok-5 256000 high sees fast; ");
}

TEST(Subscriptions, AreAskedInTheUsersName) {
  // Two answers are enough for four asks, since the two with a wrong credential must fail before
  // they reach the server.
  test::ScriptedModel server({test::say("a"), test::say("b")});
  setenv("TARV_TEST_OPENAI_CODEX_RESPONSES_URL", (server.url() + "/codex/responses").c_str(), 1);
  setenv("TARV_TEST_XAI_GROK_RESPONSES_URL", (server.url() + "/v1/responses").c_str(), 1);
  // Carries a query of its own, to show further down that the client version is added to it and
  // doesn't replace it.
  setenv("TARV_TEST_OPENAI_CODEX_MODELS_URL", (server.url() + "/codex/models?a=b").c_str(), 1);
  ModelCallRequest request;
  request.model.model = "m";
  request.sessionId = "s-1";
  // The backend asks for admission just before it sends; this one lets every call through.
  request.admit = [] { return Result<>(); };
  request.messages.push_back({.role = Role::user, .text = "hi"});
  CallFailureNote note;
  const auto ask = [&](ProviderBackend& backend, CredentialKind kind) {
    // Overwrites the credential in the shared request, so the last ask decides which one the model
    // listing below uses.
    request.credential = Credential{.kind = kind, .secret = SecretString("token"), .accountId = "account"};
    const auto outcome = backend.call(request, note);
    return outcome ? Error::None : outcome.error();
  };
  const auto codex = codex::makeBackend();
  const auto grok = grok::makeBackend();
  // Each backend refuses a credential of another kind in its check, with an error of its own.
  EXPECT_EQ(ask(*codex, CredentialKind::grokSubscription), Error::CodexSubscriptionCredentialRequired);
  EXPECT_EQ(ask(*grok, CredentialKind::storedKey), Error::GrokSubscriptionCredentialRequired);
  EXPECT_EQ(ask(*grok, CredentialKind::grokSubscription), Error::None);
  EXPECT_EQ(ask(*codex, CredentialKind::chatgptSubscription), Error::None);
  const std::pair<const char*, const char*> grokHeaders[] = {{"Authorization", "Bearer token"},
                                                             {"X-XAI-Token-Auth", "xai-grok-cli"},
                                                             {"x-grok-model-override", "m"},
                                                             {"x-grok-user-id", "account"},
                                                             {"x-grok-conv-id", "s-1"}};
  // Request 0 is Grok's because it is asked first; swapping the two successful asks above would
  // swap these indexes too.
  for (const auto& [name, value] : grokHeaders) EXPECT_EQ(server.request(0).header(name), value);
  const std::pair<const char*, const char*> codexHeaders[] = {{"Authorization", "Bearer token"},
                                                              {"chatgpt-account-id", "account"},
                                                              {"originator", "tarv"},
                                                              {"session-id", "s-1"}};
  for (const auto& [name, value] : codexHeaders) EXPECT_EQ(server.request(1).header(name), value);

  // Without a credential the listing fails as an authentication problem, the reason that
  // describeSwitchFailure words by credential kind.
  EXPECT_EQ(codex->listModels({}).error().reason, CatalogFailureReason::authentication);
  server.serve("/models", R"({"models":[{"slug":"a","visibility":"list","supported_in_api":true}]})");
  EXPECT_TRUE(codex->listModels({.credential = request.credential}));
  // The address already has a query, so the version has to be joined with & rather than a second
  // question mark.
  EXPECT_EQ(server.otherRequests()[0].path, "/codex/models?a=b&client_version=0.175.0");
  unsetenv("TARV_TEST_OPENAI_CODEX_MODELS_URL");
}

}  // namespace
}  // namespace tarv
