/*
 * Sets real environment variables and checks how switches and the home folder are read from them.
 */
#include "engine/base/system/env.h"

#include <gtest/gtest.h>

#include <cstdlib>

namespace tarv::env {

TEST(Env, Switches) {
  for (auto yes : {"1", " Yes\n", "TRUE", "on"}) EXPECT_TRUE(isTruthy(yes)) << yes;
  for (auto no : {"", " ", "2", "enabled", "0"}) EXPECT_FALSE(isTruthy(no)) << no;
  EXPECT_FALSE(isTruthy(get("TARV_UNSET")));
  for (auto off : {"0", "No", "OFF", "false"}) {
    ::setenv("TARV_SWITCH", off, 1);
    EXPECT_FALSE(flagDefaultOn("TARV_SWITCH")) << off;
  }
  ::setenv("TARV_SWITCH", "", 1);
  // An empty value is set, yet it isn't one of the words for off.
  EXPECT_TRUE(flagDefaultOn("TARV_SWITCH"));
  EXPECT_EQ(get("TARV_SWITCH"), "");
  // One letter short of a variable that is set, so a match by prefix alone would show.
  EXPECT_EQ(get("TARV_SWITC"), std::nullopt);
  ::unsetenv("TARV_SWITCH");
  EXPECT_TRUE(flagDefaultOn("TARV_SWITCH"));
}

TEST(Env, HomeIsAbsolute) {
  // Copied, because get() returns a view into the environment, and setenv below replaces the
  // entry.
  std::string before(get("HOME").value_or(""));
  ::setenv("HOME", "/home/of/test", 1);
  EXPECT_EQ(homeDir(), "/home/of/test");
  ::setenv("HOME", "relative", 1);
  EXPECT_TRUE(homeDir()->starts_with('/'));  // the account's
  ::setenv("HOME", before.c_str(), 1);
}

}  // namespace tarv::env
