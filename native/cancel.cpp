/*
 * Carries a cancellation from a source to its tokens and to the sources made below it. Tokens
 * share a State with their source; each State knows its followers by weak pointers, so it doesn't
 * keep them alive. A waiter can ask the flag or poll a descriptor, which is made on first use.
 */
#include "native/cancel.h"

#include <poll.h>
#include <sys/eventfd.h>
#include <unistd.h>

#include <atomic>
#include <climits>
#include <mutex>
#include <vector>

#include "native/clock.h"
#include "native/handle.h"

namespace tarv {

using native::Handle;
using native::monotonicClock;

struct CancelToken::State {
  std::atomic<bool> cancelled = false;
  std::mutex mutex;  // guards the rest
  Handle event;      // made for the first one who wants to poll
  std::vector<std::weak_ptr<State>> below;

  void cancel() noexcept {
    // Only the first call goes on, so repeated cancelling does nothing more.
    if (cancelled.exchange(true)) return;
    std::vector<std::weak_ptr<State>> followers;
    {
      std::lock_guard guard(mutex);
      if (event) ::eventfd_write(event.fd(), 1);
      followers.swap(below);
    }
    // Outside the lock, since each follower takes its own.
    for (auto& follower : followers) {
      if (auto state = follower.lock()) state->cancel();
    }
  }

  void follow(const std::shared_ptr<State>& state) {
    {
      std::lock_guard guard(mutex);
      std::erase_if(below, [](auto& follower) { return follower.expired(); });
      below.push_back(state);
    }
    // Checked after joining the list: a cancel that came too early to find the follower there has
    // already set the flag.
    if (cancelled) state->cancel();
  }
};

bool CancelToken::cancelled() const noexcept {
  return state_ && state_->cancelled.load(std::memory_order_acquire);
}

int CancelToken::fd() const {
  if (!state_) return -1;
  std::lock_guard guard(state_->mutex);
  // A cancel before this shows in the flag and starts the event at 1; a later one writes to it.
  if (!state_->event)
    state_->event = Handle(::eventfd(state_->cancelled ? 1 : 0, EFD_CLOEXEC | EFD_NONBLOCK));
  return state_->event.fd();
}

bool CancelToken::waitFor(std::int64_t milliseconds) const {
  std::int64_t end = monotonicClock() / 1'000'000 + milliseconds;
  // Without a state the descriptor is -1, which poll ignores, so the wait simply runs out.
  pollfd event{fd(), POLLIN, 0};
  while (!cancelled()) {
    std::int64_t left = end - monotonicClock() / 1'000'000;
    if (left <= 0) return false;
    ::poll(&event, 1, static_cast<int>(std::min<std::int64_t>(left, INT_MAX)));
  }
  return true;
}

CancelSource::CancelSource(const CancelToken& above) : token_(std::make_shared<CancelToken::State>()) {
  if (above.state_) above.state_->follow(token_.state_);
}

void CancelSource::cancel() noexcept {
  token_.state_->cancel();
}

}  // namespace tarv
