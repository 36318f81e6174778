/*
 * Spreads numbered pieces of work over threads that outlive a single run. run sets up the shared
 * state under mutex_ and wakes the threads; serve takes the next number, works without the lock
 * and puts the number in done_, from which run reports to the caller's thread in the order of
 * ending. run returns only when all pieces are reported, so work_ never points to a function that
 * is gone while a piece runs.
 */
#include "engine/agent/calls/call_workers.h"

#include <system_error>

#include "engine/base/system/trace.h"

namespace tarv {

void CallWorkers::run(std::size_t count, std::size_t atOnce, const std::function<void(std::size_t)>& work,
                      const std::function<void(std::size_t)>& ended) {
  std::unique_lock lock(mutex_);
  work_ = &work;
  done_.clear();
  count_ = count;
  next_ = 0;
  atOnce_ = atOnce;
  // A container may allow few threads, or none.
  try {
    while (threads_.size() < std::min(count, atOnce))
      threads_.emplace_back([this](const std::stop_token& stop) { serve(stop); });
  } catch (const std::system_error&) {
    log::trace("agent", "event=no_more_threads threads={} wanted={}", threads_.size(),
               std::min(count, atOnce));
  }
  if (threads_.empty()) {
    next_ = count;
    lock.unlock();
    for (std::size_t piece = 0; piece < count; ++piece) work(piece), ended(piece);
    return;
  }
  due_.notify_all();
  for (std::size_t heard = 0; heard < count; ++heard) {
    ended_.wait(lock, [&] { return done_.size() > heard; });
    const std::size_t piece = done_[heard];
    // Unlocked, so that workers can take and finish pieces while the caller handles this one.
    lock.unlock();
    ended(piece);
    lock.lock();
  }
}

void CallWorkers::serve(const std::stop_token& stop) {
  std::unique_lock lock(mutex_);
  // running_ counts too, as an earlier run may have left more threads than atOnce_ now allows.
  while (due_.wait(lock, stop, [&] { return next_ < count_ && running_ < atOnce_; })) {
    const std::size_t piece = next_++;
    ++running_;
    lock.unlock();
    (*work_)(piece);
    lock.lock();
    --running_;
    done_.push_back(piece);
    ended_.notify_one();
    due_.notify_one();
  }
}

}  // namespace tarv
