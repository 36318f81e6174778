// The state of a model call that is tried again: what the user is told, how long to wait, and what the
// session keeps so that a restart goes on with it.
#pragma once

#include <atomic>
#include <optional>

#include "engine/agent/turn/turn_state.h"
#include "engine/conversation/retry.h"

namespace tarv {

// What the next request has to do differently.
struct NextTry {
  bool withoutFast = false;
  bool withoutEffortChange = false;
  bool compactFirst = false;
};

class CallStatus {
 public:
  explicit CallStatus(const TurnState& turn) : turn_(turn) {}

  void begin();
  void responding();  // the answer begins: the notice is withdrawn
  void succeeded();

  // Tells the user about the failure and waits until it is time to ask again. Nothing when there is no use in
  // it, or nobody there to do what the provider wants. Error: Cancelled.
  Result<std::optional<NextTry>> waitAfter(const RetryFailure& failure, Error error);
  // Goes on with a wait that was cancelled only so that the user could say something.
  Result<std::optional<NextTry>> goOnWaiting() { return wait({}); }
  // The call is over without an answer, for this failure or else the last one. Only those that another try
  // could mend are told as the provider's.
  void gaveUp(std::optional<FailureClass> failure = {});

  // Nobody needs the answer any more.
  void abandon();

  std::uint64_t tries() const { return tries_; }

 private:
  Result<std::optional<NextTry>> wait(RetryStep step);
  RetryStep tell(const RetryEvent& event);
  void show(const RetryNotice& notice);
  void report(ModelRecovery recovery);
  void keep(const RetryStep& step);
  bool signedInElsewhere() const;

  const TurnState& turn_;
  RetryState state_;
  std::uint64_t tries_ = 0;
  std::optional<FailureClass> cause_;  // of the last failure
  Error error_ = Error::None;          // likewise
  bool kept_ = false;                  // the session holds the state
  bool troubled_ = false;              // the user was told of a failure
  std::optional<std::pair<std::uint64_t, ModelRecovery::Kind>> recorded_;
};

}  // namespace tarv
