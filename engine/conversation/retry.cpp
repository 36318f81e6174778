#include "engine/conversation/retry.h"

namespace tarv {

std::string_view failureClassName(FailureClass failure) {
  constexpr std::array<std::string_view, 13> names = {
      "",        "offline", "dropped",     "server",         "rate_limited", "too_long", "rejected",
      "sign_in", "quota",   "daily_limit", "content_filter", "unreadable",   "refused"};
  return names.at(static_cast<std::size_t>(failure));
}

std::string_view needUserName(NeedUserReason reason) {
  constexpr std::array<std::string_view, 9> names = {
      "", "sign_in", "quota", "content_filter", "rejected", "too_long", "", "", "daily_limit"};
  return names.at(static_cast<std::size_t>(reason));
}

}  // namespace tarv
