// Mods from first use to removal, as users install them.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "tests/e2e/tarv.h"

namespace tarv::test::e2e {
namespace {

using testing::AllOf;
using testing::HasSubstr;
using testing::Not;

// Takes a mod named docs through its life with the tarv program: added, shown, updated, used by a
// run, switched off and removed. The fixture turns mods on and writes the mod's source to docs in
// tarv's home, where tests change it with writeMod() or commit it with git(). Tarv installs a copy
// under .tarv/mods/docs, so a change of the source counts only after mod update. The tests compare
// what the commands say with that copy and with what the model receives.
class Mods : public testing::Test {
 protected:
  Mods() {
    tarv.set("experimental", json::Object{{"mods", true}});
    writeMod(R"("description": "Reads things")");
  }

  // Replaces the manifest. The text is put in before the closing brace, so it must be one or more
  // whole JSON members without a comma at the end.
  void writeMod(const std::string& more) {
    EXPECT_TRUE(fs::makePathRecursive(source("")));
    tarv.home.write("docs/mod.json", R"({"name": "docs", "version": "1", )" + more + "}");
  }
  std::string source(const std::string& name) const { return tarv.home.path("docs/" + name); }
  // Runs in the source folder, and && keeps git from running elsewhere if cd fails. HOME and
  // GIT_CONFIG_GLOBAL keep the settings of whoever runs the tests out of it.
  std::string git(const std::string& commands) const {
    return shell({"cd \"$0\" && export HOME=\"$0\" GIT_CONFIG_GLOBAL=/dev/null && " + commands, source("")});
  }
  // Gives the short hash with a line break after it, so callers cut it to 7 characters.
  // --allow-empty makes a new revision even when no file has changed, which the second commit in
  // ComeFromRepositories needs.
  std::string commit() const {
    return git(
        "git -c user.name=a -c user.email=a@b commit -qam change --allow-empty && git rev-parse --short=7 "
        "HEAD");
  }

  Tarv tarv;
};

TEST_F(Mods, AreInstalledOnTheUsersWordAlone) {
  // With neither a terminal nor --yes, tarv shows what it would install and then refuses; the list
  // after it must still be empty.
  const Ended refused = tarv.run({"mod", "add", source("")});
  EXPECT_EQ(refused.status, 1);
  EXPECT_THAT(refused.errors, AllOf(HasSubstr("Mod: docs (1)\n  source       /"),
                                    HasSubstr("Cannot confirm installation without a terminal")));
  EXPECT_THAT(tarv.run({"mod"}).output, HasSubstr("No mods installed."));
  const std::string command = "mod add " + source("");
  // Just "y" agrees. Even "yes" cancels, and nothing is installed before the next attempt.
  EXPECT_THAT(tarv.runAtTerminal(command, "Install docs?", "yes\n"), HasSubstr("Cancelled."));
  // The old screen still holds the question, so the next run's answer would be typed at once.
  EXPECT_TRUE(
      fs::deleteFile(tarv.home.folder(), "screen"));  // what is typed before the question doesn't count
  EXPECT_THAT(tarv.runAtTerminal(command, "Install docs?", "y\n"), HasSubstr("Installed docs (1)."));

  EXPECT_THAT(tarv.run({"mods", "ls"}).output, HasSubstr("docs  1        on      /"));
  EXPECT_THAT(tarv.run({"mod", "show", "docs"}).output, HasSubstr("  description  Reads things\n"));
  // Switching off keeps the mod installed, so show still finds it; after rm it is unknown.
  EXPECT_EQ(tarv.run({"mod", "off", "docs"}).status, 0);
  EXPECT_EQ(text(parsed(tarv.run({"mod", "show", "docs", "--json"}).output), "status"), "off");
  EXPECT_EQ(tarv.run({"mod", "rm", "docs"}).status, 0);
  EXPECT_EQ(tarv.run({"mod", "show", "docs"}).errors,
            "tarv mod: No mod named docs. Run tarv mod list to see installed mods.\n");
}

TEST_F(Mods, SayWhatTheyRunAndAskAgainWhenItChanges) {
  tarv.home.write("docs/serve", "#!/bin/sh\n", 0755);
  writeMod(R"("mcp": {"files": {"command": "serve", "args": ["${DOCS:-x}"]}})");
  // The person is shown the program in the installed copy, with the variable named and not filled
  // in.
  const Ended added = tarv.run({"mod", "add", "--yes", source("")});
  EXPECT_THAT(added.errors, HasSubstr("mods/docs/serve ${DOCS:-x}\n      uses $DOCS\n"));
  // The source hasn't changed since it was added, so the update goes through without --yes. The
  // position 0 means that the output begins with this text.
  EXPECT_EQ(tarv.run({"mod", "update"}).output.find("docs: updated from folder\n"), 0u);

  // The manifest and the command stay the same and just the script's content differs. That is
  // enough to need a new yes, and until then the installed script must stay as it was.
  tarv.home.write("docs/serve", "#!/bin/sh\necho changed\n", 0755);
  const Ended refused = tarv.run({"mod", "update", "docs"});
  EXPECT_EQ(refused.status, 1);
  EXPECT_THAT(refused.errors, AllOf(HasSubstr("This update changes the files of a mod that runs a program."),
                                    HasSubstr("Re-run with --yes to update.")));
  EXPECT_EQ(tarv.home.read(".tarv/mods/docs/serve"), "#!/bin/sh\n");
  EXPECT_EQ(tarv.run({"mod", "update", "docs", "--yes"}).status, 0);
  EXPECT_EQ(tarv.home.read(".tarv/mods/docs/serve"), "#!/bin/sh\necho changed\n");
}

TEST_F(Mods, ComeFromRepositories) {
  // The branch is named here so that @main fits whatever git's default is. The files are added
  // first because commit -a takes up just those that git already follows.
  git("git init -qb main && git add .");
  const std::string first = commit();
  const std::string url = "file://" + tarv.home.path("docs");
  const Ended added = tarv.run({"mod", "add", "--yes", url + "@main"});
  EXPECT_EQ(added.status, 0) << added.errors;
  EXPECT_FALSE(fs::exists(fs::here, tarv.home.path(".tarv/mods/docs/.git")));
  // Nothing was committed since, so there is nothing to update. The empty commit that follows
  // changes no file, yet its new hash alone makes an update from first to second.
  EXPECT_EQ(tarv.run({"mod", "update", "docs"}).output, "docs is already up to date.\n");
  const std::string second = commit();
  EXPECT_THAT(tarv.run({"mod", "update", "docs"}).output,
              HasSubstr("Updated docs: " + first.substr(0, 7) + " -> " + second.substr(0, 7) + "."));
  EXPECT_EQ(tarv.run({"mod", "remove", "docs"}).status, 0);

  // HEAD~1 is the first commit, and the cut to 40 characters drops the line break. A mod added by
  // its full hash stays there, although main already has a newer commit.
  const std::string hash = git("git rev-parse HEAD~1").substr(0, 40);
  EXPECT_EQ(tarv.run({"mod", "add", "--yes", url + "@" + hash}).status, 0);
  EXPECT_EQ(tarv.run({"mod", "update", "docs"}).output, "docs is pinned at " + hash + ".\n");
  EXPECT_THAT(tarv.run({"mod", "add", "--yes", url + "@missing"}).errors, HasSubstr("git failed: "));
}

// What a run takes from them: servers, profiles; and nothing once they are off.
TEST_F(Mods, ServeTheAgent) {
  const std::string server = std::string(*paths::parent(Tarv::program())) + "/scripted-mcp-server";
  // The manifest names a program inside the mod, so a small script leads to the real server. exec
  // puts the server in the shell's place instead of leaving a shell above it.
  tarv.home.write("docs/serve", "#!/bin/sh\nexec " + server + " older\n", 0755);
  EXPECT_TRUE(fs::makePathRecursive(source("agents/helper")));
  // The profile asks for a permission mode of its own. Adding the mod must say that this is
  // ignored.
  tarv.home.write("docs/agents/helper/profile.json",
                  R"({"description": "Helps", "permission_mode": "auto"})");
  tarv.home.write("docs/agents/helper/prompt.md", "You help.");
  writeMod(R"("mcp": {"things": {"command": "serve"}})");
  EXPECT_THAT(tarv.run({"mod", "add", "--yes", source("")}).errors,
              HasSubstr("helper  (tarv ignores its permission_mode)"));

  ScriptedModel model(
      {call("toolbox", R"({"run":"mcp_things_echo","arguments":{"text":"hello"}})"), say("Done.")});
  tarv.useModel(model);
  // One run uses both parts: the profile's prompt stands in the first request, and the server's
  // tool answers in the second.
  const Ended ended = tarv.run({"ask", "--full-access", "--profile", "helper", "echo it"});
  EXPECT_EQ(ended.status, 0) << ended.errors;
  EXPECT_THAT(model.request(0).body, HasSubstr("You help."));
  EXPECT_THAT(model.request(1).toolResult(), HasSubstr("hello"));

  // Switched off but not removed, the mod must give nothing more: its profile is unknown and its
  // server is missing from the list.
  EXPECT_EQ(tarv.run({"mod", "disable", "docs"}).status, 0);
  EXPECT_THAT(tarv.run({"ask", "--profile", "helper", "again"}).errors,
              HasSubstr("no profile named 'helper'"));
  EXPECT_THAT(tarv.run({"mcp", "list"}).output, Not(HasSubstr("things")));
}

TEST_F(Mods, AreOffUntilSwitchedOn) {
  // Undoes the setting made by the fixture. The command still explains how to turn mods on, but
  // the help no longer lists it.
  tarv.set("experimental", json::Object{});
  EXPECT_EQ(tarv.run({"mod", "list"}).errors,
            "tarv mod: Mods are off. Turn on experimental.mods in settings to use them.\n");
  EXPECT_THAT(tarv.run({"--help"}).output, Not(HasSubstr("mod|mods")));
}

}  // namespace
}  // namespace tarv::test::e2e
