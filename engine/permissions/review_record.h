// A line for each call of a safety reviewer, for diagnosis: in ~/.tarv/review-records, a file a day, while
// TARV_DEBUG_REVIEW_RECORD is 1.
#pragma once

#include <cstdint>
#include <string_view>

namespace tarv::permissions {

struct ReviewRecord {
  std::string_view callId;
  std::size_t attempt = 1;  // of this pass
  std::string_view pass;    // "first" or "confirm"
  std::string_view model;
  std::string_view result;  // "answered", "malformed", "timed_out" ...
  std::int64_t elapsedMs = 0;
  std::string_view answer;   // or why there was none
  std::string_view payload;  // what the reviewer was shown
};

// A failure only leaves a trace.
void record(const ReviewRecord& record);

}  // namespace tarv::permissions
