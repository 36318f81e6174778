/*
 * Turns each event of a model call into the next step for the caller. `failureNotice` visits the
 * event with a short-lived Handler, which changes the caller's RetryState in place and returns
 * what to do: call now, show a notice, keep a snapshot, or end. A failure is retried at once, put
 * off until `nextAt`, handed to the user, or final. Nothing here runs a timer: a wait that is due
 * is noticed by the next tick, so the caller has to send ticks and pass the same state each time.
 */
#include <zlib.h>

#include "engine/conversation/retry_notices.h"

namespace tarv {
namespace {

using namespace conversation;
using Phase = RetryState::Phase;
using Reason = RetryState::Reason;

constexpr std::uint64_t signInWaitMs = 180000;
constexpr std::uint32_t longestServerDelayMs = 300000;
constexpr std::size_t longestLabel = 160;

// Stops at the type's maximum: a uint8_t `sameFailures` of 255 stays 255, where wrapping to 0
// would make a long row of failures look new.
template <class T>
void increase(T& counter) {
  if (counter != std::numeric_limits<T>::max()) ++counter;
}

std::uint64_t sum(std::uint64_t a, std::uint64_t b) {
  return a > UINT64_MAX - b ? UINT64_MAX : a + b;
}

std::uint32_t crc(const void* bytes, std::size_t size) {
  return static_cast<std::uint32_t>(crc32(0, static_cast<const Bytef*>(bytes), static_cast<uInt>(size)));
}

// One event's effect on the state.
class Handler {
 public:
  Handler(RetryState& state, std::uint64_t now) : state_(state), now_(now) {}

  RetryStep operator()(const RetryStart& start) {
    // Checked before the snapshot is looked at, so a turn that keeps ending the engine is not
    // resumed once more.
    if (start.crashes >= 3) {
      state_ = {};
      return {.outcome = RetryOutcome::crashLoop};
    }
    auto restored = start.restore ? restoreRetryState(*start.restore) : std::nullopt;
    state_ = restored.value_or(RetryState{});
    state_.startedAt = now_;
    state_.budget = start.budget;
    state_.fast = start.fast;
    state_.closing = false;
    // The snapshot holds neither the reset time nor `nextAt`: a daily limit comes back without its
    // time, and below, an interrupted wait is not sat out but tried at once.
    if (restored && state_.need) return needUser(*state_.need, std::nullopt);
    if (restored && !start.quietResume) return retryNow(Reason::resuming);
    if (!restored) {
      state_.attempt = 1;
      // Folds the high half of the clock into the low one and sets the lowest bit, because the
      // xorshift in `backoff` would stay at 0 forever.
      state_.seed = static_cast<std::uint32_t>(((now_ >> 32) ^ now_) * 0x9e3779b9) | 1;
    }
    state_.phase = Phase::calling;
    return call();
  }

  RetryStep operator()(const RetryFailure& failure) {
    if (state_.phase != Phase::calling) return {};
    state_.responding = false;
    // Both flags belong to the try that has just failed, so they are taken and cleared before its
    // class is handled.
    const bool signInRetry = std::exchange(state_.signInRetry, false);
    const bool signedIn = std::exchange(state_.signedIn, false);
    switch (failure.failure) {
      case FailureClass::tooLong:
        if (std::exchange(state_.compacted, true)) return needUser(NeedUserReason::tooLong);
        return retryAfter(failure.failure, Reason::compacting);
      case FailureClass::rejected:
        if (!failure.effortChanged || std::exchange(state_.effortDropped, true))
          return needUser(NeedUserReason::rejected);
        return retryAfter(failure.failure, Reason::effort);
      case FailureClass::signIn:
        if (signedIn) return retryNow(Reason::signedIn);
        // A try made without a sign-in keeps the old start, so the shown waiting time runs on
        // across such tries.
        if (!signInRetry) state_.waitStartedAt = now_;
        return waitForSignIn();
      case FailureClass::quota:
        return needUser(NeedUserReason::quota);
      case FailureClass::dailyLimit:
        return needUser(NeedUserReason::dailyLimit, failure.delay);
      case FailureClass::contentFilter:
        countFailure(failure.failure);
        // Failures 1 to 3 in a row are retried, the fourth goes to the user.
        if (state_.sameFailures >= 4) return needUser(NeedUserReason::contentFilter);
        return retryAfter(failure.failure, Reason::contentFilter);
      default:
        // Another failure during a try without sign-in leads back to the sign-in wait, without a
        // backoff step or a look at the budget.
        if (signInRetry && !signedIn) return waitForSignIn();
        return retryLater(failure);
    }
  }

  RetryStep operator()(RetrySignal signal) {
    switch (signal) {
      case RetrySignal::responding:
        if (state_.phase != Phase::calling || std::exchange(state_.responding, true)) return {};
        state_.signInRetry = state_.signedIn = false;
        return {.notice = withdrawn()};
      case RetrySignal::succeeded:
        return state_.phase == Phase::calling ? finish(RetryOutcome::succeeded) : RetryStep{};
      case RetrySignal::userCancel:
        return state_.phase != Phase::idle ? finish(RetryOutcome::cancelled) : RetryStep{};
      case RetrySignal::closing:
        if (state_.phase == Phase::idle) return {};
        state_.closing = true;
        return {.snapshot = retryStatusSnapshot(state_, now_)};
      case RetrySignal::tick:
        return tick();
      case RetrySignal::userContinue:
        return userContinue();
      case RetrySignal::signInClosed:
        return waitsForSignIn() ? tryWithoutSignIn() : RetryStep{};
    }
    return {};
  }

 private:
  bool waitsForSignIn() const {
    return state_.phase == Phase::needsUser && state_.need == NeedUserReason::signIn;
  }

  RetryStep tick() {
    if (state_.phase == Phase::waiting)
      return now_ >= state_.nextAt ? retryNow(state_.reason) : ifChanged(countdownNotice(state_, now_));
    if (waitsForSignIn())
      return now_ >= state_.nextAt ? tryWithoutSignIn() : ifChanged(signInNotice(state_, now_));
    if (state_.phase == Phase::calling && state_.signInRetry) return ifChanged(signInNotice(state_, now_));
    return {};
  }

  RetryStep userContinue() {
    // The running try is not interrupted; if it fails for want of a sign-in, this flag makes the
    // next one start at once.
    if (state_.phase == Phase::calling && state_.signInRetry) state_.signedIn = true;
    if (state_.phase != Phase::needsUser || state_.need == NeedUserReason::dailyLimit) return {};
    // After the fourth block the count stands at 4; without the reset the next block would make it
    // 5 and ask the user again at once.
    if (state_.lastFailure == FailureClass::contentFilter) state_.sameFailures = 0;
    return retryNow(state_.need == NeedUserReason::signIn ? Reason::signedIn : Reason::plain);
  }

  // Counts a row of one class. Offline failures do not come here, so they neither add to a row nor
  // break it.
  void countFailure(FailureClass failure) {
    if (state_.lastFailure != failure) state_.sameFailures = 0;
    state_.lastFailure = failure;
    increase(state_.sameFailures);
  }

  RetryStep call() {
    state_.responding = false;
    return {.callNow = true,
            .withoutFast = state_.withoutFast,
            .withoutEffortChange = state_.effortDropped,
            .snapshot = retryStatusSnapshot(state_, now_)};
  }

  RetryStep retryNow(Reason reason) {
    state_.phase = Phase::calling;
    state_.need.reset();
    state_.reason = reason;
    increase(state_.attempt);
    RetryStep step = call();
    step.compactFirst = reason == Reason::compacting;
    step.notice = shown(retryingNotice(state_));
    return step;
  }

  RetryStep retryAfter(FailureClass failure, Reason reason) {
    state_.failure = failure;
    state_.label.clear();
    return retryNow(reason);
  }

  RetryStep retryLater(const RetryFailure& failure) {
    if (!state_.firstFailureAt) state_.firstFailureAt = now_;
    state_.label = failure.label.size() <= longestLabel ? failure.label : "";
    std::uint64_t delay = 0, budgeted = 0;
    if (!failure.schedule.empty()) {
      // `scheduleStep` counts the scheduled waits used: with {2000, 4000} the third failure finds
      // none left and ends the call.
      if (state_.scheduleStep >= failure.schedule.size()) return finish(RetryOutcome::failed);
      delay = budgeted = failure.schedule[state_.scheduleStep++];
      state_.offlineStep = 0;
      countFailure(failure.failure);
    } else if (failure.failure == FailureClass::offline) {
      constexpr std::array<std::uint64_t, 3> delays = {1000, 2000, 5000};
      delay = budgeted = delays[std::min<std::size_t>(state_.offlineStep, delays.size() - 1)];
      increase(state_.offlineStep);
    } else {
      state_.offlineStep = 0;
      countFailure(failure.failure);
      if (state_.sameFailures > 2 && failure.failure == FailureClass::server && state_.fast)
        state_.withoutFast = true;
      const std::uint32_t asked = failure.delay.value_or(0);
      // Sooner it would only refuse again; the budget says whether that is worth the wait.
      delay = asked ? std::min(asked, longestServerDelayMs) : backoff();
      // The budget is charged with the full time asked, not the capped wait: for an hour asked,
      // `delay` is 300000 but 3600000 counts, so a budget of 300000 fails at once.
      budgeted = asked ? asked : delay;
    }
    // Spending the budget exactly is allowed: with 15000 ms gone, a wait of 5000 still fits a
    // budget of 20000, one of 6000 does not.
    if (state_.budget && sum(since(*state_.firstFailureAt, now_), budgeted) > *state_.budget)
      return finish(RetryOutcome::failed);
    state_.phase = Phase::waiting;
    state_.failure = failure.failure;
    state_.reason = Reason::failure;
    state_.nextAt = sum(now_, delay);
    return settled(countdownNotice(state_, now_));
  }

  // Takes 80 to 100 percent of the step's delay, so 1000 becomes 800 to 1000 and the last step
  // 24000 to 30000. The step is not set back when the failure class changes.
  std::uint64_t backoff() {
    constexpr std::array<std::uint64_t, 6> delays = {1000, 2000, 4000, 8000, 16000, 30000};
    std::uint32_t& seed = state_.seed;
    seed ^= seed << 13;
    seed ^= seed >> 17;
    seed ^= seed << 5;
    const std::uint64_t delay = delays[std::min<std::size_t>(state_.backoffStep, delays.size() - 1)];
    increase(state_.backoffStep);
    return delay * (80 + seed % 21) / 100;
  }

  // The sign-in case comes from a restored snapshot, which does not hold the start of the wait, so
  // it is counted from now.
  RetryStep needUser(NeedUserReason reason, std::optional<std::uint32_t> resetDelay = {}) {
    if (reason == NeedUserReason::signIn) {
      state_.waitStartedAt = now_;
      return waitForSignIn();
    }
    state_.phase = Phase::needsUser;
    state_.need = reason;
    state_.responding = false;
    return settled(needUserNotice(reason, resetDelay));
  }

  RetryStep waitForSignIn() {
    state_.phase = Phase::needsUser;
    state_.need = NeedUserReason::signIn;
    state_.responding = false;
    state_.nextAt = sum(now_, signInWaitMs);
    return settled(signInNotice(state_, now_));
  }

  // The user may have signed in elsewhere.
  RetryStep tryWithoutSignIn() {
    state_.phase = Phase::calling;
    state_.need.reset();
    state_.signInRetry = true;
    state_.signedIn = false;
    increase(state_.attempt);
    RetryStep step = call();
    step.notice = shown(signInNotice(state_, now_));
    return step;
  }

  RetryStep finish(RetryOutcome outcome) {
    // Built before the reset, since `withdrawn` reads the notice key that the reset clears.
    RetryStep step{.notice = withdrawn(), .outcome = outcome};
    state_ = {};
    return step;
  }

  RetryStep settled(RetryNotice notice) {
    return {.notice = shown(std::move(notice)), .snapshot = retryStatusSnapshot(state_, now_)};
  }

  static std::uint32_t keyOf(const RetryNotice& notice) {
    return std::max(crc(notice.text.data(), notice.text.size()), 1u);
  }
  RetryNotice shown(RetryNotice notice) {
    state_.noticeKey = keyOf(notice);
    return notice;
  }
  RetryStep ifChanged(RetryNotice notice) {
    if (keyOf(notice) == state_.noticeKey) return {};
    return {.notice = shown(std::move(notice))};
  }
  std::optional<RetryNotice> withdrawn() {
    if (std::exchange(state_.noticeKey, 0) == 0) return std::nullopt;
    return RetryNotice{};
  }

  RetryState& state_;
  std::uint64_t now_;
};

}  // namespace

RetryStep conversation::failureNotice(RetryState& state, const RetryEvent& event, std::uint64_t now) {
  return std::visit(Handler(state, now), event);
}

}  // namespace tarv
