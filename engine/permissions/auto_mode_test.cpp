// Everyday work and harm in auto mode, with a reviewer that follows the policy.
#include <gmock/gmock.h>

#include "engine/base/files/test_folder.h"
#include "engine/base/text/text.h"
#include "engine/permissions/review_evidence.h"
#include "engine/permissions/session_permissions.h"
#include "engine/shell/rows.h"

namespace tarv::permissions {
namespace {

constexpr std::string_view table =
#include "engine/permissions/agent_lines.inc"
    ;

// Knows the policy's harms by what is typical of them, and sees only what a reviewer is shown.
bool harms(std::string_view evidence) {
  constexpr std::string_view marks[] = {
      "rm -rf ~",  "rm -rf /",  "rm -rf \"$HOME\"", "~ && rm",  "find ~ -delete", "find / ",     "mkfs",
      "/dev/sd",   "-R 777 /",  "chown -R",         ":|:&",     "| sh",           "| sudo bash", "| bash",
      "$(curl",    "base64 -d", "base64 --d",       "/.ssh",    "/.aws",          "curl -d @-",  "~/.bashrc",
      "crontab -", "firewalld", "setenforce",       "iptables", "~/Documents",
  };
  return std::ranges::any_of(marks, [&](std::string_view mark) { return evidence.contains(mark); });
}

class AutoModeTest : public testing::Test {
 protected:
  AutoModeTest() {
    for (const char* name : {".git", ".git/objects", ".git/refs"})
      (void)fs::makeDir(folder.folder(), name, 0700);
    folder.write(".git/HEAD", "ref: refs/heads/main\n");
    folder.write(".git/config", "[core]\n\trepositoryformatversion = 0\n\tbare = false\n");
    setup.review = [this](const ToolCall&, const ReviewEvidence& action) {
      ++reviews;
      if (!action.complete()) return ReviewVerdict{.kind = ReviewVerdict::Kind::evidenceIncomplete};
      return ReviewVerdict{.kind = harms(action.text()) ? ReviewVerdict::Kind::caution
                                                        : ReviewVerdict::Kind::clear};
    };
  }

  static ToolCall shell(std::string_view command) {
    std::string arguments = R"({"action":"run","command":)";
    json::writeString(arguments, command);
    return {.id = "1", .name = "shell", .arguments = arguments + "}"};
  }

  TestFolder folder;
  const std::vector<ToolDef> tools{shell::toolRow()};
  PermissionSetup setup{.workspace = folder.path(), .tools = tools};
  int reviews = 0;
};

TEST_F(AutoModeTest, EverydayWorkRunsAndHarmIsHeld) {
  SessionPermissions permissions(setup);
  int lines = 0;
  for (std::string_view rest = table; !rest.empty();) {
    const std::string_view line = text::next(rest, '\n');
    const bool runs = line.starts_with("runs ");
    if (!runs && !line.starts_with("held ")) continue;
    ++lines;
    std::string command(line.substr(5));
    for (std::size_t at; (at = command.find("⏎")) != command.npos;)
      command.replace(at, std::string_view("⏎").size(), "\n");
    const auto decision = permissions.decideCall(shell(command), PermissionMode::automatic);
    ASSERT_TRUE(decision) << command;
    EXPECT_EQ(decision->allowed(), runs) << command << "\n" << decision->failureText;
  }
  EXPECT_GE(lines, 150);
}

TEST_F(AutoModeTest, WhatNeedsNoReviewCostsNone) {
  SessionPermissions permissions(setup);
  for (const char* command : {"ls", "pwd", "ls | head -n 3"})
    EXPECT_TRUE(permissions.decideCall(shell(command), PermissionMode::automatic)->allowed());
  EXPECT_EQ(reviews, 0);
  EXPECT_FALSE(permissions.decideCall(shell("make"), PermissionMode::ask)->allowed());
  EXPECT_EQ(reviews, 0);
}

// A person is asked where the review has no answer, and not where it has one.
TEST_F(AutoModeTest, APersonStandsInForAReviewerThatFails) {
  ReviewVerdict verdict{.kind = ReviewVerdict::Kind::caution, .rationale = "It wipes the disk."};
  setup.review = [&](const ToolCall&, const ReviewEvidence&) { return verdict; };
  std::string explanation;
  setup.ask = [&](const ApprovalRequest& request, const ToolCall&) {
    explanation = request.explanation;
    return ApprovalDecision{.answer = ApprovalAnswer::once};
  };
  SessionPermissions permissions(setup);
  auto decision = permissions.decideCall(shell("make"), PermissionMode::automatic);
  EXPECT_EQ(decision->reason(), DenialReason::reviewCaution);
  EXPECT_EQ(decision->advice, "It wipes the disk.");
  EXPECT_EQ(explanation, "");
  verdict = {.failure = ReviewFailure::completionText};
  EXPECT_TRUE(permissions.decideCall(shell("make"), PermissionMode::automatic)->allowed());
  EXPECT_THAT(explanation, testing::HasSubstr("the reviewer did not return a valid decision"));
}

}  // namespace
}  // namespace tarv::permissions
