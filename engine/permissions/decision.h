// What was decided about a tool call, and the words in which the model and the user learn of it.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "engine/conversation/permission.h"

namespace tarv {

enum class PermissionOutcome : std::uint8_t {
  once,
  always,              // may run, and so may others like it: see `grants`
  deny,                // by a person or the safety review
  policyDenied,        // by a configured rule
  permissionRequired,  // somebody has to agree, and nobody can be asked
};

enum class DenialReason : std::uint8_t {
  userDenied,
  autoDenied,
  reviewCaution,
  reviewEvidenceIncomplete,
  reviewUnavailable,
  policyDenied,
  permissionRequired,
};

// Who let a call through.
enum class GrantSource : std::uint8_t {
  configuredRule,
  sessionState,
  sessionGrant,
  interactiveOnce,
  interactiveAlways,
  autoMode,
  autoClassifier,
  fullAccess,
  host,
  hook,
};

// Why the safety review gave no decision.
enum class ReviewFailure : std::uint8_t {
  reviewerUnconfigured,
  overrideContextMissing,
  overrideFailed,
  transportUnconfigured,
  invalidContext,
  constructionTimedOut,
  constructionFailed,
  transportCallFailed,
  transportTransient,
  transportPermanent,
  transportTimedOut,
  turnReviewBudgetExhausted,
  providerContextMissing,
  providerFailed,
  completionText,
  completionToolCallCount,
  completionToolName,
  completionArgumentIntegrity,
  argumentsJson,
  argumentsShape,
  argumentsDecision,
  storedAnswersUnread,
  routingRestricted,
};

struct PermissionDecision {
  PermissionOutcome outcome = PermissionOutcome::once;
  std::optional<GrantSource> source;  // of a call that may run
  std::vector<SessionGrant> grants;   // of `always`; the session knows them already
  std::optional<UnaskedCommand> unasked;

  // The call could not be judged: it does not run, and this is its result.
  std::string failureText;

  std::optional<DenialReason> explicitReason;  // else it follows from the outcome
  std::optional<ReviewFailure> reviewFailure;
  std::string feedback;   // of the person who refused it, for the model
  std::string advice;     // of the safety review, for the model
  bool ruleAsks = false;  // of permissionRequired: a configured rule wants a person's word

  bool allowed() const { return outcome <= PermissionOutcome::always && failureText.empty(); }
  DenialReason reason() const;  // of a refusal
};

namespace permissions {

inline PermissionDecision allow(GrantSource source) {
  return {.source = source};
}

// As records, traces and the model's answers spell them.
std::string_view outcomeName(PermissionOutcome outcome);    // "policy_denied"
std::string_view denialReasonName(DenialReason reason);     // "review_caution"
std::string_view grantSourceName(GrantSource source);       // "session_grant"
std::string_view reviewFailureName(ReviewFailure failure);  // "transport_timed_out"

// Under which the user sees a refused call: "Denied", "Safety caution".
std::string_view denialLabel(DenialReason reason);
// What the model should do now.
std::string_view denialInstruction(DenialReason reason, std::optional<ReviewFailure> failure = std::nullopt);
// Both, with the detail between them; for a parent that refuses its subagent's call.
std::string denialText(std::string_view toolName, DenialReason reason, std::string_view detail = {},
                       std::optional<ReviewFailure> failure = std::nullopt);

// The result of a refused call as the model reads it: one line of JSON, secrets masked.
std::string writeDenialResult(std::string_view toolName, const PermissionDecision& decision);
// Follows that result when a hook lets the model try once more.
std::string hookRetryNote(std::string_view toolName);

}  // namespace permissions
}  // namespace tarv
