// How the desktop's services answer: a value, or one sentence for the user or the agent.
#pragma once

#include <expected>
#include <string>

#include "engine/base/error_text.h"
#include "src/text/i18n.h"

namespace tarv {

template <class T = void>
using Outcome = std::expected<T, std::string>;

namespace detail {
template <class T, class Problem>  // so that TRY serves every kind of result
T take(std::expected<T, Problem>& result) {
  if constexpr (!std::is_void_v<T>) return std::move(*result);
}
}  // namespace detail

// `return told("The key is empty");` in a function that returns an Outcome: the user's language has it.
inline std::unexpected<std::string> told(std::string_view sentence) {
  return std::unexpected(i18n::tr(sentence));
}
// About a file: "the disk is full".
inline std::string reason_of(Error error) {
  return i18n::tr(fileErrorText(error));
}
inline std::unexpected<std::string> told(Error error) {
  return std::unexpected(reason_of(error));
}

// The sentence, empty when all went well.
template <class T>
std::string problem_of(const Outcome<T>& outcome) {
  return outcome ? std::string() : outcome.error();
}

}  // namespace tarv
