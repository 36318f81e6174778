// What the safety review says of one action.
#pragma once

#include <string>

#include "engine/permissions/review_texts.h"

namespace tarv {

struct ReviewVerdict {
  enum class Kind : std::uint8_t {
    clear,
    caution,
    evidenceIncomplete,  // the reviewer could not have seen all of the action, so that none was asked
    failure,             // no reviewer answered, or none in the right form
  };

  Kind kind = Kind::failure;
  std::string rationale;  // of clear and caution
  ReviewFailure failure = ReviewFailure::reviewerUnconfigured;
  permissions::ReviewAttempts attempts;  // of a failure
};

}  // namespace tarv
