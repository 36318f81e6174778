/*
 * Exercises applyPatch on a settings.json in a test home and compares the resulting file text,
 * counts, copies and errors. The fixture opens the home anew for each patch, so a test sees only
 * what reached the disk. Beyond plain edits, the tests inject faults at each change, let a writer
 * without the lock interfere, and run two processes against one home. The expected texts are
 * exact, so they also fix key order, spacing and the closing newline.
 */
#include "engine/config/settings/settings_update.h"

#include <fmt/format.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "engine/base/files/faulty_io.h"
#include "engine/base/system/process.h"
#include "engine/config/settings/settings_backup.h"
#include "engine/config/settings/test_home.h"

namespace tarv {
namespace {

using testing::AnyOf;
using testing::HasSubstr;

class UpdateSettings : public testing::Test {
 protected:
  Result<SettingsUpdateResult> apply(const SettingsPatch& patch) {
    return settings::applyPatch(home.open(), patch);
  }
  // Makes a patch of a single key; tests that unset keys or use the other patch kinds call apply
  // themselves.
  Result<SettingsUpdateResult> set(std::string path, json::Value value) {
    return apply(UserPatch{.set = {{std::move(path), std::move(value)}}});
  }
  // The names in `backups` that begin so.
  std::vector<std::string> copies(std::string_view prefix) {
    std::vector<std::string> names;
    const auto entries = fs::list(*fs::openDir(fs::here, home.path(".tarv/backups")));
    for (const fs::Entry& entry : entries.value_or(std::vector<fs::Entry>())) {
      // The part after "settings.json." tells the kinds of copy apart, so a test can count backups
      // without counting corrupt copies or snapshots.
      if (entry.name.starts_with(prefix)) names.push_back(entry.name);
    }
    return names;
  }

  TestHome home;
};

TEST_F(UpdateSettings, ChangesOneKeyAndLeavesTheRest) {
  EXPECT_TRUE(set("theme", "dark")->committed);
  EXPECT_EQ(home.readSettings(), "{\"theme\":\"dark\"}\n");
  // There was no file before the first change, so there was nothing to back up.
  EXPECT_EQ(copies("settings.json").size(), 0u);

  home.writeSettings(
      R"({ "unknown": 1e3, "model": "old", "notifications": {"max": true}, "theme": "dark" })");
  EXPECT_TRUE(set("models.gateway", "new")->committed);
  // One edit also tidies the rest: "model" gives way to "models", "notifications" comes back as
  // "sound", and the unknown key keeps its number as written, 1e3 and not 1000.
  EXPECT_EQ(home.readSettings(),
            R"({"unknown":1e3,"theme":"dark","sound":{"max":true},"models":{"gateway":"new"}})"
            "\n");
  EXPECT_FALSE(set("models.gateway", "new")->committed);
  // The repeated value changed nothing and made no copy, so the one backup comes from the change
  // before it.
  EXPECT_EQ(copies("settings.json.backup.").size(), 1u);
  EXPECT_TRUE(apply(UserPatch{.unset = {"sound.max"}})->committed);
  // With its last key unset, the whole "sound" object goes instead of staying behind empty.
  EXPECT_THAT(home.readSettings(), testing::Not(HasSubstr("sound")));
}

TEST_F(UpdateSettings, RefusesWhatCouldNotBeReadBack) {
  for (const auto& [path, value] : {std::pair<const char*, json::Value>{"theme", 5},
                                    {"theme", "a b"},
                                    {"colour", 1},
                                    {"sound", true},
                                    {"sound.loud", true},
                                    {"theme.x", "a"},
                                    {"experimental.mods", "yes"},
                                    {"auto_compact_percent", 81},
                                    {"models", "m"},
                                    {"models.a b", "m"},
                                    {"workspaces./a", json::Object()},
                                    {"shortcuts.ctrl+c", "/fast"}}) {
    const auto result = set(path, value);
    // Success is turned into Error::None, so a value wrongly accepted shows up as a mismatch with
    // its path, without asking a success for its error.
    EXPECT_EQ(result ? Error::None : result.error(), Error::InvalidSettingsFormat) << path;
  }
  // The refused patches did not even create the file.
  EXPECT_EQ(home.readSettings(), "(none)");
  EXPECT_TRUE(set("shortcuts.ctrl+1", "/fast"));
  // Key names differ only in case and mean the same shortcut, so the second one is refused instead
  // of becoming another entry.
  EXPECT_EQ(set("shortcuts.Ctrl+1", "/slow").error(), Error::ShortcutOccupied);

  home.writeSettings(R"({"effort": 5})");  // another key's mistake keeps nobody from saving
  EXPECT_TRUE(set("theme", "dark"));
  EXPECT_TRUE(set("effort", "low"));
}

TEST_F(UpdateSettings, AFileWrittenByHandStaysReadable) {
  home.writeSettings("{\n  \"theme\": \"dark\"\n}\n");
  ASSERT_TRUE(set("fast_mode", true));
  // The line break followed by two spaces in the old text selects the indented form; without it
  // the result would be on a single line.
  EXPECT_EQ(home.readSettings(), "{\n  \"theme\": \"dark\",\n  \"fast_mode\": true\n}\n");
}

TEST_F(UpdateSettings, APreferenceMovesOutOfTheWorkspaces) {
  const std::string before =
      R"({"workspaces": {"/a": {"effort": "low"}, "/b": {"effort": "high", "context": false}}})";
  home.writeSettings(before);
  const auto result = set("effort", "max");
  ASSERT_TRUE(result);
  EXPECT_EQ(result->movedPreferences, 2u);
  EXPECT_EQ(result->touchedWorkspaces, 2u);
  // "/a" held nothing but the moved preference and vanishes with it, while "/b" stays for its
  // "context".
  EXPECT_EQ(home.readSettings(), R"({"workspaces":{"/b":{"context":false}},"effort":"max"})"
                                 "\n");
  // Two values moved, but they are one preference, so there is one snapshot. It holds the old text
  // byte for byte, spaces included.
  ASSERT_EQ(result->snapshots.size(), 1u);
  EXPECT_EQ(fs::readFile(fs::here, result->snapshots[0]), before);
}

TEST_F(UpdateSettings, ADamagedFileIsKeptAsideOnce) {
  home.writeSettings("{\"theme\": ");
  for (int i = 0; i < 2; ++i) EXPECT_EQ(set("theme", "dark").error(), Error::InvalidSettingsFormat);
  EXPECT_EQ(home.readSettings(), "{\"theme\": ");
  const auto kept = copies("settings.json.corrupt.");
  // Both tries met the same damaged text, and the second added no further copy.
  ASSERT_EQ(kept.size(), 1u);
  EXPECT_EQ(fs::readFile(fs::here, home.path(".tarv/backups/" + kept[0])), "{\"theme\": ");
}

TEST_F(UpdateSettings, BackupsAreKeptOfTheLastFiveChanges) {
  for (int i = 0; i < 7; ++i) ASSERT_TRUE(set("max_agent_steps", i));
  // The first change finds no file and backs up nothing; the other six save the values 0 to 5.
  // Five copies remain, so the one with 0 is gone, and the newest holds 5 while the file itself
  // holds 6.
  EXPECT_EQ(copies("settings.json.backup.").size(), 5u);
  const auto newest = settings_backup::findNewest(home.open());
  ASSERT_TRUE(newest && *newest);
  EXPECT_EQ(fs::readFile(fs::here, **newest), "{\"max_agent_steps\":5}\n");
  home.writeSettings("[");
  // With the file damaged, loading points to the newest backup in its second notice.
  EXPECT_EQ(home.load()->notices.at(1).path, **newest);
}

TEST_F(UpdateSettings, SizesHaveALimit) {
  // The text around the x's takes 9 bytes, so this file has 65527 + 9 = 65536 bytes and can still
  // be read, but not with a theme added. One more x makes 65537, and reading already fails.
  home.writeSettings(R"({"x": ")" + std::string(65527, 'x') + "\"}");
  EXPECT_EQ(set("theme", "dark").error(), Error::SettingsTooLarge);
  home.writeSettings(R"({"x": ")" + std::string(65528, 'x') + "\"}");
  EXPECT_EQ(set("theme", "dark").error(), Error::SettingsPrimaryTooLarge);
}

TEST_F(UpdateSettings, AnyFaultLeavesAFileThatLoads) {
  const std::string older = R"({"theme":"old","workspaces":{"/a":{"effort":"low"}}})";
  for (const auto fault : {FaultyIo::Fault::fails, FaultyIo::Fault::stops, FaultyIo::Fault::powerCut}) {
    faultAtEveryChange(
        fault, [&] { home.writeSettings(older); },
        [&] {
          (void)apply(UserPatch{.set = {{"effort", "max"}}});
        },
        [&] {
          const auto result = home.load();
          ASSERT_TRUE(result);
          EXPECT_TRUE(result->homeSettingsUsable);
          EXPECT_EQ(result->settings.theme, "old");
          // Either the old text or the complete new one, nothing between. Moving the preference
          // out of "/a" leaves an empty "workspaces" object here.
          EXPECT_THAT(home.readSettings(),
                      AnyOf(older, "{\"theme\":\"old\",\"workspaces\":{},\"effort\":\"max\"}\n"));
        });
  }
}

// A writer that minds no lock: changes the file just before it is looked at again.
class Meddler : public Io {
 public:
  Meddler(TestHome& home, int times) : home_(home), times_(times) {}
  Result<native::Handle> open(const native::Handle& folder, std::string_view path,
                              const native::OpenOptions& options) override {
    // Odd opens pass untouched, so a try reads its starting text in peace and meets the change
    // when it looks again. Only even opens use up times_.
    if (path == "settings.json" && ++opened_ % 2 == 0 && times_-- > 0) {
      // The open count goes into the text, so each change differs from the one before and cannot
      // pass for the same content.
      home_.writeSettings(fmt::format(R"({{"max_agent_steps":{}}})", opened_));
    }
    return Io::open(folder, path, options);
  }

 private:
  TestHome& home_;
  int times_;
  int opened_ = 0;
};

TEST_F(UpdateSettings, SomebodyElsesChangeIsNotLost) {
  home.writeSettings("{}");
  {
    // One change spoils the first try; the second starts from the changed file, which is why both
    // keys are there at the end.
    Meddler meddler(home, 1);
    runtime::UseIo use(meddler);
    EXPECT_TRUE(set("theme", "dark"));
  }
  EXPECT_THAT(home.readSettings(), HasSubstr("\"max_agent_steps\":"));
  EXPECT_THAT(home.readSettings(), HasSubstr("\"theme\":\"dark\""));
  // Nine is more than the three tries can use up, so the update runs out of tries first.
  Meddler meddler(home, 9);
  runtime::UseIo use(meddler);
  EXPECT_EQ(set("theme", "light").error(), Error::SettingsConcurrentModification);
}

// Run by the next test in processes of its own.
TEST(UpdateSettingsChild, DISABLED_AddsModels) {
  const std::string userHome(env::get("TEST_UPDATE_HOME").value_or(""));
  const std::string name(env::get("TEST_UPDATE_NAME").value_or(""));
  const HomeDir home = HomeDir::open(userHome, HomeDir::Access::own).value();
  for (int i = 0; i < 10; ++i) {
    // The name goes into each key, giving a0 to a9 in one process and b0 to b9 in the other, so
    // neither writes over the other's keys on purpose.
    const auto result =
        settings::applyPatch(home, UserPatch{.set = {{fmt::format("models.{}{}", name, i), "m"}}});
    ASSERT_TRUE(result) << errorName(result.error());
  }
}

TEST_F(UpdateSettings, TwoProcessesLoseNothing) {
  std::vector<process::Child> children;
  for (const char* name : {"a", "b"}) {
    env::Map environment = env::all();
    environment["TEST_UPDATE_HOME"] = home.path();
    environment["TEST_UPDATE_NAME"] = name;
    auto child =
        process::startChild({.arguments = {native::ownExecutable(), "--gtest_also_run_disabled_tests",
                                           "--gtest_filter=UpdateSettingsChild.*"},
                             .environment = environment,
                             .output = process::Stream::ignore,
                             .errorOutput = process::Stream::ignore});
    ASSERT_TRUE(child);
    children.push_back(std::move(*child));
  }
  // Both children are started before either is waited for, so their updates can overlap. A failed
  // assertion in a child makes its exit code other than 0.
  for (const process::Child& child : children) EXPECT_TRUE(child.wait().exitedWith(0));
  // Two processes with ten keys each make 20; a save based on outdated text would leave fewer.
  EXPECT_EQ(home.load()->settings.models.size(), 20u);
}

TEST_F(UpdateSettings, PermissionRules) {
  using Operation = PermissionPatch::Operation;
  home.writeSettings(R"({"permission":{"bash":{" git * ":"allow"},"web_fetch":"ask"}})");
  ASSERT_TRUE(apply(PermissionPatch{
      .operation = Operation::set, .permission = "bash", .pattern = "git *", .action = RuleAction::deny}));
  ASSERT_TRUE(apply(
      PermissionPatch{.workspace = "/w", .operation = Operation::set, .permission = "edit", .pattern = "*"}));
  // The rule "git *" is matched to the existing " git * ", whose spelling stays while its action
  // changes. The second patch names no action and so writes the default, "ask".
  EXPECT_EQ(home.readSettings(), R"({"permission":{"bash":{" git * ":"deny"},"web_fetch":"ask"},)"
                                 R"("workspaces":{"/w":{"permission":{"edit":{"*":"ask"}}}}})"
                                 "\n");
  EXPECT_EQ(apply(PermissionPatch{.operation = Operation::removeClass,
                                  .ruleClass = PermissionPatch::Class::fetching})
                ->removedRules,
            1u);
  EXPECT_EQ(apply(PermissionPatch{.operation = Operation::remove, .permission = "bash", .pattern = "git *"})
                ->removedRules,
            1u);
  ASSERT_TRUE(apply(PermissionPatch{
      .workspace = "/w", .operation = Operation::remove, .permission = "edit", .pattern = "*"}));
  // Taking out the last rules also takes out the objects around them, up to "permission" and
  // "workspaces".
  EXPECT_EQ(home.readSettings(), "{}\n");
}

TEST_F(UpdateSettings, ANewRuleTakesNothingFromTheOthers) {
  using Operation = PermissionPatch::Operation;
  home.writeSettings(
      R"({"permission":{"*":"ask","bash":"deny","web_fetch":"ask","url":"ask","edit":"deny"}})");
  ASSERT_TRUE(apply(PermissionPatch{
      .operation = Operation::set, .permission = "bash", .pattern = "git *", .action = RuleAction::allow}));
  const auto removed =
      apply(PermissionPatch{.operation = Operation::removeClass, .ruleClass = PermissionPatch::Class::tools});
  EXPECT_EQ(removed->removedRules, 1u);
  // The plain "deny" for bash becomes its "*" pattern, so it still covers what "git *" does not.
  // Of the class, only "edit" goes; "*", "bash", "web_fetch" and "url" stay.
  EXPECT_EQ(home.readSettings(),
            R"({"permission":{"*":"ask","bash":{"*":"deny","git *":"allow"},"web_fetch":"ask","url":"ask"}})"
            "\n");
  home.writeSettings(R"({"permission":"deny"})");  // for everything
  // A single action for everything has no place for a rule of its own, so the patch is refused.
  EXPECT_EQ(apply(PermissionPatch{.operation = Operation::set, .permission = "bash", .pattern = "*"}).error(),
            Error::InvalidSettingsFormat);
}

TEST_F(UpdateSettings, AKeysNewNameWinsOverItsOldOne) {
  home.writeSettings(R"({"statusLine":{"context":true,"session":true},"status_line":{"context":false}})");
  ASSERT_TRUE(set("theme", "dark"));
  // The two objects are merged key by key: "context" is in both and the new name's false wins,
  // while "session" comes from the old one. This happens though the patch only sets the theme.
  EXPECT_EQ(home.readSettings(), R"({"status_line":{"context":false,"session":true},"theme":"dark"})"
                                 "\n");
}

TEST_F(UpdateSettings, WorkspaceFoldersAndMcpServers) {
  using Folder = WorkspaceDirectoryPatch::Operation;
  using Server = ProjectMcpPatch::Operation;
  ASSERT_TRUE(apply(WorkspaceDirectoryPatch{"/w", Folder::add, "/gone/a"}));
  ASSERT_TRUE(apply(ProjectMcpPatch{"/w", Server::approve, "one"}));
  ASSERT_TRUE(apply(ProjectMcpPatch{"/w", Server::approve, "two"}));
  ASSERT_TRUE(apply(ProjectMcpPatch{"/w", Server::reject, "one"}));
  EXPECT_FALSE(apply(WorkspaceDirectoryPatch{"/w", Folder::add, "/gone/a"})->committed);
  // Rejecting "one" took it out of the enabled list as well, so a server stands in one list only.
  EXPECT_EQ(home.readSettings(), R"({"workspaces":{"/w":{"additional_directories":["/gone/a"],)"
                                 R"("enabledMcpjsonServers":["two"],"disabledMcpjsonServers":["one"]}}})"
                                 "\n");
  EXPECT_TRUE(apply(ProjectMcpPatch{"/w", Server::reset, ""})->droppedApprovals);
  ASSERT_TRUE(apply(WorkspaceDirectoryPatch{"/w", Folder::remove, "/gone/a"}));
  EXPECT_EQ(home.readSettings(), "{}\n");
  // The workspace must be an absolute path; "w" is refused even for an operation that needs no
  // directory.
  EXPECT_EQ(apply(WorkspaceDirectoryPatch{"w", Folder::clear, ""}).error(), Error::InvalidDurableField);

  // A server that somebody has refused by hand stays refused.
  home.writeSettings(
      R"({"workspaces":{"/v":{"enabledMcpjsonServers":["one"],"disabledMcpjsonServers":["one"]}}})");
  ASSERT_TRUE(apply(ProjectMcpPatch{"/v", Server::approve, "two"}));
  EXPECT_THAT(home.readSettings(),
              HasSubstr(R"("enabledMcpjsonServers":["two"],"disabledMcpjsonServers":["one"])"));

  // A list that is too long would not be read at all.
  for (int i = 0; i < 16; ++i)
    ASSERT_TRUE(apply(WorkspaceDirectoryPatch{"/w", Folder::add, fmt::format("/gone/{}", i)}));
  // Sixteen directories, /gone/0 to /gone/15, were accepted; this would be the seventeenth.
  EXPECT_EQ(apply(WorkspaceDirectoryPatch{"/w", Folder::add, "/gone/a"}).error(),
            Error::InvalidSettingsFormat);
}

}  // namespace
}  // namespace tarv
