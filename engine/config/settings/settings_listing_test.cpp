/*
 * Checks what collectListing gathers from a project file, settings.json with its workspace
 * entries, and environment variables that all speak at once. Entries and unknown keys are turned
 * into text, so one ordered comparison covers source, path, value and sequence.
 */
#include "engine/config/settings/settings_listing.h"

#include <fmt/format.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "engine/config/settings/test_home.h"

namespace tarv {
namespace {

using testing::ElementsAre;

TEST(SettingsListing, EveryKeyWithItsSource) {
  TestHome home;
  home.set("HOME", home.path());
  home.write("work/.tarv.json", R"({"theme": "x", "context": false, "colour": 1})");
  home.writeSettings(fmt::format(
      R"({{"provider": "google", "notifications": {{"max": true, "turn_end": true}}, "sound": {{"max": false, "loud": 1}},
          "shortcuts": {{"ctrl+1": {{"provider": "codex"}}}}, "trusted": 1, "models": {{}},
          "workspaces": {{"{}": {{"efort": "low", "effort": "low"}}, "/b": {{"x": 1}}}}}})",
      home.workspace()));
  home.set("TARV_MODEL", "m");
  home.set("TARV_SOUND", "off");
  home.set("TARV_PERMISSION_MODE", "nonsense");

  const auto listed = settings::collectListing(home.workspace(), settings::ListScope::all);
  ASSERT_TRUE(listed);
  std::vector<std::string> lines;
  for (const SettingsEntry& entry : listed->entries) {
    lines.push_back(
        fmt::format("{} {}={}", static_cast<int>(entry.source), entry.path, json::toText(entry.value)));
  }
  // Sources print as their enum numbers: project 0, global 1, workspace 2, environment 3. The
  // project's theme is absent, since a project may not set it, and the unusable
  // TARV_PERMISSION_MODE gives no entry. TARV_MODEL lands under models.google because google is
  // the chosen provider, and TARV_SOUND=off becomes three entries.
  EXPECT_THAT(lines, ElementsAre("0 context=false", "1 provider=\"google\"", "1 sound.turn_end=true",
                                 "1 sound.max=false", "1 shortcuts.ctrl+1.provider=\"codex\"", "1 models={}",
                                 "2 effort=\"low\"", "3 models.google=\"m\"", "3 sound.turn_end=false",
                                 "3 sound.attention_required=false", "3 sound.max=false"));
  std::vector<std::string> unknown;
  for (const auto& [setting, file] : listed->unknown) unknown.push_back(settings::unknownText(setting, file));
  EXPECT_THAT(
      unknown,
      ElementsAre("unknown setting sound.loud in ~/.tarv/settings.json",
                  fmt::format("unknown setting efort in ~/.tarv/settings.json for workspace {} (did you mean "
                              "effort?)",
                              home.workspace()),
                  "unknown setting colour in .tarv.json"));
  // The global scope leaves only sound.loud: efort belongs to a workspace entry and colour to the
  // project's file.
  EXPECT_EQ(settings::collectListing(home.workspace(), settings::ListScope::global)->unknown.size(), 1u);
}

}  // namespace
}  // namespace tarv
