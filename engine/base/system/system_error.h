// The system's errors as the engine's: every answer of native/ passes through here on its way up.
#pragma once

#include "engine/base/error.h"
#include "native/errors.h"

namespace tarv {

Error errorFromSystem(native::SystemError error);

// The same for a whole result: return fromSystem(native::open(folder, name));
template <class T>
Result<T> fromSystem(native::Result<T>&& result) {
  if (!result) return fail(errorFromSystem(result.error()));
  if constexpr (std::is_void_v<T>) {
    return {};
  } else {
    return std::move(*result);
  }
}

}  // namespace tarv
