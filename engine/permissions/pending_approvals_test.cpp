/*
 * Plays both sides of an approval: the fixture's ask() starts a subagent's request on a thread of
 * its own, and the test answers as the parent. Each test looks at the text the parent gets, at
 * what the subagent receives, or at both. A request has to be settled or cancelled before its
 * future goes away, since the destructor of a future from std::async waits for the thread.
 */
#include "engine/permissions/pending_approvals.h"

#include <gtest/gtest.h>

#include <future>
#include <semaphore>

namespace tarv {
namespace {

class PendingApprovalsTest : public testing::Test {
 protected:
  // A subagent that asks; returns once its request waits.
  std::future<Result<ApprovalDecision>> ask(std::string agent, CancelToken cancel = {}) {
    auto answer = std::async(std::launch::async, [this, agent, cancel] {
      return approvals.ask(agent, {.title = "shell.run make"}, {.name = "shell", .arguments = "{}"}, cancel);
    });
    // The announcement comes after the slot is in the list, so from here on the parent finds the
    // request.
    announced.acquire();
    return answer;
  }

  std::counting_semaphore<> announced{0};
  PendingApprovals approvals{[this](const PendingApprovals::Entry&) { announced.release(); }};
};

TEST_F(PendingApprovalsTest, TheParentAllowsWhatItMayDoItself) {
  auto answer = ask("scout");
  // The name matches no waiting request, so the empty check is never reached.
  EXPECT_EQ(permissions::approveChild(approvals, "other", {}), "other has no approval request waiting.");
  const auto may = [](const PendingApprovals::Entry& entry) -> Result<PermissionDecision> {
    // The request was made without this field; PendingApprovals::ask() fills it in.
    EXPECT_EQ(entry.request.subagent, "scout");
    return PermissionDecision{};
  };
  EXPECT_EQ(permissions::approveChild(approvals, "scout", may), "Allowed scout's request: shell.run make.");
  EXPECT_EQ(answer.get()->answer, ApprovalAnswer::once);
  EXPECT_EQ(permissions::approveChild(approvals, "scout", may), "scout has no approval request waiting.");
}

TEST_F(PendingApprovalsTest, ButNothingElse) {
  auto answer = ask("scout");
  const auto mayNot = [](const PendingApprovals::Entry&) -> Result<PermissionDecision> {
    return PermissionDecision{.outcome = PermissionOutcome::policyDenied};
  };
  // Compares only the first 78 characters, up to "To": the rest is the general denial text, used
  // because the decision has no failureText.
  EXPECT_EQ(permissions::approveChild(approvals, "scout", mayNot).substr(0, 78),
            "Refused scout's request: shell.run make. Your permissions did not allow it: To");
  EXPECT_EQ(answer.get()->answer, ApprovalAnswer::refused);

  // get() returned, so the first slot is erased and the same name can ask again.
  answer = ask("scout");
  EXPECT_EQ(permissions::approveChild(approvals, "scout", {}),
            "Refused scout's request: shell.run make. tarv cannot check it against your permissions here.");
  EXPECT_EQ(answer.get()->reason,
            "tarv could not check this request against your parent's permissions, so it was refused.");

  answer = ask("scout");
  EXPECT_EQ(permissions::refuseChild(approvals, "scout", "too slow"),
            "Refused scout's request: shell.run make.");
  EXPECT_EQ(answer.get()->reason, "too slow");
}

TEST_F(PendingApprovalsTest, NobodyWaitsForEver) {
  CancelSource cancel;
  auto cancelled = ask("a", cancel.token()), closed = ask("b");
  // Reaches only "a"; "b" goes on waiting until close().
  cancel.cancel();
  EXPECT_EQ(cancelled.get().error(), Error::Cancelled);
  approvals.close();
  EXPECT_EQ(closed.get()->answer, ApprovalAnswer::refused);
  // Can run on the test's own thread: after close(), ask() returns at once and announces nothing.
  EXPECT_EQ(approvals.ask("c", {}, {}, {})->reason,
            "tarv could not hold this request for your parent's answer, so it was refused.");
}

}  // namespace
}  // namespace tarv
