/*
 * Runs pickSupportedEffort through a table of supported, requested and expected efforts, where an
 * empty name means automatic.
 */
#include "engine/config/connections/models.h"

#include <gtest/gtest.h>

namespace tarv {
namespace {

// The pair "extra" and "xhigh" shows that the first of equal rank wins, and "turbo" that an
// unranked name matches only itself.
TEST(ReasoningEfforts, TheNearestThatTheModelTakes) {
  const struct {
    std::vector<ReasoningEffort> supported;
    std::string asked;
    std::string picked;
  } cases[] = {
      {{{"low"}, {"high"}}, "high", "high"},
      {{{"high"}}, "High", "high"},
      {{{"low"}, {"high"}}, "max", "high"},
      {{{"medium"}, {"high"}}, "minimal", "medium"},
      {{{"extra"}, {"xhigh"}}, "XHIGH", "extra"},
      {{{"high"}}, "turbo", ""},
      {{{"turbo"}}, "turbo", "turbo"},
      {{}, "high", ""},
      {{{"high"}}, "", ""},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(connections::pickSupportedEffort(c.supported, {c.asked}).name, c.picked) << c.asked;
  }
}

}  // namespace
}  // namespace tarv
