// What the user says while a turn runs. Each text came as a request of its own, which is answered when its
// fate is known.
#pragma once

#include <deque>
#include <mutex>
#include <vector>

#include "engine/acp/rpc.h"
#include "engine/base/cancel.h"

namespace tarv {

struct QueuedSteering {
  std::string text;
  RpcId request;
  std::string inputId;         // the client's name for it; may be empty
  std::uint64_t inputSeq = 0;  // of the log record that accepted it; 0: none did
};

// Any thread may use it.
class SteeringQueue {
 public:
  static constexpr std::size_t mostEntries = 64;
  static constexpr std::size_t mostBytes = 1 << 20;
  static constexpr std::size_t mostTextBytes = 64 << 10;

  // A turn begins, or takes nothing more. What is left then comes back to be answered.
  void open();
  std::vector<QueuedSteering> close();
  bool isOpen() const;

  // Errors: EmptySteeringMessage, SteeringMessageTooLarge, SteeringNotActive, SteeringQueueFull,
  // InvalidInputId (one of that name waits already).
  Result<> push(QueuedSteering entry);
  // All that waits, in its order.
  std::vector<QueuedSteering> take();
  // Cancelled as soon as something waits.
  CancelToken arrival() const;
  // The client takes a request back.
  std::optional<QueuedSteering> remove(const RpcId& request);

 private:
  mutable std::mutex mutex_;
  std::deque<QueuedSteering> entries_;
  CancelSource arrival_;
  std::size_t bytes_ = 0;
  bool open_ = false;
};

}  // namespace tarv
