// Why a model call failed, in the terms by which it is tried again and the user is told.
#pragma once

#include <cstdint>
#include <string_view>

namespace tarv {

// Stored and written by number and word. 0 means none.
enum class FailureClass : std::uint8_t {
  offline = 1,
  dropped,
  server,
  rateLimited,
  tooLong,
  rejected,
  signIn,
  quota,
  dailyLimit,
  contentFilter,
  unreadable,
  refused,
};

// What only the user can do before the call can go on.
enum class NeedUserReason : std::uint8_t {
  signIn = 1,
  quota = 2,
  contentFilter = 3,
  rejected = 4,
  tooLong = 5,
  dailyLimit = 8,
};

// "rate_limited"
std::string_view failureClassName(FailureClass failure);
std::string_view needUserName(NeedUserReason reason);

}  // namespace tarv
