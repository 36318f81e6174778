/*
 * Pins down the toolbox from parsing to answer: which calls count as running a tool, what the host
 * replies for each kind of name, how search results are shortened and ordered, and how titles are
 * guessed from MCP names. FakeMcp takes the place of running servers. The expected replies are
 * compared word for word, so a change to a message has to be made here too.
 */
#include "engine/tools/toolbox.h"

#include <gmock/gmock.h>

#include "engine/tools/rows.h"
#include "engine/tools/toolbox_host.h"

namespace tarv {
namespace {

using testing::HasSubstr;
using testing::Optional;

TEST(Toolbox, RecognisesCallsThatRunATool) {
  using toolbox::RunCall;
  EXPECT_THAT(toolbox::parseCall("toolbox", R"({"run":" x ","arguments":{"a":1}})"),
              Optional(RunCall{" x ", R"({"a":1})"}));
  // Arguments that arrive as JSON text inside a string are unpacked to the object, and the flag
  // records that they did.
  EXPECT_THAT(toolbox::parseCall("toolbox", R"({"run":"x","arguments":"{\"a\":1}"})"),
              Optional(RunCall{"x", R"({"a":1})", true}));
  EXPECT_THAT(toolbox::parseCall("toolbox", R"({"run":"x"})"), Optional(RunCall{"x", "{}"}));
  // Empty arguments become an empty object, yet still count as text. The empty open does not
  // compete with run.
  EXPECT_THAT(toolbox::parseCall("toolbox", R"({"run":"x","open":"","arguments":""})"),
              Optional(RunCall{"x", "{}", true}));
  // None of these can be run: no JSON, no object, a blank name, two actions at once, arguments
  // that are a number or text holding an array, and no run at all.
  for (const char* other :
       {"", "[]", R"({"run":" "})", R"({"run":"x","open":"y"})", R"({"run":"x","arguments":5})",
        R"({"run":"x","arguments":"[1]"})", R"({"open":"x"})"})
    EXPECT_FALSE(toolbox::parseCall("toolbox", other)) << other;
  EXPECT_FALSE(toolbox::parseCall("shell", R"({"run":"x"})"));

  // Unwrapping trims the name, while parseCall above keeps " x " as it was written. The id passes
  // over to the inner call.
  const ToolCall inner = toolbox::unwrapRunCall(
      {.id = "7", .name = "toolbox", .arguments = R"({"run":"read_file ","arguments":{"path":"a"}})"});
  EXPECT_EQ(inner, (ToolCall{.id = "7", .name = "read_file", .arguments = R"({"path":"a"})"}));
  ToolCall outer{.name = "toolbox", .arguments = R"({"run":"x","arguments":""})"};
  // For a toolbox call only the inner arguments are replaced and run stays; the plain call below
  // has its whole arguments replaced.
  toolbox::setRunArguments(outer, R"({"b":2})");
  EXPECT_EQ(outer.arguments, R"({"run":"x","arguments":{"b":2}})");
  ToolCall plain{.name = "x", .arguments = "{}"};
  toolbox::setRunArguments(plain, R"({"b":2})");
  EXPECT_EQ(plain.arguments, R"({"b":2})");
}

class FakeMcp : public McpToolbox {
 public:
  // Covers the three outcomes of find: a ready answer, a bare definition, and nothing.
  // mcp_old_tool belongs to the last, which is what lets the host go on to ask changedSince.
  Result<std::optional<Tool>> find(std::string_view name, const ToolContext&) override {
    if (name == "mcp_a_ready") return Tool{.answer = "done"};
    if (name == "mcp_a_tool") return Tool{.definition = "{}"};
    return std::nullopt;
  }
  bool mayOpen(std::string_view) override { return true; }
  bool changedSince(std::string_view name) override { return name == "mcp_old_tool"; }
};

TEST(Toolbox, TheHostAnswersForEveryName) {
  static constexpr ToolDef tools[] = {toolRows::readFile, toolRows::folderTree};
  FakeMcp mcp;
  // read_file is in the session but not on the menu, and folder_tree is on it, so the two take
  // different ways through open and search.
  const ToolboxHost host({.tools = tools, .hostTools = {"paint"}, .menu = {"folder_tree"}, .mcp = &mcp});
  const std::pair<std::string_view, std::string_view> runs[] = {
      {"toolbox", "toolbox can't run toolbox."},
      {"read_file", "read_file didn't run: toolbox runs a tool only as part of the agent's turn."},
      {"paint", "paint is one of this host's tools; call it directly."},
      {"mcp_a_ready", "done"},
      {"mcp_a_tool", "mcp_a_tool is available now; run it again with toolbox."},
      {"mcp_old_tool",
       "mcp_old_tool is not available to this work: the session's MCP servers changed after it began. Work "
       "that starts "
       "later sees the current servers."},
      {"what", "No tool named what is in the toolbox. Use toolbox search to find it."},
  };
  for (const auto& [name, text] : runs) EXPECT_EQ(host.run(name)->text, text);
  // The user's text differs from the model's: control characters are shown escaped, and an MCP
  // name becomes a readable title.
  EXPECT_EQ(host.run("wh\x01")->displayText, "tarv has no tool named wh\\x01.");
  EXPECT_EQ(host.run("mcp_git_listIssues")->displayText, "tarv can't find Git to list issues.");

  EXPECT_FALSE(*host.open("read_file"));  // not on the menu: the request has it
  EXPECT_THAT((*host.open("folder_tree"))->text.text,
              HasSubstr(R"({"type":"function","name":"folder_tree")"));
  EXPECT_EQ((*host.open("mcp_a_tool"))->text.text, "{}");
  EXPECT_FALSE(*host.open("mcp_none"));
  // The words are a, tree, of and folders. The name read_file also contains an a, but that tool is
  // off the menu, so one result remains.
  EXPECT_EQ(host.search("a TREE of folders").size(), 1u);
  EXPECT_TRUE(host.search("paint").empty());

  ToolContext context;
  context.toolbox = &host;
  const auto found = tools::parseToolbox(context, R"({"search":"tree"})");
  const std::string answer = (*found)->run(context)->text;
  EXPECT_THAT(answer, HasSubstr(R"("tools":[{"name":"folder_tree")"));
  EXPECT_THAT(answer, HasSubstr(R"("arguments":{"type":"object")"));
}

TEST(Toolbox, SearchResultsAreShortAndOrdered) {
  using toolSearch::firstSentence;
  EXPECT_EQ(firstSentence(" Reads v1.2 files. More.").text, "Reads v1.2 files.");
  EXPECT_EQ(firstSentence("Reads tables, e.g. xlsx. More.").text, "Reads tables, e.g. xlsx.");
  EXPECT_EQ(firstSentence("读取表格。更多。").text, "读取表格。");
  // The limit of 100 falls inside the second word, which begins after 95 letters and a space, so
  // the cut moves back to the end of the first.
  const std::string longText = std::string(95, 'a') + " bcdefghijk, and more";
  EXPECT_EQ(firstSentence(longText).text, std::string(95, 'a'));
  EXPECT_TRUE(firstSentence(longText).clipped);
  // A match of the whole query beats five name hits without one. With three hits on either side,
  // the one with more in the name comes first.
  EXPECT_TRUE(toolSearch::resultOrder({.match = true}, {.nameHits = 5}));
  EXPECT_TRUE(
      toolSearch::resultOrder({.nameHits = 2, .descriptionHits = 1}, {.nameHits = 1, .descriptionHits = 2}));
}

TEST(McpTitles, AreGuessedFromNames) {
  using mcpTitles::titleFromToolName;
  struct Case {
    std::string_view name, server;
    std::optional<std::string> title;
  };
  // Without a server, git_list_issues could be split after git or after git_list, so the title
  // stays general. In the my.server row the dot matches an underscore, and the server's name
  // repeated in the tool's name is dropped.
  const Case cases[] = {
      {"mcp_git_list", "", "Git to list"},
      {"mcp_git_list_issues", "", "an MCP tool"},
      {"mcp_git_list_issues", "git", "Git to list issues"},
      {"mcp_my_server_my_server_getURLNow", "my.server", "My_server to get url now"},
      {"mcp_", "", {}},
      {"mcp__x", "", {}},
      {"read_file", "", {}},
  };
  for (const Case& c : cases) EXPECT_EQ(titleFromToolName(c.name, c.server), c.title) << c.name;
}

}  // namespace
}  // namespace tarv
