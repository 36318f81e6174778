/*
 * Builds the sentence shown to the user when a safety review gave no decision.
 * reviewUnavailableText() sets the frame, reasonOf() picks the reason by the kind of failure, and
 * detailOf() adds what is known of the last try.
 */
#include "engine/permissions/review_texts.h"

#include <fmt/format.h>

#include "engine/base/text/utf8.h"

namespace tarv::permissions {
namespace {

// The HTTP status wins over the message: 503 with a long message gives just `HTTP 503`. Without
// either, the name of the failure stands in.
std::string detailOf(ReviewFailure failure, const ReviewAttempts& attempts) {
  constexpr std::size_t longest = 48;
  if (attempts.httpStatus != 0) return fmt::format("HTTP {}", attempts.httpStatus);
  if (attempts.message.empty()) return std::string(reviewFailureName(failure));
  return std::string(utf8::prefix(attempts.message, longest));
}

// Each reason brings its own colon or space, as it is put directly after `unavailable`. A
// transient failure with 3 tries and status 503 gives `: no answer after 3 tries (HTTP 503)`.
std::string reasonOf(ReviewFailure failure, const ReviewAttempts& attempts) {
  switch (failure) {
    case ReviewFailure::reviewerUnconfigured:
    case ReviewFailure::transportUnconfigured:
      return ": no reviewer is set up";
    case ReviewFailure::transportCallFailed:
    case ReviewFailure::transportPermanent:
      return fmt::format(": the reviewer refused the request ({})", detailOf(failure, attempts));
    case ReviewFailure::transportTransient:
    case ReviewFailure::transportTimedOut:
      return fmt::format(": no answer after {} tries ({})", attempts.count, detailOf(failure, attempts));
    case ReviewFailure::turnReviewBudgetExhausted:
      return ": this turn used all of its reviews";
    case ReviewFailure::storedAnswersUnread:
      return ": the reviewer could not read all of your earlier answers";
    case ReviewFailure::routingRestricted:
      return ": provider_strict keeps AI Gateway requests with the providers in provider_order, and the "
             "typesafeai/jev review cannot be limited to them";
    default:
      // Compares by position in the enum, so the failures of a malformed answer must stay together
      // between these two.
      if (failure >= ReviewFailure::completionText && failure <= ReviewFailure::argumentsDecision)
        return ": the reviewer did not return a valid decision";
      return fmt::format(" ({})", reviewFailureName(failure));
  }
}

}  // namespace

std::string reviewUnavailableText(ReviewFailure failure, const ReviewAttempts& attempts) {
  return fmt::format("Safety review unavailable{}. Allow or reject this action yourself.",
                     reasonOf(failure, attempts));
}

}  // namespace tarv::permissions
