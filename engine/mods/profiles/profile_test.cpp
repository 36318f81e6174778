/*
 * Tests the parser on JSON given in place, the search on real folders and links in a test folder,
 * and the limits on lists built by hand. The search tests go through load(), so they cover the
 * order of the sources, the file checks and the wording of the errors together. Many compare whole
 * messages, so a change of wording in the code must be made here too.
 */
#include "engine/mods/profiles/profile.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "engine/base/files/io.h"
#include "engine/base/files/test_folder.h"
#include "engine/mods/profiles/find.h"
#include "engine/mods/profiles/limits.h"

namespace tarv::profiles {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

// Gives the text of the Problem, or "none" when the JSON is accepted, so that a case that wrongly
// passes shows up as a plain difference.
std::string mistakeIn(std::string_view json, ProfileSource source = ProfileSource::home) {
  const auto profile = parse("x", source, json, "");
  return profile ? "none" : profile.error().text;
}

TEST(Profiles, AreRead) {
  const auto profile =
      parse("reviewer", ProfileSource::home,
            R"({"description": "Reads", "model": "big", "effort": "HIGH", "permission_mode": "YOLO",
                                 "tools": [], "mcp_servers": ["docs"], "prompt": "replace", "modle": 1})",
            "\n Be strict. \n");
  ASSERT_TRUE(profile);
  EXPECT_EQ(profile->model, "big");
  EXPECT_EQ(profile->effort->name, "HIGH");
  EXPECT_EQ(profile->permissionMode, PermissionMode::fullAccess);
  // An empty list must stay apart from a missing one: it allows no tool, while a missing one
  // allows all.
  EXPECT_TRUE(profile->tools && profile->tools->empty());
  EXPECT_EQ(profile->prompt, "Be strict.");
  EXPECT_TRUE(profile->replacesPrompt);
  // The misspelt key has a number as its value and is still only noted, since unknown keys are set
  // aside before their values are checked.
  EXPECT_THAT(profile->ignoredKeys, ElementsAre("modle"));
}

TEST(Profiles, OnlyTheUsersOwnChooseAMode) {
  for (const ProfileSource source : {ProfileSource::mod, ProfileSource::project}) {
    const auto profile = parse("x", source, R"({"description": "d", "permission_mode": "full-access"})", "");
    ASSERT_TRUE(profile);
    EXPECT_EQ(profile->permissionMode, std::nullopt);
    // The profile still loads; the key is only reported as ignored.
    EXPECT_THAT(profile->ignoredKeys, ElementsAre("permission_mode"));
  }
}

TEST(Profiles, MistakesAreNamed) {
  // Most of these lack a description, yet the mistake in the key is what is told, because the
  // description is checked after all the keys.
  const std::pair<const char*, const char*> cases[] = {
      {"{}", "profile 'x' needs a description"},
      {"[]", "profile 'x': profile.json must be a JSON object"},
      {"{", "profile 'x': profile.json is not valid JSON"},
      {R"({"description": ""})", "profile 'x': description must be a non-empty string"},
      {R"({"tools": "read_file"})", "profile 'x': tools must be a list of names"},
      {R"({"tools": [1]})", "profile 'x': tools must be a list of names"},
      {R"({"effort": "very high"})", "profile 'x': unknown effort 'very high'"},
      {R"({"permission_mode": "all"})", "profile 'x': unknown permission_mode 'all'"},
      {R"({"prompt": "Replace"})", "profile 'x': prompt must be 'append' or 'replace'"},
  };
  for (const auto& [json, text] : cases) EXPECT_EQ(mistakeIn(json), text);
  EXPECT_THAT(mistakeIn(R"({"model": " big"})"), HasSubstr("no space at either end"));
}

class ProfileFolders : public testing::Test {
 protected:
  void write(const std::string& folder, const std::string& name, std::string_view description) {
    EXPECT_TRUE(fs::makePathRecursive(test.path(folder + "/" + name)));
    // The description goes into the JSON as it is, so it must not hold a double quote or a
    // backslash.
    test.write(folder + "/" + name + "/profile.json",
               R"({"description": ")" + std::string(description) + R"("})");
  }
  // Gives the description or the error text, so one comparison tells which copy of a profile has
  // won or why none has.
  std::string found(std::string_view name) {
    const auto profile = load(sources, name);
    return profile ? profile->description : profile.error().text;
  }
  void link(const std::string& target, const std::string& path) {
    EXPECT_TRUE(runtime::io().makeLink(test.path(target), fs::here, test.path(path)));
  }

  // Must be declared before sources, whose initializers call it.
  TestFolder test;
  Sources sources{.homeFolder = test.path("agents"), .modsFolder = {}, .project = test.path("project")};
};

TEST_F(ProfileFolders, TheUsersOwnWinAndMainStays) {
  // A trap: load() has to answer "main" without looking at this folder.
  write("agents", "main", "not tarv");
  write("agents", "both", "the user's");
  write("project/.tarv/agents", "both", "the project's");
  write("project/.tarv/agents", "zeta", "the project's");
  EXPECT_EQ(found("main"), "tarv itself, with every tool");
  EXPECT_EQ(found("both"), "the user's");
  EXPECT_EQ(found("zeta"), "the project's");
  EXPECT_EQ(found("agent"), "A copy of the agent that starts it");
  // The names are sorted, and "both" stands there once although two folders have it.
  EXPECT_EQ(found("other"), "no profile named 'other'. Profiles: agent, both, main, zeta");
  // The name is refused before it becomes part of a path.
  EXPECT_EQ(found("../zeta"), "profile name '../zeta' must use lowercase letters, digits, '-', or '_'");
}

TEST_F(ProfileFolders, TheProjectsReadNothingOutsideIt) {
  write("agents", "private", "the user's");
  test.write("secret.md", "secret");
  write("project/.tarv/agents", "a", "d");
  // Here only the prompt leads outside, while profile.json is a real file in the project; in "b"
  // the whole profile folder is a link.
  link("secret.md", "project/.tarv/agents/a/prompt.md");
  link("agents/private", "project/.tarv/agents/b");
  // Without the home folder, "private" below can only be found through the project.
  sources.homeFolder.reset();
  EXPECT_THAT(found("a"), HasSubstr("it links outside the repository"));
  EXPECT_THAT(found("b"), HasSubstr("it links outside the repository"));
  // Neither "a" nor "b" is listed: the first can't be loaded, and the second is a link, which the
  // listing skips.
  EXPECT_THAT(found("c"), HasSubstr("Profiles: agent, main"));

  // The whole folder leads to the user's own.
  EXPECT_TRUE(fs::deleteTree(fs::here, test.path("project/.tarv/agents")));
  // The path still begins in the project, but its real path is in the user's agents folder,
  // outside the root.
  link("agents", "project/.tarv/agents");
  EXPECT_THAT(found("private"), HasSubstr("it links outside the repository"));
}

TEST_F(ProfileFolders, FilesThatCantBeReadAreNamed) {
  write("agents", "big", "d");
  // One byte more than the 262144 that a prompt may have.
  test.write("agents/big/prompt.md", std::string(262145, 'x'));
  EXPECT_THAT(found("big"), HasSubstr("it is larger than the 256 KiB a profile file may hold"));
  // The byte e9 opens a UTF-8 sequence of three bytes, but the text ends there, so it is invalid.
  test.write("agents/big/prompt.md", "caf\xe9");
  EXPECT_THAT(found("big"), HasSubstr("prompt.md is not UTF-8 text"));
  // A folder named profile.json counts as a profile that is there, so the user gets a reason and
  // not "no profile named".
  EXPECT_TRUE(fs::makePathRecursive(test.path("agents/folder/profile.json")));
  EXPECT_THAT(found("folder"), HasSubstr("it is a folder, not a file"));
}

TEST_F(ProfileFolders, TwoModsWithOneNameExcludeEachOther) {
  sources.modsFolder = test.path("mods");
  for (const std::string mod : {"a", "b"}) {
    // The copy lies in .store, and a link with the mod's bare name leads to it.
    const std::string copy = "mods/.store/" + mod + "-0123456789abcdef";
    write(copy + "/agents", "both", mod);
    write(copy + "/agents", "only-" + mod, mod);
    test.write(copy + "/mod.json", R"({"name": ")" + mod + R"(", "version": "1"})");
    EXPECT_TRUE(
        runtime::io().makeLink(".store/" + mod + "-0123456789abcdef", fs::here, test.path("mods/" + mod)));
  }
  // The project's profile must not step in where two mods clash.
  write("project/.tarv/agents", "both", "the project's");
  EXPECT_EQ(found("both"), "profile 'both' is defined by multiple mods (a, b); remove or disable one");
  EXPECT_EQ(load(sources, "only-a")->mod, "a");
  // "both" is missing from the names, even though the project has one, since the clash blocks it
  // for later sources.
  EXPECT_EQ(found("x"), "no profile named 'x'. Profiles: agent, main, only-a, only-b");
  write("agents", "both", "the user's");
  // The home folder is asked before the mods, so the clash is never reached.
  EXPECT_EQ(found("both"), "the user's");
}

TEST(ProfileLimits, OfAllAgentsAboveHold) {
  const auto allows = [](std::vector<std::string> tools, std::string_view name) {
    Limits limits;
    // The list is set even when it is empty, so {} here means that nothing is allowed, unlike the
    // Limits without a profile below.
    limits.add({.name = "x", .description = "", .tools = std::move(tools)});
    return limits.allowsTool(name);
  };
  EXPECT_TRUE(Limits().allowsTool("shell"));
  EXPECT_FALSE(allows({}, "shell"));
  EXPECT_FALSE(allows({}, "toolbox"));
  EXPECT_TRUE(allows({"*", "!skill"}, "toolbox"));
  EXPECT_FALSE(allows({"*", "!skill"}, "skill"));
  EXPECT_TRUE(allows({"toolbox"}, "skill"));
  // json_query is one of the tools that may be in the toolbox, so the toolbox alone doesn't bring
  // it.
  EXPECT_FALSE(allows({"toolbox"}, "json_query"));
  EXPECT_TRUE(allows({"json_query"}, "toolbox"));
  EXPECT_FALSE(allows({"json_query"}, "skill"));
  EXPECT_FALSE(allows({"!toolbox", "*"}, "toolbox"));
  // "*" lists the skill by itself, so shutting out the toolbox doesn't take it away.
  EXPECT_TRUE(allows({"!toolbox", "*"}, "skill"));
  EXPECT_FALSE(allows({"!toolbox", "skill"}, "capability_search"));

  Limits limits;
  limits.add(
      {.name = "lead", .description = "", .tools = {{"read_file", "shell"}}, .mcpServers = {{"docs"}}});
  limits.add({.name = "child", .description = "", .tools = {{"*", "!shell"}}});
  EXPECT_TRUE(limits.allowsTool("read_file"));
  EXPECT_FALSE(limits.allowsTool("shell"));
  // The child's "*" would allow it, but the lead's list doesn't name it, and both must agree.
  EXPECT_FALSE(limits.allowsTool("write_file"));
  // The child has no list of servers, so only the lead's counts.
  EXPECT_TRUE(limits.allowsServer("docs"));
  EXPECT_FALSE(limits.allowsServer("files"));
}

}  // namespace
}  // namespace tarv::profiles
