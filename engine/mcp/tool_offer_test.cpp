/*
 * Checks how a tool definition behaves as the limits tighten: whole, with cut instructions, then
 * rejected. The steps share one tool and one table, so each builds on the one before. The other
 * tests pin the scores of the name matching and when a name is clear enough to be chosen.
 */
#include "engine/mcp/tool_offer.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "engine/mcp/names.h"

namespace tarv::mcp_tools {
namespace {

using testing::ElementsAre;
using testing::EndsWith;
using testing::HasSubstr;

TEST(McpToolOffers, KeepToTheLimits) {
  McpToolDescription tool{.name = "search",
                          .modelName = "repo_search",
                          .description = "Finds <code>.\n",
                          .inputSchema = "{\"type\":\"object\"}"};
  ContextLimitTable limits = contextLimits::defaults();
  // Without server instructions the description keeps its final line break, escaped like the angle
  // brackets.
  EXPECT_EQ(offerTool(tool, limits).text,
            R"({"type":"function","name":"search","description":"Finds &lt;code&gt;.&#x0a;",)"
            R"("inputSchema":{"type":"object"}})");

  tool.serverInstructions = "first\nsecond";
  auto& instructions = limits[static_cast<int>(ContextLimitKind::mcpServerInstructions)];
  // Eight bytes end inside "second", so the cut goes back to the line's end and "second"
  // disappears entirely.
  instructions = {8, false, ContextLimitSource::global};
  const McpToolOffer cut = offerTool(tool, limits);
  EXPECT_FALSE(cut.rejected);
  EXPECT_THAT(cut.text, HasSubstr(R"(action=\"truncated\" observed_bytes=\"12\" effective_bytes=\"8\")"));
  EXPECT_THAT(cut.text, testing::Not(HasSubstr("second")));
  EXPECT_EQ(cut.note,
            "The server instructions for repo_search were cut: they are 12 bytes, over 8 bytes, the "
            "mcp_server_instructions_bytes limit set in your settings; change it with --context-limit "
            "mcp_server_instructions_bytes=BYTES|off");

  // The limit on instructions still applies, so this also shows that a rejection wins over a cut.
  limits[static_cast<int>(ContextLimitKind::mcpSelectedSchema)].value = 10;
  const McpToolOffer refused = offerTool(tool, limits);
  EXPECT_TRUE(refused.rejected);
  EXPECT_THAT(refused.text,
              testing::StartsWith(R"({"context_limit_rejection":{"name":"mcp_selected_schema_bytes")"));
  EXPECT_THAT(refused.note, testing::StartsWith("repo_search was left out: its schema is "));
}

TEST(McpNames, Scores) {
  EXPECT_EQ(matchScore("repo/search_code", "search_code"), 131u);
  EXPECT_EQ(matchScore("search_code", "search"), 126u);
  // A difference in case costs 20 points against the line above.
  EXPECT_EQ(matchScore("search_code", "Search"), 106u);
  EXPECT_EQ(matchScore("create_issue", "issue create"), 90u);
  EXPECT_EQ(matchScore("get_file_contents", "gfc"), 43u);
  EXPECT_EQ(matchScore("create_issue", "issue xyz"), 20u);
  EXPECT_EQ(matchScore("create_issue", "qqq"), 0u);
}

TEST(McpNames, OnlyAClearWinnerIsMeant) {
  const std::vector<std::string> names = {"create_issue", "close_issue", "issue_list", "get_file"};
  EXPECT_EQ(findName(names, "issue_l").name, "issue_list");
  // All three issue names contain the word, but only issue_list begins with it.
  EXPECT_EQ(findName(names, "issue").name, "issue_list");
  // Two names match equally well, so both are suggested.
  EXPECT_THAT(findName(names, "_issue").closest, ElementsAre("create_issue", "close_issue"));
  // Initials alone are too weak to choose a name, though get_file is the only match; it is merely
  // suggested.
  EXPECT_EQ(findName(names, "gf").name, "");
  EXPECT_THAT(findName(names, "gf").closest, ElementsAre("get_file"));
}

}  // namespace
}  // namespace tarv::mcp_tools
