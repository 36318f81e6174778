/*
 * Pins what the model and the user read when a call is refused or held, and the rules that choose
 * those words. Several cases compare whole strings, so even a changed space fails them; others
 * look only for the part that matters. Decisions are built by hand and passed straight to the
 * functions. The held list carries state from step to step, so the order of its calls matters.
 */
#include "engine/permissions/decision.h"

#include <gmock/gmock.h>

#include "engine/permissions/blocked_action.h"
#include "engine/permissions/held_actions.h"
#include "engine/permissions/mode_policy.h"
#include "engine/permissions/review_texts.h"

namespace tarv {
namespace {

using testing::HasSubstr;
using testing::StartsWith;
using enum DenialReason;

// The quote in the tool name must come out escaped and the password in the advice masked. The
// explicit reason wins over the userDenied that `deny` alone would give.
TEST(PermissionDecision, AHeldActionIsExplainedToTheModel) {
  const PermissionDecision decision{.outcome = PermissionOutcome::deny,
                                    .explicitReason = reviewCaution,
                                    .reviewFailure = ReviewFailure::transportTimedOut,
                                    .advice = "use --dry-run with password=hunter22hunter"};
  EXPECT_EQ(
      permissions::writeDenialResult("a\"b", decision),
      R"({"error":{"type":"tool_review_held","tool_name":"a\"b","message":"Action held after safety review",)"
      R"("reason":"review_caution","review_cause":"transport_timed_out","held":true,)"
      R"("advice":"use --dry-run with password=[redacted]","suggestion":"The action did not run. Use the )"
      R"(review advice to choose a materially different safe action, or explain why no safe path remains."}})");
}

TEST(PermissionDecision, TheReasonFollowsFromTheOutcome) {
  EXPECT_EQ(PermissionDecision{.outcome = PermissionOutcome::deny}.reason(), userDenied);
  EXPECT_EQ(PermissionDecision{.outcome = PermissionOutcome::policyDenied}.reason(), policyDenied);
  EXPECT_EQ(PermissionDecision{.outcome = PermissionOutcome::permissionRequired}.reason(),
            permissionRequired);
  // The outcome is still the default `once`, so the failure text alone is what stops the call.
  EXPECT_FALSE(PermissionDecision{.failureText = "no"}.allowed());
}

TEST(PermissionDecision, AParentsRefusalNamesItsReason) {
  EXPECT_EQ(permissions::denialText("web_search", policyDenied, "rule deny"),
            "Network or browser access was denied by configured policy: rule deny The tool did not run. Do "
            "not retry unchanged; explain the configured policy blocker or use an allowed alternative.");
  EXPECT_THAT(
      permissions::denialText("x", reviewUnavailable, {}, ReviewFailure::argumentsJson),
      StartsWith(
          "Safety reviewer returned an invalid response; action held. The action did not run because"));
  EXPECT_THAT(permissions::denialInstruction(reviewUnavailable, ReviewFailure::turnReviewBudgetExhausted),
              HasSubstr("this turn used all of its safety reviews"));
  EXPECT_THAT(permissions::hookRetryNote("a\"><b"),
              StartsWith("<hook-context event=\"PermissionDenied\" tool=\"a"));
  // The name lands inside a quoted attribute, so an opening bracket in it must not come through as
  // written.
  EXPECT_THAT(permissions::hookRetryNote("<b"), testing::Not(HasSubstr("<b")));
}

// Calls match by name and exact argument text, so "{}" and "{ }" are different calls. A person's
// refusal is not kept, and of two cautions for one call the first stays.
TEST(HeldActionList, OnlyTheReviewsWordStands) {
  HeldActionList held;
  const ToolCall call{.name = "shell", .arguments = "{}"}, spaced{.name = "shell", .arguments = "{ }"};
  held.remember(call, {.outcome = PermissionOutcome::deny, .explicitReason = userDenied});
  EXPECT_FALSE(held.replay(call));
  held.remember(call,
                {.outcome = PermissionOutcome::deny, .explicitReason = reviewCaution, .advice = "first"});
  held.remember(call,
                {.outcome = PermissionOutcome::deny, .explicitReason = reviewCaution, .advice = "second"});
  EXPECT_EQ(held.replay(call)->advice, "first");
  EXPECT_FALSE(held.replay(spaced));
  const PermissionDecision unavailable{.explicitReason = reviewUnavailable,
                                       .reviewFailure = ReviewFailure::transportTimedOut};
  // The refusal and the cautions above don't count towards giving up: after 63 unavailable reviews
  // the list still holds on, and the 64th ends it, though all concern the same call.
  for (int i = 0; i < 63; ++i) held.remember(spaced, unavailable);
  EXPECT_FALSE(held.reviewGivenUp());
  held.remember(spaced, unavailable);
  EXPECT_TRUE(held.reviewGivenUp());
}

// An empty result means that the mode doesn't block the tool, which also holds for a mode the
// policy doesn't know.
TEST(ModePolicy, ARestrictedModeAllowsOnlyItsTools) {
  const ModePolicy policy{.modes = {{.name = "plan", .restricted = true}, {.name = "code"}},
                          .tools = ModePolicy::readingTools()};
  for (const char* tool : {"shell", "write_file", "web_fetch", "mcp_files_write"})
    EXPECT_THAT(policy.blockedToolResult("plan", tool).value_or(""),
                HasSubstr("blocked by the active mode policy"));
  EXPECT_FALSE(policy.blockedToolResult("plan", "read_file"));
  EXPECT_FALSE(policy.blockedToolResult("code", "shell"));
  EXPECT_FALSE(policy.blockedToolResult("unknown", "shell"));
}

TEST(SafetyReview, SaysWhyItCouldNotDecide) {
  // Cuts off the shared closing sentence, so that each case shows only its cause; without that
  // sentence the whole text is compared.
  const auto text = [](ReviewFailure failure, permissions::ReviewAttempts attempts = {}) {
    const std::string whole = permissions::reviewUnavailableText(failure, attempts);
    return whole.substr(0, whole.find(" Allow or reject this action yourself."));
  };
  EXPECT_EQ(text(ReviewFailure::transportTransient, {.count = 5, .httpStatus = 503}),
            "Safety review unavailable: no answer after 5 tries (HTTP 503).");
  EXPECT_EQ(text(ReviewFailure::transportPermanent),
            "Safety review unavailable: the reviewer refused the request (transport_permanent).");
  // The two bytes of the accented letter are the 48th and 49th. The expected text stops after 47,
  // so a shortened message never ends in half a character.
  EXPECT_EQ(text(ReviewFailure::transportPermanent, {.message = std::string(47, 'a') + "\xc3\xa9 b"}),
            "Safety review unavailable: the reviewer refused the request (" + std::string(47, 'a') + ").");
  EXPECT_EQ(text(ReviewFailure::constructionTimedOut), "Safety review unavailable (construction_timed_out).");
}

// A rule that asks is named as the cause even in automatic mode; otherwise the mode decides which
// way out is offered.
TEST(BlockedAction, SaysWhatWouldHelp) {
  const auto report = [](bool byRule, PermissionMode mode) {
    return permissions::blockedActionReport({.ruleAsks = byRule}, mode, "Running make");
  };
  EXPECT_EQ(report(false, PermissionMode::ask),
            "tarv ask: this action needs your approval, and tarv ask can't ask you\ntarv ask: blocked "
            "action: Running make\ntarv ask: rerun with --auto to let the safety review check this exact "
            "action, or approve it at a terminal with --prompt-permissions\n");
  EXPECT_THAT(report(false, PermissionMode::automatic), HasSubstr("the safety review needs a person"));
  EXPECT_THAT(report(true, PermissionMode::automatic), StartsWith("tarv ask: a permission rule asks"));
}

}  // namespace
}  // namespace tarv
