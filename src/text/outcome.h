// How the desktop's services answer: a value, or one sentence for the user or the agent.
#pragma once

#include <expected>
#include <string>

#include "engine/base/error_text.h"

namespace tarv {

template <class T = void>
using Outcome = std::expected<T, std::string>;

namespace detail {
template <class T, class Problem>  // so that TRY serves every kind of result
T take(std::expected<T, Problem>& result) {
  if constexpr (!std::is_void_v<T>) return std::move(*result);
}
}  // namespace detail

// `return told("The key is empty");` in a function that returns an Outcome.
inline std::unexpected<std::string> told(std::string sentence) {
  return std::unexpected(std::move(sentence));
}
// About a file: "the disk is full".
inline std::unexpected<std::string> told(Error error) {
  return std::unexpected(fileErrorText(error));
}

// The sentence, empty when all went well.
template <class T>
std::string problem_of(const Outcome<T>& outcome) {
  return outcome ? std::string() : outcome.error();
}

}  // namespace tarv
