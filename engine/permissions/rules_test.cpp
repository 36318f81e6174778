#include "engine/permissions/rules.h"

#include <gtest/gtest.h>

#include "engine/base/system/env.h"

namespace tarv::permissions {
namespace {

constexpr auto allow = RuleAction::allow, ask = RuleAction::ask, deny = RuleAction::deny;

std::optional<RuleAction> bash(std::vector<PermissionRule> rules, std::string command) {
  return evaluateRules(rules,
                       {.names = {"bash", "run_command"}, .text = std::move(command), .command = true});
}

std::optional<RuleAction> fetch(PermissionRule rule, std::string subject) {
  return evaluateRules(std::span(&rule, 1), {.names = {"web_fetch"}, .text = std::move(subject)});
}

TEST(Rules, TheLastOneThatFitsDecides) {
  const PermissionRule status{"bash", "git status", allow}, all{"bash", "git *", deny};
  EXPECT_EQ(bash({status, all}, "git status"), deny);
  EXPECT_EQ(bash({all, status}, "git status"), allow);
  EXPECT_EQ(bash({all}, "ls"), std::nullopt);
  EXPECT_EQ(bash({{"run_*", "*", ask}}, "ls"), ask);
}

TEST(Rules, AWildcardAllowsOnlyPlainCommands) {
  const PermissionRule git{"bash", "git *", allow};
  for (const char* command : {"git log --oneline", "git commit -m 'a; b'", "git log  -3",
                              "git add 'Übersicht.md'", "git add Übersicht.md"})
    EXPECT_EQ(bash({git}, command), allow) << command;
  for (const char* command : {"git log; rm x", "GIT_DIR=x git log", "git log | less", "git log `x`",
                              "git log \"x\"", "git log $x", "git log > x", "git log\nrm x", "git log \\\nx",
                              "git 'log", "git log ", "git log 'a\nb'", "git \xe9"})
    EXPECT_EQ(bash({git}, command), std::nullopt) << command;
  EXPECT_EQ(bash({{"bash", "echo '*'", allow}}, "echo '*'"), allow);
  EXPECT_EQ(bash({{"bash", "echo '*'", allow}}, "echo 'x'"), std::nullopt);
  EXPECT_EQ(bash({{"bash", "ls", allow}}, "ls -la"), std::nullopt);
  EXPECT_EQ(bash({{"bash", "a && b", allow}}, "a && b"), allow);  // exactly this
  EXPECT_EQ(bash({{"bash", "rm *", deny}}, "rm -rf /; echo"), deny);
}

TEST(Rules, PatternsOfPaths) {
  EXPECT_TRUE(patternMatches("src/**", "src"));
  EXPECT_TRUE(patternMatches("src/**", "src/a/b.txt"));
  EXPECT_FALSE(patternMatches("src/**", "srcx"));
  EXPECT_TRUE(patternMatches("/**", "/etc"));
  EXPECT_FALSE(patternMatches("/**", "etc"));
  EXPECT_TRUE(patternMatches("*", ""));
  EXPECT_FALSE(patternMatches("?", ""));
  EXPECT_TRUE(patternMatches("a*b*c", "aXbXbc"));
}

TEST(Rules, MeanWhatPeopleWrite) {
  for (const char* name : {"write", "Edit", "edit_file"})
    EXPECT_EQ(evaluateRules(std::vector<PermissionRule>{{name, "*", deny}}, {.names = {"edit", "edit_file"}}),
              deny);
  const PermissionRule all{"bash", "*", allow}, remove{"bash", "rm *", deny};
  EXPECT_EQ(bash({all, remove}, "cd app && make > log"), allow);
  EXPECT_EQ(
      evaluateRules(std::vector{all, remove},
                    {.names = {"bash"}, .text = "ls && rm x", .command = true, .parts = {"ls", "rm x"}}),
      deny);
  const auto denies = [](const char* pattern, std::string path) {
    return evaluateRules(std::vector<PermissionRule>{{"read", pattern, deny}},
                         {.names = {"read"}, .text = std::move(path), .workspace = "/w"}) == deny;
  };
  EXPECT_TRUE(denies("**/.env", ".env"));
  EXPECT_TRUE(denies("**/.env", "a/b/.env"));
  EXPECT_TRUE(denies("./gen/**", "gen/a"));
  EXPECT_TRUE(denies("secrets/", "secrets/a/b"));
  EXPECT_TRUE(denies("/w/gen/**", "gen/a"));
  EXPECT_TRUE(denies(".", "a"));
  EXPECT_TRUE(denies("/w", "a"));
  EXPECT_TRUE(denies("~/.ssh/**", env::homeDir().value() + "/.ssh/id"));
  EXPECT_FALSE(denies(".*", "a"));
  EXPECT_FALSE(denies(".", "/etc/a"));
}

TEST(Rules, HostsAreAllowedOneByOneAndRefusedByPattern) {
  const PermissionRule one{"web_fetch", "domain:example.com", allow};
  EXPECT_EQ(fetch(one, "domain:example.com"), allow);
  EXPECT_EQ(fetch(one, "domain:api.example.com"), std::nullopt);
  EXPECT_EQ(fetch({"web_*", "domain:example.com", allow}, "domain:example.com"), std::nullopt);
  EXPECT_EQ(fetch({"web_fetch", "domain:*", allow}, "domain:example.com"), std::nullopt);
  EXPECT_EQ(fetch({"web_fetch", "domain:*.example.com", deny}, "domain:api.example.com"), deny);
  EXPECT_EQ(fetch({"web_fetch", "domain:*.example.com", deny}, "domain:example.com"), std::nullopt);
  EXPECT_EQ(fetch({"*", "domain:EXAMPLE.com.", deny}, "domain:example.com"), deny);
  EXPECT_EQ(fetch({"*", "*", deny}, "domain:Example.com"), std::nullopt);
  EXPECT_TRUE(isExactDomain("domain:[::1]"));
  for (const char* host : {"", ".", "a..b", "a.", ".a", "a:1", "a/b", "[]", "[1]", "[::A]", "[::1%1]"})
    EXPECT_FALSE(isValidRuleHost(host)) << host;
}

TEST(Rules, ToolsThatNoCallCouldUse) {
  const PermissionRule all{"web_fetch", "*", deny};
  EXPECT_TRUE(isToolDeniedOutright(std::vector{all}, {"web_fetch"}));
  EXPECT_FALSE(
      isToolDeniedOutright(std::vector{all, {"web_fetch", "domain:example.com", allow}}, {"web_fetch"}));
  EXPECT_TRUE(isToolDeniedOutright(std::vector{all, {"web_fetch", "domain:x.org", deny}}, {"web_fetch"}));
  EXPECT_TRUE(isToolDeniedOutright(std::vector<PermissionRule>{{"mcp_*", "**", deny}}, {"mcp_a_b"}));
  EXPECT_FALSE(isToolDeniedOutright(std::vector<PermissionRule>{{"mcp_*", "", deny}}, {"mcp_a_b"}));
}

}  // namespace
}  // namespace tarv::permissions
