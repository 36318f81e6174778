// What the system answers when it refuses. native/ speaks errno; engine/base/system/system_error.h turns it
// into the engine's errors.
#pragma once

#include <cerrno>
#include <expected>
#include <string>

namespace tarv::native {

enum class SystemError : int {};  // an errno value

template <class T = void>
using Result = std::expected<T, SystemError>;

inline std::unexpected<SystemError> failure(int code) {
  return std::unexpected(SystemError(code));
}
inline std::unexpected<SystemError> lastFailure() {
  return failure(errno);
}

// "No such file or directory (os error 2)"
std::string errorText(SystemError error);

}  // namespace tarv::native
