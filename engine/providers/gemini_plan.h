// Whether the Google plan's allowance is known to be used up.
#pragma once

#include <chrono>
#include <cstdint>
#include <mutex>
#include <optional>

namespace tarv::gemini {

// Requests that would only be refused are not sent until the allowance resets. Any thread may use it.
class PlanPause {
 public:
  using Time = std::chrono::steady_clock::time_point;

  void begin(std::optional<std::uint64_t> resetAfterSeconds, Time now);
  void end();

  struct Answer {
    bool send = true;
    std::optional<std::uint64_t> resetAfterSeconds;
  };
  // Whether a request may go out. `byUser`: the user waits for it, and may have changed the plan meanwhile.
  Answer ask(bool byUser, Time now);

 private:
  std::mutex mutex_;
  bool paused_ = false;
  std::optional<Time> reset_;
  Time nextTrial_{};  // one request now and then finds out about a plan that was changed
};

// The whole process has one plan.
PlanPause& planPause();

}  // namespace tarv::gemini
