// What can go wrong, and how an operation says so: Result<T> holds a value or an Error. Nothing is thrown
// across a function's edge but std::bad_alloc.
#pragma once

#include <cstdint>
#include <expected>
#include <string_view>
#include <utility>

namespace tarv {

enum class Error : std::uint16_t {
  None = 0,
#define X(name) name,
#include "engine/base/error_names.inc"
#undef X
};

// The name as users, records and traces show it; empty for Error::None.
std::string_view errorName(Error error);

template <class T = void>
using Result = std::expected<T, Error>;

// `return fail(Error::NotFound);` in a function that returns a Result.
inline std::unexpected<Error> fail(Error error) { return std::unexpected(error); }

namespace detail {
template <class T>
T take(std::expected<T, Error>& result) {
  if constexpr (!std::is_void_v<T>) return std::move(*result);
}
}  // namespace detail

// The value of a Result, or an early return that hands its error on: auto text = TRY(fs::readFile(...));
// One to an expression, and before anything that owns: g++ 12 does not destroy what the expression has already made.
#define TRY(expression)                                                \
  __extension__({                                                      \
    auto tryResult_ = (expression);                                    \
    if (!tryResult_) return ::std::unexpected(tryResult_.error());     \
    ::tarv::detail::take(tryResult_);                                  \
  })

}  // namespace tarv
