/*
 * Turns a permission decision into words: short names, labels, messages, advice on what to do
 * next, and the JSON result for a call that did not run. The texts follow from a DenialReason,
 * which PermissionDecision::reason() derives, and from an optional ReviewFailure, which makes them
 * more exact when the review was unavailable. They lie in constant arrays indexed by the enum's
 * value, so each array has to keep the order of its enum. Details, feedback and advice that come
 * with a decision are redacted before they are returned.
 */
#include "engine/permissions/decision.h"

#include <fmt/format.h>

#include "engine/base/json/json.h"
#include "engine/base/secrets/redact.h"
#include "engine/base/text/escape.h"

namespace tarv {

// An explicit reason wins over the outcome. The default also takes in the outcomes that grant, so
// the result means something only for a decision that denies.
DenialReason PermissionDecision::reason() const {
  if (explicitReason) return *explicitReason;
  switch (outcome) {
    case PermissionOutcome::policyDenied:
      return DenialReason::policyDenied;
    case PermissionOutcome::permissionRequired:
      return DenialReason::permissionRequired;
    default:
      return DenialReason::userDenied;
  }
}

namespace permissions {
namespace {

// The place in the array is the value of the enum: a new outcome needs its name at the same
// position, or every later one gets the wrong name. The same holds for the two arrays below.
constexpr std::string_view outcomeNames[] = {"once", "always", "deny", "policy_denied",
                                             "permission_required"};
constexpr std::string_view sourceNames[] = {
    "configured_rule", "session_state",   "session_grant", "interactive_once", "interactive_always",
    "auto_mode",       "auto_classifier", "yolo",          "js_host",          "hook"};
// The names from completion_text to arguments_decision belong to the range that isInvalidAnswer
// tests, so a failure inserted between them counts as an invalid answer as well.
constexpr std::string_view failureNames[] = {"reviewer_unconfigured",    "override_context_missing",
                                             "override_failed",          "transport_unconfigured",
                                             "invalid_context",          "construction_timed_out",
                                             "construction_failed",      "transport_call_failed",
                                             "transport_transient",      "transport_permanent",
                                             "transport_timed_out",      "turn_review_budget_exhausted",
                                             "provider_context_missing", "provider_failed",
                                             "completion_text",          "completion_tool_call_count",
                                             "completion_tool_name",     "completion_argument_integrity",
                                             "arguments_json",           "arguments_shape",
                                             "arguments_decision",       "stored_answers_unread",
                                             "routing_restricted"};

// In the JSON result the name becomes "reason", the message becomes "message" unless a more exact
// one applies, and the instruction likewise becomes "suggestion". The label is not part of that
// result; denialLabel hands it out.
struct ReasonTexts {
  std::string_view name;
  std::string_view label;
  std::string_view message;
  std::string_view instruction;
};
// One entry for each DenialReason, in the order of the enum. The three review entries have to stay
// together, because isHeld tests them as a range.
constexpr ReasonTexts reasons[] = {
    {"user_denied", "Denied", "Permission denied by user",
     "The tool did not run. Do not retry unchanged; explain the denial or use a safer allowed alternative."},
    {"auto_denied", "Denied by auto agent", "Blocked by automatic safety policy",
     "The tool did not run. This is a legacy automatic denial; choose a materially different safe action or "
     "explain the blocker."},
    {"review_caution", "Safety caution", "Action held after safety review",
     "The action did not run. Use the review advice to choose a materially different safe action, or explain "
     "why no safe path remains."},
    {"review_evidence_incomplete", "Review evidence incomplete",
     "Safety review evidence incomplete; action held",
     "The action did not run because safety review could not inspect the complete exact action. Do not retry "
     "unchanged; reduce the action or supporting evidence to fit the review limits, or choose a materially "
     "different fully inspectable action."},
    {"review_unavailable", "Review unavailable", "Safety reviewer unavailable; action held",
     "The action did not run because safety review was unavailable. Wait, then try the same action again."},
    {"policy_denied", "Denied", "Tool access was denied by configured policy",
     "The tool did not run. Do not retry unchanged; explain the configured policy blocker or use an allowed "
     "alternative."},
    {"permission_required", "Permission required", "Tool approval is required before this tool can run",
     "The tool did not run. Noninteractive mode cannot show an approval prompt. Rerun interactively to "
     "approve, or configure a narrow permission rule before retrying."},
};

const ReasonTexts& textsOf(DenialReason reason) {
  // The index is not checked, so a new reason needs its entry above before it is used.
  return reasons[static_cast<std::size_t>(reason)];
}

bool isInvalidAnswer(std::optional<ReviewFailure> failure) {
  // An empty optional compares as less than any value, so without a failure the first comparison
  // is false and the answer does not count as invalid.
  return failure >= ReviewFailure::completionText && failure <= ReviewFailure::argumentsDecision;
}

bool isHeld(DenialReason reason) {
  // Held means that the review stopped the action and not the user or a policy. writeDenialResult
  // chooses the type and the members of its result by this.
  return reason >= DenialReason::reviewCaution && reason <= DenialReason::reviewUnavailable;
}

// "Permission denied by user"
std::string_view denialMessage(std::string_view toolName, DenialReason reason) {
  // Search tools have their own text for both policyDenied and permissionRequired, shell tools
  // only for permissionRequired. A shell command denied by policy therefore gets the general
  // sentence from the table.
  const bool search = toolName == "web_search";
  const bool shell = toolName == "run_command" || toolName == "terminal" || toolName == "shell";
  if (reason == DenialReason::policyDenied && search)
    return "Network or browser access was denied by configured policy";
  if (reason == DenialReason::permissionRequired && search)
    return "Network or browser approval is required before this tool can run";
  if (reason == DenialReason::permissionRequired && shell)
    return "Shell command approval is required before this tool can run";
  return textsOf(reason).message;
}

// The message, made exact where the review says why it could not decide.
std::string_view messageOf(std::string_view toolName, DenialReason reason,
                           std::optional<ReviewFailure> failure) {
  // With any other reason the failure is ignored. Failures not picked out here, such as a used-up
  // review budget, keep the general message, and only denialInstruction tells them apart.
  if (reason == DenialReason::reviewUnavailable) {
    if (isInvalidAnswer(failure)) return "Safety reviewer returned an invalid response; action held";
    if (failure == ReviewFailure::storedAnswersUnread)
      return "Held: the review could not read the user's full answers to the earlier question.";
  }
  return denialMessage(toolName, reason);
}

}  // namespace

// The view points to constant text, so it stays valid after the call, as do those of the functions
// below that return a view.
std::string_view outcomeName(PermissionOutcome outcome) {
  return outcomeNames[static_cast<std::size_t>(outcome)];
}

std::string_view denialReasonName(DenialReason reason) {
  return textsOf(reason).name;
}

std::string_view grantSourceName(GrantSource source) {
  return sourceNames[static_cast<std::size_t>(source)];
}

std::string_view reviewFailureName(ReviewFailure failure) {
  return failureNames[static_cast<std::size_t>(failure)];
}

std::string_view denialLabel(DenialReason reason) {
  return textsOf(reason).label;
}

std::string_view denialInstruction(DenialReason reason, std::optional<ReviewFailure> failure) {
  // The general text for this reason says to wait and try the same action again. That fits a
  // passing fault, but not a used-up budget, a missing reviewer or answers that were too long, so
  // these get advice of their own.
  if (reason == DenialReason::reviewUnavailable) {
    if (isInvalidAnswer(failure))
      return "The action did not run because the reviewer did not return a valid decision. Wait, then try "
             "the same action again.";
    if (failure == ReviewFailure::storedAnswersUnread)
      return "The action did not run because the review could not read all of the user's answers to the "
             "earlier question. Ask again with fewer or shorter questions, or continue with a different safe "
             "action.";
    if (failure == ReviewFailure::turnReviewBudgetExhausted)
      return "The action did not run because this turn used all of its safety reviews. Continue with a "
             "different safe action or explain the blocker.";
    if (failure == ReviewFailure::reviewerUnconfigured || failure == ReviewFailure::transportUnconfigured)
      return "The action did not run because no safety reviewer is set up and nobody could be asked. Trying "
             "again does not help: use a tool that needs no approval, such as read_file, glob_files or "
             "grep_files, or explain the blocker.";
  }
  return textsOf(reason).instruction;
}

std::string denialText(std::string_view toolName, DenialReason reason, std::string_view detail,
                       std::optional<ReviewFailure> failure) {
  const std::string_view message = messageOf(toolName, reason, failure);
  const std::string_view instruction = denialInstruction(reason, failure);
  // Without a detail only fixed texts are joined, and there is nothing to redact. Otherwise the
  // detail stands between the two and has to bring its own full stop: "Not now." gives "Permission
  // denied by user: Not now. The tool did not run." and so on.
  if (detail.empty()) return fmt::format("{}. {}", message, instruction);
  return redact::redactSecrets(fmt::format("{}: {} {}", message, detail, instruction));
}

std::string writeDenialResult(std::string_view toolName, const PermissionDecision& decision) {
  // Worked out once, so that type, message, reason and suggestion all speak of the same denial.
  const DenialReason reason = decision.reason();
  const bool held = isHeld(reason);
  std::string text;
  // The writer fills text as the calls come in. It is complete JSON only after the two endObject()
  // calls at the end, one for the "error" object and one for the outer one.
  json::JsonWriter writer(text);
  writer.beginObject().key("error").beginObject();
  writer.member("type", held ? "tool_review_held" : "tool_permission_denied").member("tool_name", toolName);
  // A string of its own, because messageOf returns a view of constant text and the feedback may
  // have to be appended.
  std::string message(messageOf(toolName, reason, decision.reviewFailure));
  if (!decision.feedback.empty()) message += ": " + redact::redactSecrets(decision.feedback);
  writer.member("message", message);
  writer.member("reason", denialReasonName(reason));
  // A held result says "held" and may add the cause and the advice. Any other says "denied" and
  // leaves both out, even if the decision carries them.
  if (held) {
    if (decision.reviewFailure) writer.member("review_cause", reviewFailureName(*decision.reviewFailure));
    writer.member("held", true);
    // The advice is left out when empty, so a reader must not count on the member being there.
    if (!decision.advice.empty()) writer.member("advice", redact::redactSecrets(decision.advice));
  } else {
    writer.member("denied", true);
  }
  writer.member("suggestion", denialInstruction(reason, decision.reviewFailure)).endObject().endObject();
  return text;
}

std::string hookRetryNote(std::string_view toolName) {
  // The tool's name stands inside a quoted attribute, where a quotation mark of its own would end
  // the value early; hence the escaping.
  return fmt::format(
      "<hook-context event=\"PermissionDenied\" tool=\"{}\">\nA user hook allows one retry of this denied "
      "call. Try it again only if a change makes it safe.\n</hook-context>",
      xml::escaped(toolName));
}

}  // namespace permissions
}  // namespace tarv
