#include "engine/tools/call_titles.h"

#include <gtest/gtest.h>

#include "engine/shell/rows.h"
#include "engine/tools/rows.h"

namespace tarv {
namespace {

json::Value parsed(std::string_view text) {
  return json::parse(text).value();
}

TEST(CallTitles, SayWhatIsDoneToWhat) {
  static const ToolDef table[] = {toolRows::readFile, toolRows::editFile, toolRows::folderTree,
                                  shell::toolRow()};
  const std::string longCommand = R"({"action":"run","command":": )" + std::string(90, 'x') +
                                  R"( ghp_aB3dE5gH7jK9mN1pQ3sT5vW7yZ9bC1dE3fG5 | cat -n"})";
  struct Case {
    std::string_view name, arguments;
    std::string title;
  };
  const Case cases[] = {
      {"read_file", R"({"path":"src/a.cpp"})", "Reading src/a.cpp"},
      {"edit_file", R"({"path":"a\nb"})", "Editing a b"},
      {"read_file", R"({"path":" "})", "Reading file"},
      {"folder_tree", "{}", "Mapping workspace"},
      {"shell", R"({"action":"run","command":"cat > /w/a <<X\nhi\nX"})", "Running cat > ./a <<X hi X"},
      {"shell", R"({"action":"run"})", "Running shell request"},
      {"shell", longCommand, "Running : " + std::string(90, 'x') + " [redacted] | cat -n"},
      {"read_file", "{", "Trying read_file with arguments tarv can't read"},
      {"paint", "{}", "Trying a tool tarv doesn't have: paint"},
      {"exa_search", R"({"query":"cats","allowed_domains":["a","b","c","d"]})",
       "Searching cats | allowed: a, b, c +1"},
      {"exa_search", "", "Searching web"},
  };
  for (const Case& c : cases) {
    EXPECT_EQ(tools::describeCall(table, {.name = std::string(c.name), .arguments = std::string(c.arguments)},
                                  "/w"),
              c.title);
  }
}

TEST(CallTitles, ShowOneArgument) {
  using enum SummaryField;
  struct Case {
    SummaryField field;
    std::string_view arguments, title;
  };
  const Case cases[] = {
      {open, R"({"open":"skill:x/review/SKILL.md"})", "review"},
      {open, R"({"open":"/s/review/"})", "review"},
      {open, R"({"open":"mcp_a_b"})", "mcp_a_b"},
      {open, R"({"open":" "})", "-"},
      {search, R"({"server":" git ","search":"issues"})", "git's tools for issues"},
      {search, "{}", "skills and tools"},
      {path, R"({"path":1})", "-"},
      {url, R"({"url":"https://me:secret@x.org/"})", "https://[redacted]@x.org/"},
  };
  for (const Case& c : cases)
    EXPECT_EQ(tools::callTitle(c.field, parsed(c.arguments)).value_or("-"), c.title) << c.arguments;
}

TEST(CallTitles, LabelsTellHowItEnded) {
  EXPECT_EQ(tools::activityLabel("x"), "Using x");
  EXPECT_EQ(tools::activityLabel("x", ""), "Used x");
  EXPECT_EQ(tools::activityLabel("x", "Failed"), "Couldn't use x");
  EXPECT_EQ(tools::activityLabel("x", "Denied"), "Didn't use x · denied");
}

TEST(CallTitles, CommandsAreShownFromTheWorkspace) {
  const std::pair<std::string_view, std::string_view> cases[] = {
      {"cd . && make\n  test", "make test"},
      {"cd . &&", "cd . &&"},
      {"ls /w/app/src /w/application", "ls ./src /w/application"},
      {"cat x/w/app", "cat x/w/app"},
  };
  for (const auto& [command, shown] : cases)
    EXPECT_EQ(tools::normalizeWorkingDirPrefix(command, "/w/app/"), shown);
}

}  // namespace
}  // namespace tarv
