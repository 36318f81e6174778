// What the user is told when the automatic safety review of an action gave no decision.
#pragma once

#include <string>
#include <string_view>

#include "engine/permissions/decision.h"

namespace tarv::permissions {

// Of the tries to reach the reviewer.
struct ReviewAttempts {
  std::size_t count = 1;
  int httpStatus = 0;   // of the last one; 0: there was none
  std::string message;  // of the last one; may be empty
};

// "Safety review unavailable: no reviewer is set up. Allow or reject this action yourself."
std::string reviewUnavailableText(ReviewFailure failure, const ReviewAttempts& attempts = {});

}  // namespace tarv::permissions
