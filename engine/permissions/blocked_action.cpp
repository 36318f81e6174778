/*
 * Words the two messages for an action that needs a person when nobody can be asked.
 * blockedActionReport chooses its reason and advice from the decision and the mode, while
 * heldActionNotice works the outcome of the safety review into its sentence. Both only build text;
 * deciding and printing stay with the caller.
 */
#include "engine/permissions/blocked_action.h"

#include <fmt/format.h>

namespace tarv::permissions {

std::string blockedActionReport(const PermissionDecision& decision, PermissionMode mode,
                                std::string_view action) {
  std::string_view reason = "this action needs your approval, and tarv ask can't ask you";
  std::string_view advice =
      "rerun with --auto to let the safety review check this exact action, or approve it at a terminal with "
      "--prompt-permissions";
  // The rule is tested before the mode, so that in automatic mode too the user hears of the rule
  // that asked.
  if (decision.ruleAsks) {
    reason = "a permission rule asks before this action, and tarv ask can't ask you";
    advice =
        "to allow it, approve it at a terminal with --prompt-permissions, or add a narrow permission rule "
        "that allows it";
  } else if (mode == PermissionMode::automatic) {
    advice =
        "the safety review needs a person to approve this action; approve it at a terminal with "
        "--prompt-permissions, or add a narrow permission rule that allows it";
  }
  return fmt::format("tarv ask: {}\ntarv ask: blocked action: {}\ntarv ask: {}\n", reason, action, advice);
}

std::string heldActionNotice(std::optional<ReviewFailure> failure, std::string_view action) {
  // The test for an empty failure must come first, since the last branch reads *failure.
  const std::string reason =
      !failure || failure == ReviewFailure::reviewerUnconfigured
          ? "no safety reviewer is set up"
          : fmt::format("the safety review gave no decision ({})", reviewFailureName(*failure));
  return fmt::format(
      "Held, since {} and tarv ask can't ask you: {}. Approve it at a terminal with --prompt-permissions, or "
      "add a narrow permission rule that allows it.",
      reason, action);
}

}  // namespace tarv::permissions
