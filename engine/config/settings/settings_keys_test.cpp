/*
 * Runs the path functions on the real key table, to pin its size and how paths are checked,
 * renamed and mapped to tools.
 */
#include "engine/config/settings/settings_keys.h"

#include <gtest/gtest.h>

namespace tarv {
namespace {

TEST(SettingsKeys, KeyPaths) {
  // 60 rows and 54 current names mean six retired keys. A new key changes these numbers and the
  // candidate count for "trusted" below.
  EXPECT_EQ(settings::keyTable().size(), 60u);
  EXPECT_EQ(settings::currentKeyNames().size(), 54u);

  for (const char* path : {"theme", "sound.max", "notifications.max", "experimental.mods", "shortcuts.ctrl+.",
                           "workspaces./srv/a", "tool_placement.anything"}) {
    EXPECT_FALSE(settings::checkKeyPath(path)) << path;
  }
  const auto loud = settings::checkKeyPath("notifications.loud");
  ASSERT_TRUE(loud);
  EXPECT_EQ(loud->key, "loud");
  EXPECT_EQ(loud->parent, "sound");
  EXPECT_EQ(loud->candidates, (std::vector<std::string_view>{"attention_required", "max", "turn_end"}));
  // Only the first full stop splits, so "max.x" is looked up as one sub-key.
  EXPECT_EQ(settings::checkKeyPath("sound.max.x")->key, "max.x");
  EXPECT_TRUE(settings::checkKeyPath("experimental.google"));
  // A key without sub-keys has nothing to suggest.
  EXPECT_TRUE(settings::checkKeyPath("theme.x")->candidates.empty());
  EXPECT_EQ(settings::checkKeyPath("trusted")->candidates.size(), 54u);

  EXPECT_EQ(settings::matchKnownKey("statusLine.context"), "status_line.context");
  EXPECT_EQ(settings::matchKnownKey("notifications"), "sound");
  EXPECT_EQ(settings::matchKnownKey("notifications.loud"), "notifications.loud");
  EXPECT_EQ(settings::matchKnownKey("model"), "model");
  EXPECT_EQ(settings::parseToolPlacementKey("tool_placement.shell"), 7u);
  // Case matters in a tool's name, and an empty name finds no tool.
  EXPECT_FALSE(settings::parseToolPlacementKey("tool_placement.Shell"));
  EXPECT_FALSE(settings::parseToolPlacementKey("tool_placement."));
}

}  // namespace
}  // namespace tarv
