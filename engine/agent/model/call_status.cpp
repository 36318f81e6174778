/*
 * Drives the retry state of a model call. Each event goes through tell, which has
 * conversation::failureNotice work out the step, keeps the state in the session where needed and
 * shows the notice. waitAfter feeds in a failure, and wait then sends a tick about every 100 ms
 * until the step says to call, has an outcome, or the turn is cancelled. begin comes first for
 * each call, because it resets the tries and the cause that later reports carry.
 */
#include "engine/agent/model/call_status.h"

#include "engine/agent/model/failure_class.h"
#include "engine/base/system/clock.h"
#include "engine/base/system/trace.h"
#include "engine/base/text/utf8.h"

namespace tarv {
namespace {

constexpr std::int64_t tickMs = 100;
constexpr std::size_t longestLabel = 255;

std::uint64_t nowMs() {
  return static_cast<std::uint64_t>(clock::monotonicMs());
}

}  // namespace

void CallStatus::begin() {
  tries_ = 1;
  cause_.reset();
  error_ = Error::None;
  troubled_ = false;
  recorded_.reset();
  // The first call of a resumed turn is the one that was open when tarv stopped.
  auto restore = turn_.steps == 0 ? turn_.openRetries : std::nullopt;
  // Parsed only to see whether it waits for the user; the event gets the stored form itself. One
  // that can't be parsed is dropped too.
  const auto open = restore ? conversation::restoreRetryState(*restore) : std::nullopt;
  if (!open || open->need) restore.reset();  // whoever resumes a turn wants it to be tried
  tell(RetryStart{.budget = turn_.options.retryBudgetMs, .restore = restore,
                  .fast = turn_.options.fast && turn_.capabilities.supports.fast});
}

void CallStatus::responding() {
  tell(RetrySignal::responding);
}

void CallStatus::succeeded() {
  tell(RetrySignal::succeeded);
  if (troubled_) report({.kind = ModelRecovery::Kind::recovered});
}

// An idle state has nothing to cancel, so this may be called for a call that never failed.
void CallStatus::abandon() {
  if (state_.phase != RetryState::Phase::idle) tell(RetrySignal::userCancel);
}

void CallStatus::gaveUp(std::optional<FailureClass> failure) {
  if (failure) cause_ = failure;
  using Kind = ModelRecovery::Kind;
  abandon();
  // Depends on the order in which FailureClass is declared: where a new value is put decides how
  // it is reported. Without a cause the kind is `failed`.
  const bool transient =
      cause_ && (*cause_ <= FailureClass::rateLimited || *cause_ >= FailureClass::unreadable);
  // The content filter is tested first, so it wins wherever it stands in that order.
  const Kind kind = cause_ == FailureClass::contentFilter ? Kind::contentBlocked
                    : transient                           ? Kind::providerUnavailable
                                                          : Kind::failed;
  report({.kind = kind, .reason = model::recoveryCause(cause_)});
}

Result<std::optional<NextTry>> CallStatus::waitAfter(const RetryFailure& failure, Error error) {
  // Set before tell, since a notice shown from there already reports both.
  cause_ = failure.failure;
  error_ = error;
  return wait(tell(failure));
}

// The step is looked at before the first sleep, so one that says to call now returns at once. A
// cancel leaves state_ as it is, which lets goOnWaiting pick up the same wait.
Result<std::optional<NextTry>> CallStatus::wait(RetryStep step) {
  TurnSignals* signals = turn_.signals;
  for (int ticks = 1; !step.callNow; ++ticks) {
    if (step.outcome) return std::nullopt;
    if (state_.phase == RetryState::Phase::needsUser && !signals) return std::nullopt;
    if (turn_.cancel.waitFor(tickMs)) return fail(Error::Cancelled);
    // Every tenth round, so about once a second, and for the first time after ten rounds.
    const bool probe = state_.need == NeedUserReason::signIn && ticks % 10 == 0;
    // A continue wins over a closed sign-in that came in the same round.
    if (signals && (signals->takeContinue() || (probe && signedInElsewhere())))
      step = tell(RetrySignal::userContinue);
    else if (signals && signals->takeSignInClosed())
      step = tell(RetrySignal::signInClosed);
    else
      step = tell(RetrySignal::tick);
  }
  ++tries_;
  return NextTry{step.withoutFast, step.withoutEffortChange, step.compactFirst};
}

bool CallStatus::signedInElsewhere() const {
  if (!turn_.credential) return false;
  const auto stored = turn_.host.facts.refreshCredential(turn_.credential->kind, CredentialRefresh::stored);
  // A lookup that failed counts as not signed in.
  return stored && *stored;
}

RetryStep CallStatus::tell(const RetryEvent& event) {
  RetryStep step = conversation::failureNotice(state_, event, nowMs());
  // Kept before it is shown, so the save has been tried by the time the user reads of it.
  keep(step);
  // It would ask somebody to act.
  const bool nobodyThere = state_.phase == RetryState::Phase::needsUser && !turn_.signals;
  if (step.notice && !nobodyThere) show(*step.notice);
  return step;
}

// The session holds a state only of calls that are tried again: an answer that comes at once costs no write.
void CallStatus::keep(const RetryStep& step) {
  StatusRecord record;
  // A first attempt that goes out at once isn't kept; a repeated one is, marked as resent.
  const bool resent = step.callNow && state_.attempt > 1;
  if (step.snapshot && (!step.callNow || resent)) {
    record.snapshot = *step.snapshot;
    record.resent = resent;
    record.attempt = state_.attempt;
    record.label = utf8::prefix(conversation::failureLabel(state_), longestLabel);
  } else if (!step.outcome || !kept_) {
    // What gets past here is a call that has ended while the session still holds its state: the
    // record is then saved empty.
    return;
  }
  // Set whether or not the save succeeds, so after a failed one the end of the call still writes
  // the empty record.
  kept_ = !step.outcome;
  if (const auto saved = turn_.host.recorder.saveCallStatus(record); !saved)
    log::event({.turn = turn_.id}, "agent", "call_status_not_saved", "error={}", errorName(saved.error()));
}

void CallStatus::show(const RetryNotice& notice) {
  using Kind = ModelRecovery::Kind;
  // troubled_ stays set, so succeeded still reports the recovery after the notice is gone.
  if (notice.state == RetryNotice::State::clear) {
    turn_.host.view.event(event::RecoveryCleared{});
    return;
  }
  troubled_ = true;
  const Kind kind = notice.state == RetryNotice::State::waiting    ? Kind::waiting
                    : notice.state == RetryNotice::State::retrying ? Kind::retrying
                                                                   : Kind::needUser;
  report({.kind = kind, .message = notice.text, .need = notice.need});
}

void CallStatus::report(ModelRecovery recovery) {
  recovery.attempts = tries_;
  recovery.error = error_;
  if (!recovery.cause) recovery.cause = cause_;
  turn_.host.view.showRecovery(recovery);
  // The log needs no line for each second of a countdown.
  const std::pair key(recovery.attempts, recovery.kind);
  // After the first failure the notices of the wait share the key (1, waiting): the view gets each
  // of them, the recorder only the first.
  if (recorded_ == key) return;
  // Also set when recording fails, so that isn't tried again on each tick.
  recorded_ = key;
  if (const auto recorded = turn_.host.recorder.recordRecovery(recovery); !recorded)
    log::event({.turn = turn_.id}, "agent", "recovery_not_recorded", "error={}", errorName(recorded.error()));
}

}  // namespace tarv
