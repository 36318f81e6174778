/*
 * Checks the texts that describeSubject makes of raw tool arguments. describe calls it with the
 * workspace "/w" and folds the outcome into one line, which the tests compare. The first test goes
 * through monitors, fetches and skill installs, the second through shell commands and input to a
 * running session.
 */
#include "engine/permissions/call_subject.h"

#include <fmt/ranges.h>
#include <gtest/gtest.h>

#include "engine/conversation/tool_texts.h"
#include "engine/shell/rows.h"

namespace tarv::permissions {
namespace {

// Gives the error's name, "unreadable", or "kind text | grant". A line that ends in "| " therefore
// means an empty grant.
std::string describe(const ToolDef& tool, std::string arguments) {
  const auto subject =
      describeSubject({.name = std::string(tool.name()), .arguments = std::move(arguments)}, &tool, "/w");
  if (!subject) return std::string(errorName(subject.error()));
  if (!subject->readable) return "unreadable";
  return fmt::format("{} {} | {}", subject->rule.kind(), subject->rule.text, subject->grant);
}

TEST(CallSubject, WhatRulesAndGrantsCompare) {
  constexpr ToolDef monitor{.text = &toolTexts::monitor, .kind = ToolKind::command};
  EXPECT_EQ(describe(monitor, R"({"action":"start","command":"make","every":"null"})"),
            "monitor:stream make | make");
  EXPECT_EQ(describe(monitor, R"({"action":"start","command":"make","every":" 5m "})"),
            "monitor:scheduled:5m make | make");
  EXPECT_EQ(describe(monitor, R"({"action":"list"})"), "terminal monitor | ");
  const auto reminder = [&](std::string prompt) {
    // The command is blank, so the call is taken for a reminder and not for a scheduled command.
    return describe(monitor, R"({"action":"start","command":" ","every":"5m","prompt":")" + prompt + R"("})");
  };
  // 17 is the length of "monitor:reminder:"; what follows is a hash and isn't spelled out here.
  EXPECT_EQ(reminder("look").substr(0, 17), "monitor:reminder:");
  EXPECT_NE(reminder("look"), reminder("look "));

  constexpr ToolDef fetch{.text = &toolTexts::webFetch, .kind = ToolKind::webFetch};
  EXPECT_EQ(describe(fetch, R"({"url":" https://API.Example.com./a?b "})"),
            "web_fetch domain:api.example.com | domain:api.example.com");
  // A rule against an address holds whichever way the address is spelled.
  for (const char* host : {"127.0.0.1", "127.1", "2130706433", "0x7f.0.0.1"})
    EXPECT_EQ(describe(fetch, fmt::format(R"({{"url":"http://{}/"}})", host)),
              "web_fetch domain:127.0.0.1 | domain:127.0.0.1");
  EXPECT_EQ(describe(fetch, R"({"url":"http://[0:0::0001]"})"), "web_fetch domain:[::1] | domain:[::1]");
  // In turn: a user name with a password, another scheme, an empty label in the host, and no
  // scheme.
  for (const char* url : {"https://a:b@c.org", "ftp://c.org", "https://a..b", "x"})
    EXPECT_EQ(describe(fetch, fmt::format(R"({{"url":"{}"}})", url)), "InvalidToolArguments") << url;

  constexpr ToolDef install{.text = &toolTexts::installSkill, .kind = ToolKind::skillInstall};
  EXPECT_EQ(describe(install, R"({"source":"a/b","skill":"c"})"), "skill a/b#c | a/b#c");
  EXPECT_EQ(describe(install, R"({"skill":"c"})"), "unreadable");
}

TEST(CallSubject, EverythingThatChangesACommandIsInItsGrant) {
  const auto grant = [](std::string_view more) {
    // Cuts off "bash make | ", which is 12 characters long, and leaves the grant.
    return describe(shell::toolRow(true), R"({"action":"run","command":"make")" + std::string(more) + "}")
        .substr(12);
  };
  EXPECT_EQ(grant(""), "make");
  // Waiting times don't change what the command does, so the grant stays the same.
  EXPECT_EQ(grant(R"(,"timeout_ms":5,"yield_time_ms":1)"), "make");
  EXPECT_EQ(grant(R"(,"cwd":"/")"), "@tarv-folder:1:/::make");
  EXPECT_EQ(grant(R"(,"tty":true)"), "@tarv-shell-mode:tty:make");
  EXPECT_EQ(grant(R"(,"profile":"clean")"), "@tarv-terminal-env:clean:0:::make");
  EXPECT_EQ(grant(R"(,"profile":"user","reload":true)"), "");  // start-up files that may have changed
  // The text equals the grant for make in "/" above, so this command must get none of its own.
  EXPECT_EQ(describe(shell::toolRow(), R"({"action":"run","command":"@tarv-folder:1:/::make"})"),
            "bash @tarv-folder:1:/::make | ");
  EXPECT_EQ(describe(shell::toolRow(), R"({"action":"interact","session_id":"s1","chars":"y"})"),
            "terminal shell | s1:y");
}

}  // namespace
}  // namespace tarv::permissions
