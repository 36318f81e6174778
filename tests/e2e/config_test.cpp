// tarv config and tarv workspace: what they show, what they change, and what they leave alone.
#include <fmt/format.h>
#include <gmock/gmock.h>

#include "tests/e2e/tarv.h"

namespace tarv::test::e2e {
namespace {

using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

// A fresh fixture, and so a fresh tarv, is built for each test; environment changes made through
// it end with the test.
class Config : public testing::Test {
 protected:
  // The output of a successful run; else "status: errors".
  std::string run(std::vector<std::string> arguments) {
    // Folds status and both streams into one string, so that a single comparison covers them: a
    // refused value comes back as "1: tarv config: ...". On success the errors are dropped; a test
    // that wants warnings has to call tarv.run itself.
    const Ended ended = tarv.run(std::move(arguments));
    return ended.status == 0 ? ended.output
                             : fmt::format("{}: {}{}", ended.status, ended.output, ended.errors);
  }
  std::string config(std::vector<std::string> arguments) {
    arguments.insert(arguments.begin(), "config");
    return run(std::move(arguments));
  }
  std::string settings() { return tarv.home.read(".tarv/settings.json"); }

  Tarv tarv;
};

// The steps build on one another: two keys are added to a file with content of its own, both are
// taken out again, and then the file is broken.
TEST_F(Config, SetsAndKeepsEverythingElseAsItStands) {
  // The key "//", the unknown key "mine" and the number 1.50 have to survive. Read as a
  // floating-point number and written again, 1.50 could come back as 1.5.
  const std::string text = "{\n  \"//\": \"my notes\",\n  \"theme\": \"dark\",\n  \"mine\": [1.50, {}]\n}\n";
  tarv.home.write(".tarv/settings.json", text);
  EXPECT_EQ(config({"set", "fast_mode", "on"}), "fast_mode set to true in ~/.tarv/settings.json.\n");
  // "on" and "true" are the same value here, so the second call finds nothing to change and says
  // so.
  EXPECT_EQ(config({"set", "fast_mode", "true"}), "fast_mode is already true.\n");
  EXPECT_EQ(parsed(config({"set", "sound.max", "off", "--json"})).find("changed")->boolean(), true);
  // Compared as raw text, because the order of the members and the spelling 1.50 count. The layout
  // may change: the array, on one line before, is now spread over several.
  EXPECT_THAT(settings(),
              StartsWith("{\n  \"//\": \"my notes\",\n  \"theme\": \"dark\",\n  \"mine\": [\n    1.50,"));
  EXPECT_EQ(config({"unset", "sound.max"}), "sound.max removed from ~/.tarv/settings.json.\n");
  EXPECT_EQ(config({"unset", "fast_mode"}), "fast_mode removed from ~/.tarv/settings.json.\n");
  EXPECT_EQ(config({"unset", "fast_mode"}), "fast_mode isn't set in ~/.tarv/settings.json.\n");
  // Both sides pass through the same parser and writer, so the new layout doesn't matter. An empty
  // "sound" object left behind by unset sound.max would still show as a difference.
  EXPECT_EQ(json::toText(parsed(settings())), json::toText(parsed(text)));
  // From here on the file can't be parsed. Writing and reading commands must fail, and the last
  // check compares the file byte for byte, since a save would destroy what the user can still
  // mend.
  tarv.home.write(".tarv/settings.json", "{ // comments are no JSON\n}");
  EXPECT_EQ(config({"set", "fast_mode", "on"}),
            "1: tarv config: failed to save ~/.tarv/settings.json: it isn't valid JSON; fix it or move it "
            "aside\n");
  EXPECT_EQ(config({}), "1: tarv config: ~/.tarv/settings.json isn't valid JSON\n");
  EXPECT_EQ(tarv.run({"theme"}).errors, "tarv theme: ~/.tarv/settings.json isn't valid JSON\n");
  EXPECT_EQ(settings(), "{ // comments are no JSON\n}");
}

// Chords are compared without regard to case: Alt+M is stored, alt+m finds it. Setting the other
// spelling is refused as a duplicate instead of adding a second entry for the same key.
TEST_F(Config, ShortcutsAreSetByChord) {
  EXPECT_EQ(config({"set", "shortcuts.Alt+M", "/fast on"}),
            "shortcuts.Alt+M set to /fast on in ~/.tarv/settings.json.\n");
  EXPECT_EQ(config({"get", "shortcuts.alt+m"}), "/fast on\n");
  EXPECT_THAT(config({"set", "shortcuts.alt+m", "/help"}), HasSubstr("that key already has a shortcut"));
  EXPECT_THAT(config({"set", "shortcuts.ctrl+c", "/help"}), HasSubstr("ctrl+c is reserved for tarv: it "));
  // The refusals differ in what is wrong: here the command, next a value without its slash, and
  // then a chord without a modifier.
  EXPECT_THAT(config({"set", "shortcuts.ctrl+1", "/logout google"}),
              HasSubstr("not available from shortcuts"));
  EXPECT_THAT(config({"set", "shortcuts.ctrl+1", "fast"}), HasSubstr("(use an tarv command line such as"));
  EXPECT_THAT(config({"set", "shortcuts.m", "/help"}), HasSubstr("(use a key chord such as"));
  // A shortcut may also hold an object. Its members are then reached by a longer path, as with
  // shortcuts.CTRL+1.model below.
  const std::string preset = R"({"provider":"codex","model":"m","effort":"low","fast_mode":false})";
  EXPECT_THAT(config({"set", "shortcuts.ctrl+1", preset}), StartsWith("shortcuts.ctrl+1 set to "));
  EXPECT_EQ(config({"get", "shortcuts.CTRL+1.model"}), "m\n");
  EXPECT_THAT(config({"unset", "shortcuts.alt+m"}), HasSubstr("removed"));
  EXPECT_THAT(config({"unset", "shortcuts.ctrl+1"}), HasSubstr("removed"));
  // With both entries gone the surrounding "shortcuts" object must be gone too, or the file would
  // hold more than {}.
  EXPECT_EQ(settings(), "{}\n");
}

TEST_F(Config, GetAnswersWithWhatARunUses) {
  // Four sources speak at once: the user's file, the entry for this workspace within it, the
  // project's .tarv.json, and the environment. In the format string doubled braces stand for
  // single ones, and the lone {} takes the workspace path.
  tarv.home.write(
      ".tarv/settings.json",
      fmt::format(
          R"({{"permission_mode": "ask", "max_agent_steps": 7, "tool_placement": {{"shell": "toolbox"}},
                      "workspaces": {{"{}": {{"effort": "low"}}}}, "effort": "high", "them": "x"}})",
          tarv.workspace.path()));
  // Both files set max_agent_steps. The user's 7 wins over the project's 3, while context, which
  // the user's file leaves out, comes from here.
  tarv.workspace.write(".tarv.json", R"({"max_agent_steps": 3, "context": false})");
  tarv.environment["TARV_PERMISSION_MODE"] = "yolo";
  // Answers use the current names, whatever was written: yolo reads back as full-access, toolbox
  // as on_demand, and statusLine is answered as status_line. With --global the environment is
  // passed over, so permission_mode is ask again. For effort the workspace entry's low beats the
  // general high.
  const std::pair<std::vector<std::string>, std::string> cases[] = {
      {{"get", "fast_mode"}, "false\n"},
      {{"get", "fast_mode", "--show-origin"}, "default\tfalse\n"},
      {{"get", "permission_mode", "--show-origin"}, "env:TARV_PERMISSION_MODE\tfull-access\n"},
      {{"get", "permission_mode", "--global"}, "ask\n"},
      {{"get", "max_agent_steps", "--show-origin"}, "file:~/.tarv/settings.json\t7\n"},
      {{"get", "context", "--show-origin"}, "file:.tarv.json\tfalse\n"},
      {{"get", "effort", "--show-origin"}, fmt::format("workspace:{}\tlow\n", tarv.workspace.path())},
      {{"get", "tool_placement.shell"}, "on_demand\n"},
      {{"get", "tool_placement.monitor"}, "on_demand\n"},
      {{"get", "statusLine"},
       "status_line.context=false\nstatus_line.session=false\nstatus_line.workspace=false\n"},
      {{"get", "provider"}, "gateway\n"},
  };
  for (const auto& [arguments, output] : cases) {
    // The table's entries are const, so the leading word goes into a copy.
    std::vector<std::string> line = arguments;
    line.insert(line.begin(), "config");
    EXPECT_EQ(tarv.run(line).output, output);
  }
  // A known key without a value is a failure with status 1, unlike a misspelt key, which counts as
  // wrong usage with status 2.
  EXPECT_EQ(config({"get", "review_model", "--json"}),
            "1: {\"kind\":\"config\",\"error\":\"review_model isn't set\",\"code\":\"ConfigKeyNotSet\"}\n");
  // Called directly because both streams are needed. The list shows what a file holds, so the
  // project's 3 appears here although get answers 7.
  const Ended listed = tarv.run({"config", "--show-origin"});
  EXPECT_THAT(listed.output, StartsWith("file:.tarv.json\tmax_agent_steps=3\n"));
  EXPECT_EQ(listed.errors,
            "tarv config: unknown setting them in ~/.tarv/settings.json (did you mean theme?)\n");
  const json::Value json = parsed(config({"list", "--json"}));
  EXPECT_EQ(text(json.find("unknown")->array()->front(), "suggestion"), "theme");
}

// Status 2 stands for a command line that makes no sense, status 1 for a well-formed one that is
// refused, such as a bad value. Prefixes are compared, so usage text that follows isn't pinned
// down in full.
TEST_F(Config, MistakesAreSentences) {
  const std::pair<std::vector<std::string>, std::string> cases[] = {
      {{"--project"}, "2: tarv config: --project goes with tarv config schema\nusage: tarv config ["},
      {{"GET", "fast_mode"}, "2: tarv config: the first word is list, get, set, unset, or schema\n"},
      {{"set", "fast_mode=true"}, "2: tarv config: set takes the key and the value as two words"},
      {{"set", "fast_mode"}, "2: tarv config: set needs a key and a value"},
      {{"set", "a", "b", "c"}, "2: tarv config: takes at most a command, a key, and a value"},
      {{"schema", "--json"}, "2: {\"kind\":\"config\",\"error\":\"schema takes only --project\""},
      {{"set", "theme", "dark", "--workspace"}, "2: tarv config: preferences apply to every workspace"},
      {{"get", "themee"}, "2: tarv config: unknown setting themee (did you mean theme?)\nusage: "},
      {{"get", "themee", "--json"},
       "2: {\"kind\":\"config\",\"error\":\"unknown setting\",\"code\":\"UnknownConfigSetting\"}\n"},
      {{"set", "fast_mode", "yes"}, "1: tarv config: invalid value for fast_mode: yes (use true or false)\n"},
      {{"unset", "provider"},
       "1: tarv config: can't change provider with tarv config; use tarv provider <name>\n"},
  };
  for (const auto& [arguments, message] : cases) EXPECT_THAT(config(arguments), StartsWith(message));
  // The failed set commands must not have created the file either.
  EXPECT_FALSE(fs::readFile(tarv.home.folder(), ".tarv/settings.json"));
}

// Six processes change the same file. If one read it before another had saved and wrote it
// afterwards, the other's key would be lost.
TEST_F(Config, ManyMayWriteAtOnce) {
  const std::pair<const char*, const char*> changes[] = {{"fast_mode", "on"},       {"sound.max", "on"},
                                                         {"effort", "low"},         {"theme", "dark"},
                                                         {"session_titles", "off"}, {"context", "off"}};
  std::vector<process::Child> running;
  // All are started before the first wait, so that they can overlap.
  for (const auto& [key, value] : changes) running.push_back(tarv.start({"config", "set", key, value}));
  for (process::Child& child : running) EXPECT_TRUE(child.wait().exitedWith(0));
  // A failed get comes back from run() with "status: " in front, and none of the values written
  // here has a colon, so a colon means that a key is missing.
  for (const auto& [key, value] : changes) EXPECT_THAT(config({"get", key, "--global"}), Not(HasSubstr(":")));
}

TEST_F(Config, TheSchemaNamesWhatEachFileMayHold) {
  const json::Value user = parsed(config({"schema"}));
  const json::Value* keys = user.find("properties");
  // The schema carries limits as well as names, so an editor can reject 81 before tarv sees it.
  EXPECT_EQ(keys->find("auto_compact_percent")->find("maximum")->integer(), 80);
  // The two keys are checked in opposite directions: shortcuts belong to the top level and not to
  // a workspace entry, additional_directories the other way round.
  EXPECT_TRUE(keys->find("shortcuts") && !keys->find("additional_directories"));
  const json::Value* entry = user.find("$defs")->find("workspace")->find("properties");
  EXPECT_TRUE(entry->find("additional_directories") && !entry->find("shortcuts"));
  const json::Value project = parsed(config({"schema", "--project"}));
  std::string names;
  // A space follows each name, the last one too. Comparing the joined string pins the order and
  // rules out further keys.
  for (const json::Member& member : *project.find("properties")->object()) names += member.key + " ";
  EXPECT_EQ(names, "$schema context max_agent_steps max_tool_result_bytes provider_order provider_strict ");
}

TEST_F(Config, AWorkspaceHasFurtherFolders) {
  ASSERT_TRUE(fs::makeDir(tarv.home.folder(), "lib"));
  // The words after the script become $0 and $1, so the paths need no quoting of their own within
  // it.
  shell({"ln -s \"$0\" \"$1\"", tarv.home.path("lib"), tarv.workspace.path("link")});
  const std::string lib = tarv.home.path("lib");
  EXPECT_THAT(run({"workspace"}), HasSubstr("[workspace] additional directories: (none)\n"));
  // The link is given, but the folder it points to is saved: the expected line shows lib.
  EXPECT_THAT(
      run({"workspace", "add", "link"}),
      HasSubstr(fmt::format("add link saved_changed=true runtime_changed=true launch_flag_can_restore="
                            "false\n[workspace] additional directories:\n - {} saved=true",
                            lib)));
  // Adding the target by its own path finds it there already, which holds only if links are
  // resolved before comparing.
  const json::Value again = parsed(run({"workspace", "add", lib, "--json"}));
  EXPECT_EQ(again.find("changed")->boolean(), false);
  const std::pair<std::vector<std::string>, std::string> cases[] = {
      {{"workspace", "add", "."}, "1: tarv workspace: the primary workspace cannot be added or removed\n"},
      {{"workspace", "add", "none"}, "1: tarv workspace: directory does not exist\n"},
      {{"workspace", "remove", "none"},
       "1: tarv workspace: directory is not configured as an additional workspace\n"},
      {{"workspace", "add"}, "2: usage: tarv workspace [list|add PATH|remove PATH|clear] [--json]\n"},
      {{"workspace", "frob", "--json"},
       "2: {\"kind\":\"workspace\",\"error\":\"invalid arguments\",\"code\":\"InvalidWorkspaceArgs\"}\n"},
  };
  for (const auto& [arguments, message] : cases) EXPECT_EQ(run(arguments), message);
  // Removal resolves the link as well. Afterwards no empty workspace entry may stay in the file.
  EXPECT_THAT(run({"workspace", "remove", "link"}), HasSubstr("additional directories: (none)\n"));
  EXPECT_EQ(settings(), "{}\n");

  // The entry's name is written in another way, and what it holds still counts.
  tarv.home.write(".tarv/settings.json",
                  fmt::format(R"({{"workspaces":{{"{}/":{{"effort":"low"}}}}}})", tarv.workspace.path()));
  // The key in the file ends in a slash and the workspace path doesn't. Adding a folder must still
  // leave effort from that entry in force.
  EXPECT_THAT(run({"workspace", "add", "link"}), HasSubstr("saved_changed=true"));
  EXPECT_EQ(config({"get", "effort"}), "low\n");
}

}  // namespace
}  // namespace tarv::test::e2e
