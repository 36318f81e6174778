/*
 * Builds the texts the user reads from the RetryState and the time passed in; nothing here changes
 * the state or reads a clock. The functions build the whole text anew at each call, and on a tick
 * the retry logic sends a notice only when its text differs from the one shown. So the rounding
 * here also decides how often the user's view changes: ticks that fall within the same shown
 * second give the same text and no notice.
 */
#include "engine/conversation/retry_notices.h"

#include <fmt/format.h>

namespace tarv::conversation {
namespace {

using Reason = RetryState::Reason;

// `since` is called with its arguments turned round, which gives the time left, or 0 when it is
// past. It is rounded up and kept at 1 or more: 3900 ms reads 4s, 0 ms reads 1s.
std::string remaining(const RetryState& state, std::uint64_t now) {
  const std::uint64_t left = since(now, state.nextAt);
  return formatDuration(std::max<std::uint64_t>(1, left / 1000 + (left % 1000 != 0)));
}

}  // namespace

std::string_view classLabel(std::optional<FailureClass> failure) {
  // `quota` has no case below, so an absent failure ends at the default.
  switch (failure.value_or(FailureClass::quota)) {
    case FailureClass::offline:
      return "Offline";
    case FailureClass::dropped:
      return "Connection lost";
    case FailureClass::server:
      return "Gateway error";
    case FailureClass::rateLimited:
      return "Rate limited";
    case FailureClass::tooLong:
      return "Conversation too long";
    case FailureClass::contentFilter:
      return "Blocked by the content filter";
    case FailureClass::unreadable:
      return "Unreadable reply";
    case FailureClass::refused:
      return "Gateway refused the login";
    default:
      return "Retrying";
  }
}

// The view points into `state.label` when that is set, so it must not outlive the state or a
// change of the label.
std::string_view failureLabel(const RetryState& state) {
  return state.label.empty() ? classLabel(state.failure) : std::string_view(state.label);
}

RetryNotice retryingNotice(const RetryState& state) {
  auto text = [&]() -> std::string {
    switch (state.reason) {
      case Reason::compacting:
        return "Conversation too long · compacting, then retrying";
      case Reason::resuming:
        return fmt::format("Resuming the interrupted request (try {})", state.attempt);
      case Reason::signedIn:
        return fmt::format("Signed in · retrying (try {})", state.attempt);
      case Reason::plain:
        return fmt::format("Retrying (try {})", state.attempt);
      case Reason::contentFilter:
        return fmt::format("Blocked by the content filter · retrying ({}/3)", state.sameFailures);
      case Reason::effort:
        return "Retrying without the effort change";
      case Reason::failure:
        break;
    }
    // `withoutFast` stays set for later tries, so the class is checked as well: after a lost
    // connection the text names that instead.
    if (state.failure == FailureClass::server && state.withoutFast)
      return fmt::format("Gateway error · retrying without Fast (try {})", state.attempt);
    return fmt::format("{} · retrying (try {})", failureLabel(state), state.attempt);
  };
  return {.state = RetryNotice::State::retrying, .text = text()};
}

// `attempt` is raised when the wait ends, so the coming try is one more.
RetryNotice countdownNotice(const RetryState& state, std::uint64_t now) {
  return {.state = RetryNotice::State::waiting,
          .text = fmt::format("{} · retrying in {} (try {})", failureLabel(state), remaining(state, now),
                              std::uint32_t{state.attempt} + 1)};
}

RetryNotice signInNotice(const RetryState& state, std::uint64_t now) {
  constexpr std::uint64_t longestShown = 3599940;  // 999h 59m
  const std::string waited = "Sign-in expired · waiting " +
                             formatDuration(std::min(since(state.waitStartedAt, now) / 1000, longestShown));
  return {
      .state = RetryNotice::State::needUser,
      .need = NeedUserReason::signIn,
      .text = waited + (state.signInRetry ? " · trying again" : " · next try in " + remaining(state, now)),
      .shortText = waited};
}

RetryNotice needUserNotice(NeedUserReason reason, std::optional<std::uint32_t> resetDelay) {
  RetryNotice notice{.state = RetryNotice::State::needUser, .need = reason};
  switch (reason) {
    case NeedUserReason::tooLong:
      notice.text = "Still too long after compacting · press Esc and shorten your message";
      notice.shortText = "Still too long · Esc, then shorten it";
      break;
    case NeedUserReason::rejected:
      notice.text = "The provider rejected this request · press Esc";
      break;
    case NeedUserReason::quota:
      notice.text = "Out of credits";
      break;
    case NeedUserReason::contentFilter:
      notice.text = "Blocked by the content filter · press Esc and rephrase";
      notice.shortText = "Blocked by content filter · Esc, then rephrase";
      break;
    case NeedUserReason::dailyLimit:
      notice.text = usageResetText(resetDelay);
      // Counts bytes, and the middle dot takes two. The text before the time has 33, so "under a
      // minute" with 14 reaches 47, while "23 h 59 min" with 11 stays at 44.
      if (notice.text.size() >= 47) notice.shortText = "Usage limit reached";
      break;
    case NeedUserReason::signIn:
      break;
  }
  return notice;
}

std::string formatDuration(std::uint64_t seconds) {
  if (seconds < 60) return fmt::format("{}s", seconds);
  if (seconds < 3600) return fmt::format("{}m {}s", seconds / 60, seconds % 60);
  return fmt::format("{}h {}m", seconds / 3600, seconds % 3600 / 60);
}

std::string usageResetText(std::optional<std::uint32_t> delayMs) {
  std::string text = "Usage limit reached";
  if (!delayMs || *delayMs == 0) return text;
  text += " · resets in ";
  // From 59001 ms on, rounding up gives at least 60 seconds, so the last branch cannot say "0
  // min".
  if (*delayMs <= 59000) return text += "under a minute";
  // Widened first, because 4294967295 + 999 would wrap in 32 bits.
  const std::uint64_t seconds = (std::uint64_t{*delayMs} + 999) / 1000;
  const std::uint64_t days = seconds / 86400, hours = seconds % 86400 / 3600, minutes = seconds % 3600 / 60;
  if (days > 0) {
    text += fmt::format("{} d", days);
    if (hours > 0) text += fmt::format(" {} h", hours);
  } else if (hours > 0) {
    text += fmt::format("{} h", hours);
    if (minutes > 0) text += fmt::format(" {} min", minutes);
  } else {
    text += fmt::format("{} min", minutes);
  }
  return text;
}

}  // namespace tarv::conversation
