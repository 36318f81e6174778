// What the user reads while a failed model call waits, is tried again or needs help.
#pragma once

#include "engine/conversation/retry.h"

namespace tarv::conversation {

// "Rate limited"
std::string_view classLabel(std::optional<FailureClass> failure);

RetryNotice retryingNotice(const RetryState& state);
RetryNotice countdownNotice(const RetryState& state, std::uint64_t now);
RetryNotice signInNotice(const RetryState& state, std::uint64_t now);
RetryNotice needUserNotice(NeedUserReason reason, std::optional<std::uint32_t> resetDelay);

// 0 when the clock was put back meanwhile.
constexpr std::uint64_t since(std::uint64_t then, std::uint64_t now) {
  return now > then ? now - then : 0;
}

// "7s", "1m 0s", "2h 45m"
std::string formatDuration(std::uint64_t seconds);
// "Usage limit reached · resets in 3 h 5 min"
std::string usageResetText(std::optional<std::uint32_t> delayMs);

}  // namespace tarv::conversation
