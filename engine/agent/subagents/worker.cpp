/*
 * Passes input from any thread to the one that runs turns, through a queue under one mutex. An
 * item is marked with the running turn's number when it may join that turn, and with 0 when it is
 * to begin one. takeWork() takes from the front whatever the mark; between beginProcessing() and
 * finishTurn(), takeSteering() takes out the marked items, and finishTurn() sets what is left back
 * to 0. Tokens carry cancels to code that holds no lock, and changed_ wakes the waiting thread.
 */
#include "engine/agent/subagents/worker.h"

#include <algorithm>
#include <utility>

#include "engine/base/system/trace.h"

namespace tarv {

Result<bool> AgentWorker::postWork(UserInput input) {
  const std::lock_guard lock(mutex_);
  if (closed_) return fail(Error::WorkerStopped);
  // Nothing overtakes what waits for a turn of its own.
  const bool joins = turn_ != 0 && !cancel_.cancelled() &&
                     std::ranges::all_of(inbox_, [this](const WorkItem& item) { return joined(item); });
  // With turn 3 running and the queue empty, input is marked 3. If an item marked 0 waits already,
  // the new one gets 0 too and stays behind it.
  inbox_.push_back({.input = std::move(input), .turn = joins ? turn_ : 0});
  if (joins) arrival_.cancel();
  changed_.notify_all();
  return joins;
}

void AgentWorker::postWake() {
  const std::lock_guard lock(mutex_);
  // A flag, not just a notification: a wake that comes before the wait begins is still seen.
  woken_ = true;
  changed_.notify_all();
}

void AgentWorker::cancel(bool toSteer) {
  const std::lock_guard lock(mutex_);
  cancelNow(toSteer);
}

void AgentWorker::cancelNow(bool toSteer) {
  // The latest cancel decides: a plain one after one to steer takes the going on back. Callers
  // hold mutex_.
  goesOn_ = toSteer;
  cancel_.cancel();
  changed_.notify_all();
}

void AgentWorker::cancelTurn(std::uint64_t turn) {
  const std::lock_guard lock(mutex_);
  if (turn == turn_) {
    cancelNow(false);
  } else {
    startCancellations_.push_back(turn);
  }
}

void AgentWorker::close() {
  const std::lock_guard lock(mutex_);
  closed_ = true;
  cancelNow(false);
}

bool AgentWorker::isIdle() const {
  const std::lock_guard lock(mutex_);
  return inbox_.empty() && turn_ == 0;
}

std::size_t AgentWorker::waitingCount() const {
  const std::lock_guard lock(mutex_);
  return inbox_.size();
}

std::optional<AgentWorker::WakeReason> AgentWorker::waitForEvent(std::chrono::milliseconds timeout) {
  // Fixed once, so that wake-ups without a reason do not prolong the wait.
  const auto deadline = std::chrono::steady_clock::now() + timeout;
  std::unique_lock lock(mutex_);
  for (;;) {
    const bool woken = std::exchange(woken_, false);
    if (!inbox_.empty()) return WakeReason::work;
    if (closed_ || cancel_.cancelled()) return WakeReason::stopped;
    if (woken) return WakeReason::wake;
    if (changed_.wait_until(lock, deadline) == std::cv_status::timeout) return std::nullopt;
  }
}

bool AgentWorker::hasWork() const {
  const std::lock_guard lock(mutex_);
  return !inbox_.empty();
}

std::optional<UserInput> AgentWorker::takeWork() {
  const std::lock_guard lock(mutex_);
  if (inbox_.empty()) return std::nullopt;
  UserInput input = std::move(inbox_.front().input);
  inbox_.pop_front();
  return input;
}

std::optional<CancelToken> AgentWorker::beginProcessing(std::uint64_t turn) {
  const std::lock_guard lock(mutex_);
  if (turn_ != 0 || closed_) return std::nullopt;
  turn_ = turn;
  goesOn_ = false;
  // The cancel of an earlier turn must not reach this one; that of run_ still does.
  cancel_ = CancelSource(run_);
  if (std::erase(startCancellations_, turn) > 0) {
    cancel_.cancel();
    log::event({.turn = turn}, "worker", "start_cancelled");
  }
  log::event({.turn = turn}, "worker", "processing_begun", "queued={}", inbox_.size());
  return cancel_.token();
}

std::vector<UserInput> AgentWorker::takeJoined() {
  if (arrival_.cancelled()) arrival_ = CancelSource();
  std::vector<UserInput> taken;
  // postWork() keeps the running turn's items in front, so the first other one ends the search.
  while (!inbox_.empty() && joined(inbox_.front())) {
    taken.push_back(std::move(inbox_.front().input));
    inbox_.pop_front();
  }
  return taken;
}

TakenSteering AgentWorker::takeSteering(SteeringBoundary boundary) {
  const std::lock_guard lock(mutex_);
  const bool any = !inbox_.empty() && joined(inbox_.front());
  const bool needsTurn = std::ranges::any_of(
      inbox_, [this](const WorkItem& item) { return joined(item) && !item.input.images.empty(); });
  if (boundary == SteeringBoundary::cancelled) {
    // goesOn_ is used up first, whatever the other conditions say, so one cancel to steer lets the
    // turn go on at most once.
    if (!std::exchange(goesOn_, false) || !any || needsTurn || run_.cancelled())
      return {.decision = SteeringDecision::interrupt};
    cancel_ = CancelSource(run_);
    return {SteeringDecision::continueTurn, takeJoined(), cancel_.token()};
  }
  if (cancel_.cancelled() || !any) return {};
  if (needsTurn) return {.decision = SteeringDecision::handoff};
  return {SteeringDecision::continueTurn, takeJoined(), {}};
}

void AgentWorker::finishTurn() {
  const std::lock_guard lock(mutex_);
  std::size_t deferred = 0;
  for (WorkItem& item : inbox_) {
    if (!joined(item)) continue;
    // The item keeps its place, so deferred input begins turns in the order it came.
    item.turn = 0;
    ++deferred;
    log::event({.turn = turn_}, "worker", "steering_deferred_to_next_turn");
  }
  log::event({.turn = turn_}, "worker", "processing_finished", "deferred={}", deferred);
  turn_ = 0;
  // A spent arrival would end the next turn's long tools at once.
  if (arrival_.cancelled()) arrival_ = CancelSource();
  changed_.notify_all();
}

CancelToken AgentWorker::arrival() const {
  const std::lock_guard lock(mutex_);
  return arrival_.token();
}

}  // namespace tarv
