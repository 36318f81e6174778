/*
 * Queues work for run_due(), for a small pool or for a thread of its own. The lock guards posted_,
 * background_ and unsaved_. timers_ and own_threads_ are touched without it, so after(),
 * run_due(), next_due(), save() and on_own_thread() belong on one thread.
 */
#include "src/ui/executor.h"

namespace tarv::ui {

namespace {
constexpr std::size_t most_threads = 4;
}

Executor::Executor(std::function<double()> now, Work wake) : now_(std::move(now)), wake_(std::move(wake)) {}

// Clearing the lists joins the threads. Background work that has not started is dropped, while own
// threads finish theirs, including the queue of save_all().
Executor::~Executor() {
  for (std::jthread& thread : threads_) thread.request_stop();
  ready_.notify_all();
  threads_.clear();
  own_threads_.clear();
}

void Executor::post(Work work) {
  {
    std::lock_guard lock(mutex_);
    posted_.push_back(std::move(work));
  }
  if (wake_) wake_();
}

void Executor::after(double ms, Work work) {
  const double due = now_() + std::max(0.0, ms);
  // Equal times keep their order: with timers due at 100 and 200, a new one for 100 goes between
  // them.
  const auto later = [](double value, const Timer& timer) { return value < timer.due; };
  timers_.insert(std::upper_bound(timers_.begin(), timers_.end(), due, later), {due, std::move(work)});
  if (wake_) wake_();
}

void Executor::in_background(Work work) {
  if (one_thread_) return post(std::move(work));
  std::lock_guard lock(mutex_);
  background_.push_back(std::move(work));
  // With one idle thread, a second piece of waiting work starts another thread.
  if (idle_ < background_.size() && threads_.size() < most_threads) {
    threads_.emplace_back([this](std::stop_token stop) { work_on(stop); });
  }
  ready_.notify_one();
}

void Executor::on_own_thread(Work work) {
  if (one_thread_) return post(std::move(work));
  own_threads_.remove_if([](const OwnThread& each) { return each.is_done.load(); });
  OwnThread& own = own_threads_.emplace_back();
  own.thread = std::jthread([&own, work = std::move(work)]() mutable {
    work();
    work = nullptr;
    own.is_done = true;
  });
}

void Executor::save(Work work) {
  if (one_thread_) return post(std::move(work));
  std::unique_lock lock(mutex_);
  unsaved_.push_back(std::move(work));
  // The running work stays in the queue, so a size above 1 means that a thread is already emptying
  // it. Saves thus run one at a time, in order.
  if (unsaved_.size() > 1) return;
  lock.unlock();
  on_own_thread([this] { save_all(); });
}

void Executor::save_all() {
  std::unique_lock lock(mutex_);
  while (!unsaved_.empty()) {
    Work work = std::move(unsaved_.front());  // its place is kept: others are only added behind it
    lock.unlock();
    work();
    work = nullptr;
    lock.lock();
    unsaved_.pop_front();
  }
}

void Executor::work_on(std::stop_token stop) {
  std::unique_lock lock(mutex_);
  while (true) {
    idle_++;
    ready_.wait(lock, stop, [&] { return !background_.empty(); });
    idle_--;
    if (stop.stop_requested()) return;
    Work work = std::move(background_.front());
    background_.erase(background_.begin());
    lock.unlock();
    work();
    work = nullptr;
    lock.lock();
  }
}

bool Executor::run_due() {
  std::vector<Work> due;
  {
    std::lock_guard lock(mutex_);
    due.swap(posted_);
  }
  const double time = now_();
  const auto end = std::ranges::find_if(timers_, [&](const Timer& timer) { return timer.due > time; });
  for (auto timer = timers_.begin(); timer != end; ++timer) due.push_back(std::move(timer->work));
  // Erased before anything runs, since work may call after() and change timers_.
  timers_.erase(timers_.begin(), end);
  for (Work& work : due) {
    work();
    work = nullptr;
  }
  return !due.empty();
}

std::optional<double> Executor::next_due() const {
  if (timers_.empty()) return std::nullopt;
  return std::max(0.0, timers_.front().due - now_());
}

}  // namespace tarv::ui
