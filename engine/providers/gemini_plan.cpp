#include "engine/providers/gemini_plan.h"

#include <algorithm>

namespace tarv::gemini {
namespace {

constexpr std::chrono::minutes trialEvery{5};
constexpr std::uint64_t longestPause = 366 * 86400;

}  // namespace

void PlanPause::begin(std::optional<std::uint64_t> resetAfterSeconds, Time now) {
  const std::scoped_lock lock(mutex_);
  paused_ = true;
  reset_.reset();
  if (resetAfterSeconds) reset_ = now + std::chrono::seconds(std::min(*resetAfterSeconds, longestPause));
  nextTrial_ = now + trialEvery;
}

void PlanPause::end() {
  const std::scoped_lock lock(mutex_);
  paused_ = false;
}

PlanPause::Answer PlanPause::ask(bool byUser, Time now) {
  const std::scoped_lock lock(mutex_);
  if (!paused_ || byUser || (reset_ && now >= *reset_)) return {};
  if (now >= nextTrial_) {
    nextTrial_ = now + trialEvery;
    return {};
  }
  if (!reset_) return {.send = false};
  const auto left = std::chrono::ceil<std::chrono::seconds>(*reset_ - now);
  return {.send = false, .resetAfterSeconds = static_cast<std::uint64_t>(left.count())};
}

PlanPause& planPause() {
  static PlanPause pause;
  return pause;
}

}  // namespace tarv::gemini
