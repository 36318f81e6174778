/*
 * Checks the id functions with ids that lie close to their limits, on both sides. The tests share
 * no fixture or state, so their order doesn't matter, and the looped ones print the id that
 * failed.
 */
#include "engine/providers/model_ids.h"

#include <gtest/gtest.h>

namespace tarv::modelIds {
namespace {

// The near misses are the point of the table: "pro3" has "o3" inside a word, "Google/" differs by
// case alone, and the last id has no route.
TEST(ModelIds, RouteTellsTheContextWindow) {
  const struct {
    std::string_view id;
    std::uint32_t window;  // 0: unknown
  } cases[] = {
      {"anthropic/claude-opus-4-6", 1000000},
      {"anthropic/claude-sonnet-5", 1000000},
      {"anthropic/claude-sonnet-4.6", 1000000},
      {"anthropic/claude-opus-4-5-20251101", 200000},
      {"anthropic/claude-opus-4-20250514", 200000},
      {"anthropic/claude-haiku-4-6", 200000},
      {"anthropic/claude-opus-", 200000},
      {"openai/gpt-5.6-luna", 256000},
      {"openai/gpt-4.1", 128000},
      {"openai/o3-mini", 200000},
      {"openai/pro3", 128000},
      {"google/anything", 1000000},
      {"Google/anything", 0},
      {"xai/grok-4.5-fast", 131072},
      {"zai/glm-5", 0},
      {"gpt-5", 0},
  };
  for (const auto& c : cases) EXPECT_EQ(routeTraits(c.id).contextWindow.value_or(0), c.window) << c.id;
  EXPECT_TRUE(routeTraits("xai/grok-4.5-fast").fast);
}

TEST(ModelIds, ReadsVersions) {
  // Eight digits after the dash are a date; in the next case only the digits before the "x" count.
  EXPECT_EQ(parseVersion("4-20250514"), (Version{4, 0}));
  EXPECT_EQ(parseVersion("opus-4-06x"), (Version{4, 6}));
  EXPECT_EQ(parseVersion("opus"), std::nullopt);
  EXPECT_EQ(parseDottedVersion("4."), std::nullopt);
  // Too large for 32 bits, so it is refused and not wrapped.
  EXPECT_EQ(parseDottedVersion("99999999999"), std::nullopt);
}

TEST(ModelIds, KnowsWhatAFamilyCanDo) {
  // Compaction wants the dotted spelling, while the frontier check further down takes "4-6" as
  // well.
  EXPECT_EQ(compactionStyle("anthropic/claude-sonnet-4.6"), CompactionStyle::anthropic);
  EXPECT_EQ(compactionStyle("anthropic/claude-opus-4-6"), std::nullopt);
  EXPECT_EQ(compactionStyle("openai/gpt-6"), CompactionStyle::openai);
  EXPECT_EQ(compactionStyle("openai/gpt-5.6-luna"), std::nullopt);

  for (const auto id : {"claude-opus-4-6", "gpt-6-mini", "openai/gpt-6"})
    EXPECT_TRUE(isCurrentFrontierModel(id)) << id;
  for (const auto id : {"anthropic/claude-3-7-sonnet", "openai/gpt-5", "zai/glm-9"}) {
    EXPECT_FALSE(isCurrentFrontierModel(id)) << id;
  }
  // Neither case nor a foreign route matters here, if the name after the last slash fits.
  for (const auto id : {"OpenAI/o3", "us.anthropic.claude-x", "deepseek/o1x", "Codex-mini"}) {
    EXPECT_TRUE(isOpenAiOrAnthropicModel(id)) << id;
  }
  EXPECT_FALSE(isOpenAiOrAnthropicModel("google/gemini-3.5-flash"));
}

}  // namespace
}  // namespace tarv::modelIds
