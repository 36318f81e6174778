/*
 * Holds one list for the process of sessions whose cancel mark is still to be written. A worker
 * tries them in rounds and drops each one whose tryCancelMark succeeds. One mutex guards the list
 * and is held during a round, so once forget returns, no round uses that session any more. The
 * list holds plain pointers: a session must be forgotten before it is destroyed.
 */
#include "engine/sessions/cancel_marks.h"

#include <algorithm>
#include <condition_variable>
#include <mutex>
#include <thread>
#include <vector>

#include "engine/sessions/session.h"
#include "native/threads.h"

namespace tarv::sessions {
namespace {

constexpr auto pause = std::chrono::milliseconds(5);

class Debts {
 public:
  static Debts& all() {
    static Debts debts;
    return debts;
  }

  void add(Session& session) {
    std::scoped_lock lock(mutex_);
    if (std::ranges::find(sessions_, &session) == sessions_.end()) sessions_.push_back(&session);
    // Checked at every add, so that a later one can start the worker if there is none yet.
    if (!worker_.joinable()) worker_ = native::tryThread([this](const std::stop_token& stop) { work(stop); });
    changed_.notify_all();
  }
  void remove(Session& session) {
    std::scoped_lock lock(mutex_);
    std::erase(sessions_, &session);
    changed_.notify_all();
  }
  std::size_t sweep() {
    std::scoped_lock lock(mutex_);
    return settle();
  }
  bool await(std::chrono::milliseconds limit) {
    std::unique_lock lock(mutex_);
    return changed_.wait_for(lock, limit, [this] { return sessions_.empty(); });
  }

 private:
  // With the lock held, under which sessions are only tried: a turn that holds its own may be waiting for it.
  std::size_t settle() {
    std::erase_if(sessions_, [](Session* session) { return session->tryCancelMark(); });
    if (sessions_.empty()) changed_.notify_all();
    return sessions_.size();
  }
  void work(const std::stop_token& stop) {
    std::unique_lock lock(mutex_);
    // Sleeps while nothing is owed. After a round that left busy sessions, the predicate that
    // stays false makes the pause last its full 5 ms despite notifications, with the lock released
    // meanwhile.
    while (changed_.wait(lock, stop, [this] { return !sessions_.empty(); }))
      if (settle() != 0) changed_.wait_for(lock, stop, pause, [] { return false; });
  }

  std::mutex mutex_;
  std::condition_variable_any changed_;
  std::vector<Session*> sessions_;
  std::jthread worker_;  // last: it ends before all else
};

}  // namespace

void cancelMarks::owe(Session& session) {
  Debts::all().add(session);
}

void cancelMarks::forget(Session& session) {
  Debts::all().remove(session);
}

std::size_t cancelMarks::sweepDeferred() {
  return Debts::all().sweep();
}

bool cancelMarks::await(std::chrono::milliseconds limit) {
  return Debts::all().await(limit);
}

}  // namespace tarv::sessions
