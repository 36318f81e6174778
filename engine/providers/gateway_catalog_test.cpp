/*
 * Checks reading, ordering and fetching of the model list. Results are mostly compared as one
 * string of ids, so a wrong choice and a wrong order show in the same comparison. Fetching runs
 * against a scripted server whose address goes into an environment variable, so the variable has
 * to be set before the first load and is removed at the end.
 */
#include "engine/providers/gateway_catalog.h"

#include <gtest/gtest.h>

#include <cstdlib>

#include "tests/support/scripted_model.h"

namespace tarv::gateway {
namespace {

std::string document(const std::string& models) {
  return "{\"data\":[" + models + "]}";
}

std::string ids(const std::vector<ModelEntry>& models) {
  std::string list;
  for (const ModelEntry& model : models) list += (list.empty() ? "" : " ") + model.id;
  return list;
}

TEST(GatewayCatalog, ReadsWhatAModelCanDo) {
  // Five elements, of which two survive: "b" is an embedding model, the fourth has no id and the
  // last is no object. "c" stays although its type is a number.
  const auto models = parseCatalogue(document(
      R"({"id":"openai/x","type":"Language","name":" X ","context_window":4294967295,"max_tokens":-5,"released":7,)"
      R"("tags":["Tool-Use","vision-preview","VISION",3],"owned_by":"OpenAI","fast_variant_of":"openai/x","ombrel_pass":"true",)"
      R"("reasoning_options":[{"type":"effort","values":["low","AUTO","","high",3]},{"type":"effort","values":["max"]}],)"
      R"("pricing":{"web_search":10,"service_tiers":{"priority":{},"ultrafast":{"input":"0.5","output":2}}}},)"
      R"({"id":"b","type":"embedding"},{"id":"c","type":7,"context_window":128000.5},{"type":"language"},"text")"));
  ASSERT_TRUE(models);
  EXPECT_EQ(ids(*models), "openai/x c");
  const ModelEntry& x = models->front();
  // The type keeps its capital, while the name loses its outer spaces.
  EXPECT_EQ(x.type + *x.name, "LanguageX");
  // The largest 32-bit unsigned value has to pass unchanged; the -5 below becomes 0.
  EXPECT_EQ(x.contextWindow, 4294967295u);
  EXPECT_EQ(x.maxOutputTokens, 0u);
  EXPECT_TRUE(x.supports.toolUse && x.supports.vision && x.supports.reasoning && x.supports.fast &&
              x.supports.ultrafast);
  // A model that names itself as its base is no fast variant, and the text "true" is no boolean.
  EXPECT_FALSE(x.fastVariantOf || x.ombrelPass || x.supports.fileInput);
  EXPECT_EQ(x.webSearchPrice, "10");
  // Of "low", "AUTO", "", "high" and 3 only two remain, and the second effort option with "max"
  // adds nothing.
  ASSERT_EQ(x.reasoningEfforts.size(), 2u);
  EXPECT_EQ(x.reasoningEfforts[1].name, "high");
  // 128000.5 is no whole count, so it reads as 0.
  EXPECT_EQ(models->back().contextWindow, 0u);

  // An empty list is a valid catalogue; a missing or wrongly typed "data" is an error.
  EXPECT_TRUE(parseCatalogue(document(""))->empty());
  for (const auto bad : {"[]", "{}", "{\"data\":{}}", "{"})
    EXPECT_EQ(parseCatalogue(bad).error(), Error::MalformedResponse);
}

TEST(GatewayCatalog, RecommendsAFewOfEachProvider) {
  const auto entry = [](std::string id, int released) {
    ModelEntry model;
    model.id = std::move(id);
    model.released = released;
    return model;
  };
  const auto arranged = [&](std::vector<ModelEntry> models) { return ids(arrangeModels(models)); };
  // The only acme model leads although it is the oldest.
  EXPECT_EQ(
      arranged({entry("zeta/z-2", 5), entry("zeta/z-1", 4), entry("zeta/z-0", 3), entry("acme/a-1", 2)}),
      "acme/a-1 zeta/z-2 zeta/z-1 zeta/z-0");
  EXPECT_EQ(arranged({entry("deepseek/deepseek-chat", 1), entry("deepseek/deepseek-chat-thinking", 1),
                      entry("deepseek/deepseek-chat-pro", 1)}),
            "deepseek/deepseek-chat-pro deepseek/deepseek-chat deepseek/deepseek-chat-thinking");
  // Release alone does not decide: gemini-4-neon with 1 precedes gemini-3 with 9, and gpt-6-mini
  // with 9 comes last.
  EXPECT_EQ(arranged({entry("google/gemini-3", 9), entry("google/gemini-4-neon", 1),
                      entry("openai/gpt-6-mini", 9), entry("openai/gpt-5", 5), entry("openai/gpt-6", 6)}),
            "openai/gpt-6 google/gemini-4-neon google/gemini-3 openai/gpt-5 openai/gpt-6-mini");
  // Version and "Max" are dropped and the case is lowered, so the result is no substring of the
  // id.
  EXPECT_EQ(modelFamily("openai/gpt-5.1-Codex-Max"), "openai/gpt-codex");
  EXPECT_EQ(modelFamily("anthropic/claude-opus-4-7"), "anthropic/claude-opus");
  EXPECT_EQ(modelTier("openai/gpt-4o"), 1);
}

TEST(GatewayCatalog, SaysWhyItCannotBeLoaded) {
  test::ScriptedModel server({});
  setenv("TARV_TEST_GATEWAY_MODELS_URL", (server.url() + "/list").c_str(), 1);
  // 503 may be tried again but 505 may not, though both give the same reason; with 200 it is the
  // body "[]" that fails.
  const std::tuple<int, CatalogFailureReason, bool> cases[] = {
      {401, CatalogFailureReason::authentication, false},
      {429, CatalogFailureReason::rateLimited, true},
      {503, CatalogFailureReason::gatewayUnavailable, true},
      {505, CatalogFailureReason::gatewayUnavailable, false},
      {404, CatalogFailureReason::httpStatus, false},
      {200, CatalogFailureReason::malformedResponse, false}};
  for (const auto& [status, reason, retryable] : cases) {
    server.serve("/list", "[]", status);
    const auto models = loadModelCatalogue({});
    ASSERT_FALSE(models);
    EXPECT_EQ(models.error().reason, reason);
    EXPECT_EQ(models.error().status, status);
    EXPECT_EQ(models.error().retryable, retryable);
  }
  server.serve("/list", document(R"({"id":"a"})"));
  EXPECT_EQ(ids(loadModelCatalogue({}).value()), "a");
  // The path was last set to answer with a list, so this 401 is the loader's own refusal of the
  // credential.
  const Credential foreign{.kind = CredentialKind::googleSubscription};
  EXPECT_EQ(loadModelCatalogue({.credential = foreign}).error().status, 401);
  unsetenv("TARV_TEST_GATEWAY_MODELS_URL");
}

}  // namespace
}  // namespace tarv::gateway
