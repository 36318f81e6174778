// What to do after a model call has failed: try again, when, and what the user reads meanwhile. Pure: it is
// told what happened and what time it is.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "engine/conversation/recovery.h"

namespace tarv {

// Stored and written by number and word. 0 means none.
enum class FailureClass : std::uint8_t {
  offline = 1,
  dropped,
  server,
  rateLimited,
  tooLong,
  rejected,
  signIn,
  quota,
  dailyLimit,
  contentFilter,
  unreadable,
  refused,
};

// What only the user can do before the call can go on.
enum class NeedUserReason : std::uint8_t {
  signIn = 1,
  quota = 2,
  contentFilter = 3,
  rejected = 4,
  tooLong = 5,
  dailyLimit = 8,
};

// "rate_limited"
std::string_view failureClassName(FailureClass failure);
std::string_view needUserName(NeedUserReason reason);

// The events of one model call. All times are milliseconds.
struct RetryStart {
  std::optional<std::uint64_t> budget = {};         // for all tries together, from the first failure on
  std::optional<RetryStatusSnapshot> restore = {};  // go on with a call from before a restart
  bool fast = false;
  std::uint8_t crashes = 0;  // how often this turn has ended the engine
  bool quietResume = false;  // restore without a notice and without counting a try
};
struct RetryFailure {
  FailureClass failure = FailureClass::dropped;
  std::string label = {};                    // in place of the class's own; over 160 bytes it is dropped
  std::optional<std::uint32_t> delay = {};   // as the provider asks; of a daily limit: until it resets
  std::vector<std::uint32_t> schedule = {};  // delays in place of ours; no try follows the last one
  bool effortChanged = false;                // the request changed the reasoning effort
};
enum class RetrySignal : std::uint8_t {
  responding,  // the answer begins
  succeeded,
  tick,  // time has passed
  userContinue,
  signInClosed,
  userCancel,
  closing,  // the engine ends: the state goes into the session
};
using RetryEvent = std::variant<RetryStart, RetryFailure, RetrySignal>;

struct RetryNotice {
  enum class State : std::uint8_t { clear, waiting, retrying, needUser };
  State state = State::clear;
  std::optional<NeedUserReason> need = {};
  std::string text = {};
  std::string shortText = {};  // for narrow places; may be empty
};

enum class RetryOutcome : std::uint8_t { succeeded, cancelled, failed, crashLoop };

// What to do now; each part may be absent.
struct RetryStep {
  bool callNow = false;
  bool compactFirst = false;
  bool withoutFast = false;
  bool withoutEffortChange = false;
  std::optional<RetryNotice> notice;  // replaces the one shown; `clear` withdraws it
  std::optional<RetryStatusSnapshot> snapshot;
  std::optional<RetryOutcome> outcome;  // the call is over
};

struct RetryState {
  enum class Phase : std::uint8_t { idle, calling, waiting, needsUser };
  // What the next "retrying" notice says.
  enum class Reason : std::uint8_t { failure, compacting, resuming, signedIn, plain, contentFilter, effort };

  Phase phase = Phase::idle;
  std::uint16_t attempt = 0;
  Reason reason = Reason::failure;
  std::optional<FailureClass> failure;
  std::optional<NeedUserReason> need;  // while the phase is needsUser
  std::string label;

  std::uint64_t startedAt = 0;
  std::uint32_t carriedElapsed = 0;  // before a restart
  std::optional<std::uint64_t> budget;
  std::optional<std::uint64_t> firstFailureAt;
  std::uint64_t waitStartedAt = 0;  // for a sign-in
  std::uint64_t nextAt = 0;

  std::optional<FailureClass> lastFailure;
  std::uint8_t sameFailures = 0;  // of that class in a row
  std::uint8_t backoffStep = 0;
  std::uint8_t offlineStep = 0;
  std::size_t scheduleStep = 0;
  std::uint32_t seed = 1;  // of the jitter; never 0

  bool responding = false;
  bool fast = false;
  bool withoutFast = false;
  bool effortDropped = false;
  bool compacted = false;
  bool signInRetry = false;  // this try was made although nobody has signed in
  bool signedIn = false;     // while it ran
  bool closing = false;
  std::uint32_t noticeKey = 0;  // of the notice shown; 0: none
};

namespace conversation {

RetryStep failureNotice(RetryState& state, const RetryEvent& event, std::uint64_t now);

// What went wrong, in the user's words.
std::string_view failureLabel(const RetryState& state);

RetryStatusSnapshot retryStatusSnapshot(const RetryState& state, std::uint64_t now);
// Nothing when the snapshot is damaged or makes no sense.
std::optional<RetryState> restoreRetryState(const RetryStatusSnapshot& snapshot);

}  // namespace conversation
}  // namespace tarv
