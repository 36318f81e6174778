/*
 * Queues the user's texts between open() and close(); take() may empty the queue many times in
 * between. Under one mutex, bytes_ stays the sum of the queued texts, and arrival_ is cancelled
 * exactly while something waits.
 */
#include "engine/acp/steering.h"

namespace tarv {

void SteeringQueue::open() {
  const std::lock_guard lock(mutex_);
  open_ = true;
}

std::vector<QueuedSteering> SteeringQueue::close() {
  {
    // Released before take(), which locks the same mutex. A push() that comes in between finds the
    // queue closed.
    const std::lock_guard lock(mutex_);
    open_ = false;
  }
  return take();
}

bool SteeringQueue::isOpen() const {
  const std::lock_guard lock(mutex_);
  return open_;
}

Result<> SteeringQueue::push(QueuedSteering entry) {
  if (entry.text.empty()) return fail(Error::EmptySteeringMessage);
  if (entry.text.size() > mostTextBytes) return fail(Error::SteeringMessageTooLarge);
  const std::lock_guard lock(mutex_);
  if (!open_) return fail(Error::SteeringNotActive);
  // Sixteen texts of the largest size, 64 KiB, already fill the 1 MiB, well before 64 entries.
  if (entries_.size() >= mostEntries || bytes_ + entry.text.size() > mostBytes)
    return fail(Error::SteeringQueueFull);
  const bool known = !entry.inputId.empty() &&
                     std::ranges::find(entries_, entry.inputId, &QueuedSteering::inputId) != entries_.end();
  if (known) return fail(Error::InvalidInputId);
  bytes_ += entry.text.size();
  entries_.push_back(std::move(entry));
  arrival_.cancel();
  return {};
}

std::vector<QueuedSteering> SteeringQueue::take() {
  const std::lock_guard lock(mutex_);
  bytes_ = 0;
  std::vector<QueuedSteering> taken(std::move_iterator(entries_.begin()), std::move_iterator(entries_.end()));
  entries_.clear();
  // A cancelled source can't be reset, so a new one replaces it. Tokens given out before stay
  // cancelled: whoever waits again must call arrival() again.
  if (arrival_.cancelled()) arrival_ = CancelSource();
  return taken;
}

CancelToken SteeringQueue::arrival() const {
  const std::lock_guard lock(mutex_);
  return arrival_.token();
}

std::optional<QueuedSteering> SteeringQueue::remove(const RpcId& request) {
  const std::lock_guard lock(mutex_);
  const auto found = std::ranges::find(entries_, request, &QueuedSteering::request);
  if (found == entries_.end()) return std::nullopt;
  // Moved out first, since erase() ends the life of what `found` points to.
  QueuedSteering entry = std::move(*found);
  entries_.erase(found);
  bytes_ -= entry.text.size();
  if (entries_.empty()) arrival_ = CancelSource();
  return entry;
}

}  // namespace tarv
