// What the user and other agents say to a running turn. Any thread may add to it; the turn takes it in when
// it can: TurnHost::takeSteering = [&](auto boundary) { return queue.take(boundary); }
#pragma once

#include <mutex>
#include <vector>

#include "engine/base/cancel.h"
#include "engine/conversation/turn_events.h"

namespace tarv {

class SteeringQueue {
 public:
  // A turn begins; it runs under this token.
  CancelToken open();
  // It has ended. What it did not take belongs to the next one.
  std::vector<SteeringItem> close();

  // False when no turn runs. `ownTurn`: the input has images or the like, and needs a turn of its own.
  bool add(SteeringItem item, bool ownTurn = false);

  // The user stops the turn. With `toSteer` only what the model does now: it is to read the queue and go on.
  void interrupt(bool toSteer = false);

  TakenSteering take(SteeringBoundary boundary);

 private:
  std::vector<SteeringItem> takeAll();

  std::mutex mutex_;
  bool open_ = false;
  CancelSource cancel_;
  bool goesOn_ = false;  // after the cancel
  bool needsOwnTurn_ = false;
  std::vector<SteeringItem> items_;
};

}  // namespace tarv
