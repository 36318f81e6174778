/*
 * Feeds small JSON texts to parseHookFile and compares the hooks kept and the problems told; the
 * last test asks Matcher directly. Most expectations join the hook count and the messages in one
 * string, so a case fixes both what a mistake costs and what the user reads. One test holds a
 * literal id cut from a digest and fails when the hashed content changes.
 */
#include "engine/hooks/hook_file.h"

#include <fmt/format.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace tarv::hooks {
namespace {

using testing::ElementsAre;

// The problems of a file with this one entry, and how many hooks it gives.
std::string read(std::string_view event, std::string_view entry, Source source = Source::project,
                 std::string_view matcher = "") {
  // Doubled braces are how fmt writes a single one. The entry goes in unquoted, so a case can be
  // any JSON value, such as 7.
  const HookFile file = parseHookFile(
      fmt::format(R"({{"hooks":{{"{}":[{{"matcher":"{}","hooks":[{}]}}]}}}})", event, matcher, entry), source,
      "");
  // Gives "1 unknown key \"x\"" for one hook and one problem. Paths are not part of it.
  std::string told = std::to_string(file.hooks.size());
  for (const FileProblem& problem : file.problems) told += " " + problem.message;
  return told;
}

TEST(HookFile, AMistakeCostsOnlyItsEntry) {
  const struct {
    const char* entry;
    const char* expected;
  } cases[] = {
      {R"({"type":"command","command":"true"})", "1"},
      {R"({"type":"command","command":["a","b"],"id":"x.1"})", "1"},
      {R"({"type":"command","command":"a","args":[]})", "1"},
      {R"({"type":"command","command":"a","x":1})", "1 unknown key \"x\""},
      {R"(7)", "0 a hook must be an object"},
      {R"({"command":"a"})", "0 type must be \"command\""},
      {R"({"type":"prompt"})", "0 type \"prompt\" is not supported yet"},
      {R"({"type":"command","command":["a",""]})",
       "0 command must be a non-empty string or a list of strings"},
      {R"({"type":"command","command":["a"],"args":["b"]})", "0 args needs a command string"},
      {R"({"type":"command","command":"a","timeout":0})", "0 timeout must be a number of seconds above 0"},
      {R"({"type":"command","command":"a","timeout":601})", "1 timeout is above 600 seconds; tarv uses 600"},
      {R"({"type":"command","command":"a","on_failure":"block","onFailure":"continue"})",
       "0 on_failure and onFailure disagree"},
      {R"({"type":"command","command":"a","id":"a b"})",
       "0 id must be 1 to 128 letters, digits, dots, dashes, or underscores"},
      {R"x({"type":"command","command":"a","if":"Bash(rm *)"})x",
       "0 \"if\" is not supported yet; this hook is skipped"},
  };
  for (const auto& [entry, expected] : cases) EXPECT_EQ(read("PreToolUse", entry), expected) << entry;

  const char* fine = R"({"type":"command","command":"true"})";
  // An unknown event loses the hook and so counts 0, while a needless matcher on Stop is dropped
  // and the hook still counts 1.
  EXPECT_EQ(read("TurnEnd", fine), "0 unknown event \"TurnEnd\"");
  EXPECT_EQ(read("Stop", fine, Source::project, "Bash"), "1 Stop has no matcher; this matcher is ignored");
  EXPECT_EQ(read("PreToolUse", fine, Source::project, "(?i)a"), "0 matcher \"(?i)a\" is not valid");
  // The same entry reports its unknown key in the table above; from a claude file it passes
  // silently.
  EXPECT_EQ(read("PreToolUse", R"({"type":"command","command":"a","x":1})", Source::claudeUser), "1");
}

TEST(HookFile, OnlyTheUsersFileSpeaksOfWorkspaces) {
  // "/other" holds a 7 where an object belongs. That the profile gives no problems shows that
  // entries of other workspaces are not read.
  const char* text = R"({"claude_settings": true, "workspaces": {
      "/w": {"hooks": {"Stop": [{"hooks": [{"type": "command", "command": "a"}]}]}},
      "/other": {"hooks": 7}}})";
  const HookFile users = parseHookFile(text, Source::profile, "/w");
  ASSERT_EQ(users.hooks.size(), 1u);
  EXPECT_EQ(users.hooks[0].source, Source::workspace);
  EXPECT_EQ(users.hooks[0].path, R"(workspaces["/w"].hooks.Stop[0].hooks[0])");
  EXPECT_TRUE(users.claudeSettings && users.problems.empty());

  const HookFile projects = parseHookFile(text, Source::project, "/w");
  EXPECT_TRUE(projects.hooks.empty() && !projects.claudeSettings);
  // One problem for each of the two profile keys, and none that calls them unknown.
  EXPECT_EQ(projects.problems.size(), 2u);
}

// The digest is what people have agreed to: it must stay the same from one tarv to the next.
TEST(HookFile, DigestCoversWhatRuns) {
  // The entries name no id, so each gets the first six bytes of its digest in hex, and comparing
  // ids compares digests. at(0) throws if the entry was refused.
  const auto digestOf = [](const char* entry) {
    const std::string text =
        fmt::format(R"({{"hooks":{{"PreToolUse":[{{"matcher":"Bash","hooks":[{}]}}]}}}})", entry);
    return parseHookFile(text, Source::project, "").hooks.at(0).id;
  };
  const std::string plain = digestOf(R"({"type":"command","command":"a b"})");
  EXPECT_EQ(plain, "7356e02cf801");
  // 60 seconds equal the default of 60'000 ms; what is hashed is the resulting value, not whether
  // the key was written.
  EXPECT_EQ(digestOf(R"({"type":"command","command":"a b","timeout":60})"), plain);
  // Each differs from the plain entry in one thing: a second space, a list for a string, the
  // timeout, or the failure mode.
  for (const char* other :
       {R"({"type":"command","command":"a  b"})", R"({"type":"command","command":["a b"]})",
        R"({"type":"command","command":"a b","timeout":5})",
        R"({"type":"command","command":"a b","on_failure":"block"})"})
    EXPECT_NE(digestOf(other), plain) << other;
}

TEST(HookFile, MatchersNameSubjectsOrSearchThem) {
  // Dereferences the compiled matcher, so it suits valid patterns only; the invalid ones are
  // checked by their error below.
  const auto accepts = [](const char* matcher, const char* subject) {
    return Matcher::compile(matcher)->accepts(subject);
  };
  // Empty pieces between bars are skipped, and a pattern such as "Edit.*" may match in the middle
  // of a subject.
  EXPECT_TRUE(accepts("", "x") && accepts("*", "") && accepts("Bash||Edit|", "Edit") &&
              accepts("Edit.*", "NotebookEdit"));
  // Plain names must equal the whole subject: "Bash" does not accept "BashTool".
  EXPECT_FALSE(accepts("Bash|Edit", "BashTool") || accepts("Bash", "") || accepts("^my-tool$", "my-tool2"));
  // Nothing but bars is an error, although an empty matcher accepts everything tried above.
  EXPECT_EQ(Matcher::compile("||").error(), Error::InvalidMatcher);
  EXPECT_EQ(Matcher::compile(std::string(1025, 'a')).error(), Error::MatcherTooLong);
}

}  // namespace
}  // namespace tarv::hooks
