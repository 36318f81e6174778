// Where an agent's thread, which runs its turns, meets everybody who has something to say to it: the user,
// the agent that started it, its own subagents.
//
//   while (auto work = worker.takeWork()) {
//     const auto cancel = worker.beginProcessing(++turn);
//     ...  // TurnHost::takeSteering = [&](auto boundary) { return worker.takeSteering(boundary); }
//     worker.finishTurn();
//   }
#pragma once

#include <chrono>
#include <condition_variable>
#include <deque>
#include <mutex>
#include <optional>
#include <vector>

#include "engine/base/cancel.h"
#include "engine/conversation/turn_events.h"

namespace tarv {

class AgentWorker {
 public:
  // `run` cancels every turn and every wait.
  explicit AgentWorker(CancelToken run = {}) : run_(std::move(run)), cancel_(run_) {}

  // --- For any thread

  // The running turn takes it in when it can; what it leaves, and what comes between turns, waits for a turn
  // of its own, in the order of arrival. Input with images always ends in a turn of its own. Answers whether
  // a turn runs that may take it in. WorkerStopped once closed.
  Result<bool> postWork(UserInput input);
  // Ends the next wait, so that whoever waits looks around.
  void postWake();

  // The turn stops. With `toSteer` only what the model does now: it is to read what was posted, and go on.
  void cancel(bool toSteer = false);
  // The same for a turn by its number. One that has not begun yet stops as it begins.
  void cancelTurn(std::uint64_t turn);
  // No turn begins any more; a running one is cancelled.
  void close();

  bool isIdle() const;
  std::size_t waitingCount() const;

  // --- For the agent's own thread

  enum class WakeReason : std::uint8_t { work, wake, stopped };
  // Nothing when the time is up. Work counts first: also a cancelled agent has to know of it.
  std::optional<WakeReason> waitForEvent(std::chrono::milliseconds timeout);

  bool hasWork() const;
  std::optional<UserInput> takeWork();

  // The token under which the turn runs; nothing while another one does, and once the worker is closed.
  std::optional<CancelToken> beginProcessing(std::uint64_t turn);
  TakenSteering takeSteering(SteeringBoundary boundary);
  // Cancelled once something waits for the running turn: long tools end early.
  CancelToken arrival() const;
  void finishTurn();

 private:
  struct WorkItem {
    UserInput input;
    std::uint64_t turn = 0;  // which is to take it in; 0: it begins one
  };

  bool joined(const WorkItem& item) const { return item.turn != 0 && item.turn == turn_; }
  std::vector<UserInput> takeJoined();
  void cancelNow(bool toSteer);

  const CancelToken run_;
  mutable std::mutex mutex_;
  std::condition_variable changed_;
  std::deque<WorkItem> inbox_;
  CancelSource cancel_;  // of the current turn, or else the last one
  CancelSource arrival_;
  bool goesOn_ = false;  // after the cancel
  bool woken_ = false;
  bool closed_ = false;
  std::uint64_t turn_ = 0;                         // 0: none runs
  std::vector<std::uint64_t> startCancellations_;  // turns to be cancelled as they begin
};

}  // namespace tarv
