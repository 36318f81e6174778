// Cancel tokens, as the engine passes them down to everything that waits.
#pragma once

#include "engine/base/error.h"
#include "native/cancel.h"

namespace tarv {

// TRY(checkCancelled(token)); leaves with Cancelled once the user wants the work to stop.
inline Result<> checkCancelled(const CancelToken& token) {
  if (token.cancelled()) return fail(Error::Cancelled);
  return {};
}

}  // namespace tarv
