/*
 * Remembers the refusals of held calls under a digest of name and arguments, so that replay()
 * gives an identical call the stored answer. remember() also counts failed reviews, which
 * reviewGivenUp() reads.
 */
#include "engine/permissions/held_actions.h"

namespace tarv {
namespace {

digest::Bytes32 actionOf(const ToolCall& call) {
  // The lengths are spelled out so that the zero bytes count. The one after the name keeps "ab"
  // with "c" apart from "a" with "bc".
  constexpr std::string_view domain("tarv.permission-action.v1\0", 26), end("\0", 1);
  return digest::Sha256().update(domain).update(call.name).update(end).update(call.arguments).finish();
}

}  // namespace

void HeldActionList::remember(const ToolCall& call, const PermissionDecision& decision) {
  const auto reason = decision.explicitReason;
  // Stops at `most`, because reviewGivenUp() tests for equality.
  if (reason == DenialReason::reviewUnavailable && decision.reviewFailure && unavailable_ < most)
    ++unavailable_;
  const bool held = reason == DenialReason::reviewEvidenceIncomplete ||
                    (reason == DenialReason::reviewCaution && !decision.advice.empty());
  if (!held || entries_.size() == most || replay(call)) return;
  entries_.push_back({actionOf(call),
                      {.outcome = PermissionOutcome::deny,
                       .explicitReason = reason,
                       .advice = reason == DenialReason::reviewCaution ? decision.advice : std::string()}});
}

std::optional<PermissionDecision> HeldActionList::replay(const ToolCall& call) const {
  const auto found = std::ranges::find(entries_, actionOf(call), &Entry::action);
  return found == entries_.end() ? std::nullopt : std::optional(found->decision);
}

}  // namespace tarv
