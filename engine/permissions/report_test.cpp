/*
 * Checks both forms of the permissions report and the warnings about rules. The first two tests
 * compare the output for an empty report and for one with rules and grants. The last one feeds
 * single rules through formatReport() and tries names on both sides of each length limit.
 */
#include "engine/permissions/report.h"

#include <gmock/gmock.h>

namespace tarv::permissions {
namespace {

using testing::HasSubstr;

constexpr auto allow = RuleAction::allow, ask = RuleAction::ask, deny = RuleAction::deny;

TEST(PermissionsReport, WithoutRulesAndGrants) {
  PermissionsReport report;
  EXPECT_EQ(formatReport(report),
            "[permissions] mode=auto\n[permissions] configured rules: (none)\n[permissions] session grants: "
            "(none)\n");
  report.mode = PermissionMode::fullAccess;
  EXPECT_THAT(formatReport(report), HasSubstr("mode=full access\n"));
  EXPECT_EQ(reportAsJson(report),
            R"({"kind":"permissions","mode":"full-access","grant_count":0,"grant_scope":"session",)"
            R"("runtime_grants_available":false,"rules_scope":"persistent_config","rules":[],"grants":[]})");
}

TEST(PermissionsReport, RulesAndGrants) {
  const PermissionsReport report{
      .workspace = "/work",
      .rules = {{"bash", "a\tb\xe2\x80\x8b", deny}},
      .grants = {{"bash", "git status"}, {"edit", "/work/**"}, {"read", "/etc/x"}}};
  EXPECT_EQ(formatReport(report),
            "[permissions] mode=auto\n[permissions] configured rules:\n - deny bash -> a\\x09b\\u{200b}\n"
            "[permissions] session grants:\n - bash -> git status\n - edit -> **\n - read -> /etc/x\n");
  // JSON keeps the zero-width space itself and writes the tab as its usual escape.
  EXPECT_THAT(reportAsJson(report),
              HasSubstr(R"("rules":[{"permission":"bash","pattern":"a\tb​","action":"deny"}],"grants":[)"
                        R"({"tool_name":"bash","target_path":"git status","display_target":"git status"})"));
}

TEST(PermissionsReport, WarnsOfNamesThatFitNoToolAnyMore) {
  // Returns the report from its first warning to its end, with the lines on grants, so most checks
  // look for a part of it. Empty means no warning.
  const auto warns = [](std::string permission, RuleAction action = allow) {
    const std::string text = formatReport({.rules = {{std::move(permission), "*", action}}});
    const std::size_t at = text.find("warning: ");
    return at == text.npos ? std::string() : text.substr(at);
  };
  EXPECT_THAT(warns("mcp_docs_search_2"), HasSubstr("this rule allows no tool now"));
  EXPECT_THAT(warns("mcp_docs_search_2", ask), HasSubstr("tarv still asks"));
  EXPECT_THAT(warns("mcp_docs_search_2", deny), HasSubstr("this rule still denies"));
  // In turn: 1 and 02 are not numbers that count, "mcp__2" has nothing between its underscores,
  // and "mcp_a_b" ends in no digit.
  for (const char* fine : {"mcp_docs_search_1", "mcp_docs_search_02", "mcp__2", "mcp_a_b", "bash", "Write"})
    EXPECT_EQ(warns(fine), "") << fine;
  EXPECT_THAT(warns("wirte", deny), HasSubstr("names no tool of tarv's"));
  // With "mcp_" these make 64 characters, exactly the limit; one more letter gets the other
  // warning.
  const std::string letters(60, 'a');
  EXPECT_THAT(warns("mcp_" + letters), HasSubstr("the way an older tarv did"));
  EXPECT_THAT(warns("mcp_" + letters + "a"), HasSubstr("by its permission name"));
  // 4 and 44 make 48 characters before the wildcard, one too many; with 43 letters it is 47, which
  // passes.
  EXPECT_THAT(warns("mcp_" + letters.substr(0, 44) + "*"), HasSubstr("more than 47 characters"));
  EXPECT_EQ(warns("mcp_" + letters.substr(0, 43) + "*"), "");
  EXPECT_EQ(warns("mcp_" + letters.substr(0, 44) + "*", deny), "");
}

}  // namespace
}  // namespace tarv::permissions
