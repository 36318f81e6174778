/*
 * Exercises parseObject and the Settings it fills, with short JSON texts as input. The cases go
 * from refusals, through older names and a lost shortcuts map, to what each source may set, and
 * end with overlay joining two layers. Tests that expect a readable object mostly go through the
 * parse helper; those that need the error or shortcutsProblem call parseObject themselves.
 */
#include "engine/config/settings/settings_object.h"

#include <gtest/gtest.h>

namespace tarv {
namespace {

// A refusal is reported with its text and error name, and empty Settings come back so that the
// test can go on. The text itself has to be valid JSON, for the result of json::parse is
// dereferenced at once.
Settings parse(const std::string& text, SettingsSource source = SettingsSource::user) {
  const auto parsed = settings::parseObject(*json::parse(text), source);
  EXPECT_TRUE(parsed) << text << errorName(parsed ? Error::None : parsed.error());
  return parsed ? parsed->settings : Settings();
}

TEST(SettingsObject, TheFirstRefusedKeyEndsTheReading) {
  using E = Error;
  std::string manyModels = R"({"models": {)";
  // Gives "p0": "m", "p1": "m" and so on up to p516; the two closing braces are added in the case
  // below. Each entry is well formed, so their number is what gets refused.
  for (int i = 0; i < 517; ++i) manyModels += (i ? ", \"p" : "\"p") + std::to_string(i) + "\": \"m\"";
  // Close pairs mark the borders: 80.0 has the wrong type, while 9 is a whole number with a wrong
  // value; "/a/.." is refused, yet "/a/..b" only begins with dots. The same wrong value is an
  // error under status_line and none under statusLine, an older name whose faults do not count.
  const std::pair<std::string, Error> cases[] = {
      {"[]", E::InvalidSettingsShape},
      {R"({"skill_match_fuzzy": false})", E::RetiredSkillMatchFuzzy},
      {R"({"auto_compact_percent": 80.0})", E::InvalidAutoCompactPercentType},
      {R"({"auto_compact_percent": 9})", E::InvalidAutoCompactPercentValue},
      {R"({"auto_compact_percent": 80})", E::None},
      {R"({"model": " m"})", E::InvalidModelValue},
      {R"({"provider": "a b"})", E::InvalidProviderValue},
      {R"({"models": {"a b": "m"}})", E::InvalidProviderValue},
      {manyModels + "}}", E::TooManyModelPreferences},
      {R"({"credential_source": "configured"})", E::InvalidCredentialSource},
      {R"({"context_limits": {"skill_file_bytes": "4096", "skill_chunk_bytes": "OFF"}})", E::None},
      {R"({"context_limits": {"skill_file_bytes": -1}})", E::InvalidContextLimitValue},
      {R"({"context_limits": {"colour": 1}})", E::UnknownContextLimit},
      {R"({"tool_placement": {"read_file": "sometimes"}})", E::InvalidToolPlacementValue},
      {R"({"sandbox_team": ".."})", E::InvalidSandboxTeamValue},
      {R"({"skill_symlink_authorities": ["/a/.."]})", E::InvalidSkillSymlinkAuthorities},
      {R"({"skill_symlink_authorities": ["/a/..b"]})", E::None},
      {R"({"effort": 5})", E::InvalidEffortType},
      {R"({"status_line": {"context": "yes"}})", E::InvalidStatusLineContextType},
      {R"({"statusLine": {"context": "yes"}})", E::None},
      {R"({"permission": "Deny"})", E::None},
      {R"({"permission": {" ": "deny"}})", E::InvalidPermissionRuleTool},
      {R"({"permission": {"bash": {"x": "never"}}})", E::InvalidPermissionAction},
      {R"({"provider_order": ["a", "a"]})", E::InvalidProviderOrderValue},
      {R"({"max_tool_result_bytes": 1023})", E::InvalidMaxToolResultBytesValue},
      {R"({"max_agent_steps": -1})", E::InvalidMaxAgentStepsValue},
      {R"({"max_agent_steps": "5"})", E::InvalidMaxAgentStepsType},
      {R"({"providers": {"a": {}}})", E::MissingField},
  };
  for (const auto& [text, error] : cases) {
    const auto parsed = settings::parseObject(*json::parse(text), SettingsSource::user);
    EXPECT_EQ(parsed ? E::None : parsed.error(), error) << text;
  }
}

TEST(SettingsObject, OlderNamesGiveWay) {
  const Settings settings = parse(R"({
    "model": "old", "models": {"Gateway": "new", "codex": "c"}, "effort": null,
    "notifications": {"max": true, "turn_end": true}, "sound": {"max": false},
    "permission": {"bash": {" git * ": "allow", "*": "ask"}, "edit": "deny"}})");
  ASSERT_EQ(settings.models.size(), 2u);
  // The key was written Gateway, so names are brought to lower case in reading. The older model
  // key adds no third entry.
  EXPECT_EQ(*settings.modelFor("gateway"), "new");
  EXPECT_TRUE(settings.effort->automatic());
  EXPECT_EQ(settings.soundMax, false);
  EXPECT_EQ(settings.soundTurnEnd, true);
  // The rules keep the document's order, the pattern loses its outer spaces, and a tool with a
  // bare action gets the pattern *.
  const std::vector<PermissionRule> rules = {
      {"bash", "git *", RuleAction::allow}, {"bash", "*", RuleAction::ask}, {"edit", "*", RuleAction::deny}};
  EXPECT_EQ(settings.permission, rules);
}

TEST(SettingsObject, ABadShortcutLosesOnlyTheShortcuts) {
  const auto parsed = settings::parseObject(
      *json::parse(R"({"shortcuts": {"ctrl+c": "/fast"}, "fast_mode": true})"), SettingsSource::user);
  ASSERT_TRUE(parsed);
  EXPECT_FALSE(parsed->settings.shortcuts);
  EXPECT_EQ(parsed->shortcutsProblem, "shortcuts.ctrl+c: that key is reserved for tarv");
  EXPECT_EQ(parsed->settings.fastMode, true);
}

TEST(SettingsObject, EachSourceSetsOnlyWhatItMay) {
  const std::string text = R"({"providers": 5, "theme": "dark", "context": false})";
  // providers is 5 here, which passes because the key is skipped for a workspace before its value
  // is read.
  EXPECT_EQ(parse(text, SettingsSource::workspace).theme, "dark");
  const Settings project = parse(text, SettingsSource::project);
  EXPECT_FALSE(project.theme);
  EXPECT_EQ(project.context, false);
}

TEST(SettingsObject, ALaterLayerReplacesWhatItSets) {
  Settings settings = parse(R"({"theme": "dark", "fast_mode": true, "models": {"codex": "a", "grok": "g"},
                                "context_limits": {"skill_file_bytes": 1}, "tool_placement": {"shell": "always"}})");
  settings.overlay(
      parse(R"({"theme": "light", "models": {"codex": "b"}, "context_limits": {"skill_chunk_bytes": 2},
                             "tool_placement": {"monitor": "always"}})"));
  EXPECT_EQ(settings.theme, "light");
  EXPECT_EQ(settings.fastMode, true);
  EXPECT_EQ(*settings.modelFor("codex"), "b");
  EXPECT_EQ(*settings.modelFor("grok"), "g");
  // One limit comes from each layer: setting the second did not clear the first.
  EXPECT_EQ(std::ranges::count(settings.contextLimits, true, [](auto& limit) { return limit.has_value(); }),
            2);
  EXPECT_EQ(std::ranges::count(settings.toolPlacement, true, [](auto& place) { return place.has_value(); }),
            2);
}

}  // namespace
}  // namespace tarv
