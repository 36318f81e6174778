/*
 * Checks that a mod's servers can run only programs in its own folder, and that mods which define
 * the same name shut each other out. The first two tests work on JSON literals and a made-up
 * folder, without touching the disk. The last writes real manifests into a test folder, because
 * loadFromMods reads them from each mod's path.
 */
#include "engine/mcp/config/mod_servers.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "engine/base/files/io.h"
#include "engine/base/files/test_folder.h"

namespace tarv::mcp_config {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

// Puts server and text into one string to compare. A fault of the whole object has no server, so
// it begins with ": ". The input must be valid JSON, as the result of the parse is used unchecked.
std::string problemOf(std::string_view servers) {
  const auto converted = convertServers(*json::parse(servers), "docs", "/srv/docs");
  return converted ? "none" : converted.error().server + ": " + converted.error().text;
}

TEST(ModServers, RunOnlyTheModsOwnPrograms) {
  // An absolute command is fine as long as it lies in the folder, and "." fails because it is the
  // folder itself. "$${X" passes without a closing brace, since it is an escape and not a
  // reference.
  const std::pair<const char*, const char*> cases[] = {
      {R"({"a": {"command": "bin/serve"}})", "none"},
      {R"({"a": {"command": "/srv/docs/bin/serve"}})", "none"},
      {R"({"a": {"command": "../other/serve"}})", "a: its \"command\" must stay inside the mod"},
      {R"({"a": {"command": "/bin/sh"}})", "a: its \"command\" must stay inside the mod"},
      {R"({"a": {"command": "."}})", "a: its \"command\" must stay inside the mod"},
      {R"({"a": {"command": "x", "args": ["${HOME} ${A_1:-x} $${X"]}})", "none"},
      {R"({"a": {"command": "x", "args": ["${1A}"]}})", "a: a ${...} in it isn't valid"},
      {R"({"a": {"command": "x", "env": {"A": "${A"}}})", "a: a ${...} in it isn't valid"},
      {R"([])", ": must hold one JSON object"},
  };
  for (const auto& [servers, problem] : cases) EXPECT_EQ(problemOf(servers), problem) << servers;
}

// A variable could lead a path out of the mod after all.
TEST(ModServers, StayInsideWhateverAVariableHolds) {
  McpServerConfig server =
      convertServers(*json::parse(R"({"a": {"command": "${A}/${A}/sh"}})"), "docs", "/srv/docs")->at(0);
  // Both "${A}" still count as folder names, so the path lies inside.
  EXPECT_TRUE(staysInMod(server));
  // What expansion would give with A as "..": it resolves to "/sh".
  server.command = "/srv/docs/../../sh";
  EXPECT_FALSE(staysInMod(server));
}

TEST(ModServers, WithOneNameExcludeEachOther) {
  TestFolder test;
  mods::PinnedSet set;
  for (const std::string name : {"a", "b", "c"}) {
    EXPECT_TRUE(fs::makePathRecursive(test.path(name)));
    test.write(name + "/mod.json", R"({"name": ")" + name +
                                       R"(", "version": "1", "mcp": {"docs": {"command": "x"},
                                       "taken": {"command": "x"}, "of-)" +
                                       name + R"(": {"command": "x"}}})");
    set.mods.push_back({name, "", test.path(name), fs::LockFile(fs::File())});
  }
  // All three mods offer "taken" as well, but a configured server has that name, so the notes
  // below must not mention it.
  const McpConfig config = loadFromMods(set, {McpServerConfig{.name = "taken"}});
  std::vector<std::string> names;
  for (const McpServerConfig& server : config.servers) names.push_back(server.name);
  EXPECT_THAT(names, ElementsAre("of-a", "of-b", "of-c"));
  EXPECT_THAT(config.notes,
              ElementsAre("MCP server 'docs' is defined by multiple mods (a, b, c), so neither loads."));
}

}  // namespace
}  // namespace tarv::mcp_config
