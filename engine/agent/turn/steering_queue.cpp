/*
 * One mutex guards the queue, its flags and the cancel source. Items wait until take() hands them
 * over at a boundary or close() returns the rest.
 */
#include "engine/agent/turn/steering_queue.h"

#include <utility>

namespace tarv {

CancelToken SteeringQueue::open() {
  std::lock_guard guard(mutex_);
  open_ = true;
  goesOn_ = needsOwnTurn_ = false;
  // A cancel meant for an earlier turn must not stop this one.
  cancel_ = CancelSource();
  return cancel_.token();
}

std::vector<SteeringItem> SteeringQueue::close() {
  std::lock_guard guard(mutex_);
  open_ = false;
  return takeAll();
}

bool SteeringQueue::add(SteeringItem item, bool ownTurn) {
  std::lock_guard guard(mutex_);
  if (!open_) return false;
  items_.push_back(std::move(item));
  needsOwnTurn_ = needsOwnTurn_ || ownTurn;
  return true;
}

void SteeringQueue::interrupt(bool toSteer) {
  std::lock_guard guard(mutex_);
  goesOn_ = toSteer;
  cancel_.cancel();
}

TakenSteering SteeringQueue::take(SteeringBoundary boundary) {
  std::lock_guard guard(mutex_);
  if (boundary == SteeringBoundary::cancelled) {
    // The exchange stands first so that the wish to go on is used up even when another condition
    // fails.
    const bool goesOn = std::exchange(goesOn_, false) && open_ && !items_.empty() && !needsOwnTurn_;
    if (!goesOn) return {.decision = SteeringDecision::interrupt};
    cancel_ = CancelSource();
    return {SteeringDecision::continueTurn, takeAll(), cancel_.token()};
  }
  if (!open_ || cancel_.cancelled() || items_.empty()) return {};
  // The items stay queued here, and close() gives them back for a turn of their own.
  if (needsOwnTurn_) return {.decision = SteeringDecision::handoff};
  return {SteeringDecision::continueTurn, takeAll(), {}};
}

// The caller must hold mutex_, which cannot be locked twice by one thread.
std::vector<SteeringItem> SteeringQueue::takeAll() {
  needsOwnTurn_ = false;
  return std::exchange(items_, {});
}

}  // namespace tarv
