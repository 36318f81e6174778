// How long something may take and who may stop it; handed down through every call that waits.
#pragma once

#include <chrono>
#include <optional>

#include "engine/base/error.h"

namespace tarv {

class CancelToken;

struct CallControl {
  std::optional<std::chrono::steady_clock::time_point> deadline;
  const CancelToken* cancel = nullptr;  // outlives the call; null: nobody can cancel

  // Errors: Cancelled (tested first), TimedOut.
  Result<> check() const;
};

}  // namespace tarv
