/*
 * Runs the environment readers against real variables of the test process. The helpers set a
 * variable, call the reader and unset it again, then fold the three outcomes into one value that a
 * table can list. The cases sit mostly at the edges of what a reader takes.
 */
#include "engine/config/settings/env.h"

#include <gtest/gtest.h>

#include <cstdlib>

namespace tarv::settings {
namespace {

// What a reader makes of a value: "-" when it counts as unset, "!" when it is invalid.
template <class Read>
std::string reading(const char* variable, const char* value, Read read) {
  // The variable is unset before anything is checked, so it can't leak into the next case.
  setenv(variable, value, 1);
  const auto result = read();
  unsetenv(variable);
  if (!result) return "!";
  // A bool becomes "1" or "0" here, which is what the switch tests compare with.
  return *result ? std::to_string(**result) : "-";
}

TEST(EnvOverrides, Numbers) {
  // 18446744073709551615 is the largest 64-bit number, and one more must be refused, not wrap to
  // 0. Underscores may stand between digits but not in front.
  const std::pair<const char*, std::string> steps[] = {{"  42\r\n", "42"},
                                                       {"1__0", "10"},
                                                       {"0", "0"},
                                                       {" \t", "-"},
                                                       {"", "-"},
                                                       {"18446744073709551615", "18446744073709551615"},
                                                       {"18446744073709551616", "!"},
                                                       {"_1", "!"},
                                                       {"+1", "!"},
                                                       {"1 0", "!"},
                                                       {"\v1", "!"}};
  for (const auto& [value, expected] : steps) {
    EXPECT_EQ(reading("TARV_MAX_AGENT_STEPS", value, envMaxAgentSteps), expected) << value;
  }
  // 300 would turn into 44 if it were cut to eight bits before the range check.
  const std::pair<const char*, std::string> percents[] = {
      {"10", "10"}, {"8_0", "80"}, {"9", "!"}, {"81", "!"}, {"300", "!"}};
  for (const auto& [value, expected] : percents) {
    EXPECT_EQ(reading("TARV_AUTO_COMPACT_PERCENT", value, envAutoCompactPercent), expected) << value;
  }
}

TEST(EnvOverrides, Words) {
  EXPECT_EQ(reading("TARV_ULTRAFAST", " YES ", envUltrafast), "1");
  EXPECT_EQ(reading("TARV_ULTRAFAST", "Off", envUltrafast), "0");
  EXPECT_EQ(reading("TARV_ULTRAFAST", "y", envUltrafast), "!");

  // Gives the number of slugs, or -1 for an error. It must not get a blank value, for which the
  // inner optional holds no list.
  const auto order = [](const char* value) {
    setenv("TARV_PROVIDER_ORDER", value, 1);
    const auto result = envProviderOrder();
    unsetenv("TARV_PROVIDER_ORDER");
    return result ? static_cast<int>((*result)->size()) : -1;
  };
  // Slugs are compared with their letter case, so Codex is no repeat of codex; the empty item
  // isn't counted.
  EXPECT_EQ(order("gateway, codex,, Codex"), 3);
  EXPECT_EQ(order("a,b,c,d,e,f,g,h,i"), -1);
  EXPECT_EQ(order("codex,codex"), -1);
  EXPECT_EQ(order(","), -1);
}

}  // namespace
}  // namespace tarv::settings
