// How long something may take and who may stop it; handed down through every call that waits.
#pragma once

#include <chrono>
#include <optional>

#include "engine/base/cancel.h"
#include "engine/base/error.h"

namespace tarv {

struct CallControl {
  std::optional<std::chrono::steady_clock::time_point> deadline;
  CancelToken cancel;

  // Errors: Cancelled (tested first), TimedOut.
  Result<> check() const {
    if (cancel.cancelled()) return fail(Error::Cancelled);
    if (deadline && std::chrono::steady_clock::now() >= *deadline) return fail(Error::TimedOut);
    return {};
  }
};

}  // namespace tarv
