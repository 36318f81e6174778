/*
 * Plays whole retry histories against `failureNotice` without waiting: the fixture keeps one
 * RetryState, its own clock and the last step, and each of its tests sends events and moves the
 * clock by hand. Since the state carries over from event to event, the order of lines within a
 * test matters. A RetryStart without a snapshot begins afresh on the same fixture. The last test
 * checks the duration texts alone, at the edges where their units change.
 */
#include "engine/conversation/retry_notices.h"

#include <gtest/gtest.h>

namespace tarv {
namespace {

using conversation::failureNotice;
using Phase = RetryState::Phase;

class Retry : public testing::Test {
 protected:
  // Keeps the step as well as returning it, so later lines can look at `last_`.
  RetryStep on(const RetryEvent& event) { return last_ = failureNotice(state_, event, now_); }
  RetryStep after(std::uint64_t ms, const RetryEvent& event) {
    now_ += ms;
    return on(event);
  }
  std::string notice() const { return last_.notice ? last_.notice->text : "(none)"; }

  // Fixed, so the jitter seeded from it is the same in each run.
  std::uint64_t now_ = 1'700'000'000'000;
  RetryState state_;
  RetryStep last_;
};

TEST_F(Retry, countsDownAndTriesAgain) {
  EXPECT_TRUE(on(RetryStart{}).callNow);
  EXPECT_FALSE(last_.notice);

  // 4200 ms are shown rounded up as 5s; after 100 ms 4100 are left, still 5s, and after 300 ms
  // 3900, hence 4s.
  on(RetryFailure{.failure = FailureClass::rateLimited, .delay = 4200});
  EXPECT_EQ(notice(), "Rate limited · retrying in 5s (try 2)");
  EXPECT_FALSE(after(100, RetrySignal::tick).notice) << "the text is the same";
  after(200, RetrySignal::tick);
  EXPECT_EQ(notice(), "Rate limited · retrying in 4s (try 2)");
  EXPECT_TRUE(after(4000, RetrySignal::tick).callNow);
  EXPECT_EQ(notice(), "Rate limited · retrying (try 2)");

  ASSERT_TRUE(on(RetrySignal::responding).notice);
  EXPECT_EQ(last_.notice->state, RetryNotice::State::clear);
  on(RetrySignal::succeeded);
  EXPECT_EQ(last_.outcome, RetryOutcome::succeeded);
  EXPECT_EQ(state_.phase, Phase::idle);
}

TEST_F(Retry, waitsLongerEachTimeUntilTheBudgetIsSpent) {
  on(RetryStart{.budget = 20000});
  // The first wait is 80 to 100 percent of 1000 ms, so 800 is its lower bound and 5/4 of that its
  // upper one. Both double with each try.
  std::uint64_t shortest = 800;
  while (on(RetryFailure{.failure = FailureClass::dropped}).outcome != RetryOutcome::failed) {
    const std::uint64_t delay = state_.nextAt - now_;
    EXPECT_GE(delay, shortest);
    EXPECT_LE(delay, shortest * 5 / 4);
    shortest *= 2;
    // Four waits leave `shortest` at 12800. The fifth, at least 12800 after at least 12000 gone,
    // is beyond the budget of 20000; a fifth pass of the loop would stop here at 25600.
    ASSERT_LE(shortest, 16000u);
    EXPECT_TRUE(after(delay, RetrySignal::tick).callNow);
  }
}

TEST_F(Retry, waitsNoHourForAServer) {
  const RetryFailure busy{.failure = FailureClass::rateLimited, .delay = 3'600'000};
  on(RetryStart{});
  on(busy);
  EXPECT_EQ(state_.nextAt - now_, 300000u);
  // The capped wait alone would just fit this budget; the hour asked for does not.
  on(RetryStart{.budget = 300'000});
  EXPECT_EQ(on(busy).outcome, RetryOutcome::failed) << "it would be refused again until then";
}

TEST_F(Retry, keepsToTheWaitsOfItsProvider) {
  const RetryFailure busy{.failure = FailureClass::server, .schedule = {2000, 4000}};
  on(RetryStart{});
  for (const std::uint64_t delay : busy.schedule) {
    on(busy);
    EXPECT_EQ(state_.nextAt - now_, delay);
    EXPECT_TRUE(after(delay, RetrySignal::tick).callNow);
  }
  EXPECT_EQ(on(busy).outcome, RetryOutcome::failed);
}

TEST_F(Retry, nobodyCanWishADailyLimitAway) {
  on(RetryStart{});
  on(RetryFailure{.failure = FailureClass::dailyLimit, .delay = 3'600'000});
  EXPECT_FALSE(on(RetrySignal::userContinue).callNow);
  EXPECT_EQ(state_.phase, Phase::needsUser);
}

TEST_F(Retry, dropsFastModeWhenTheServerKeepsFailing) {
  on(RetryStart{.fast = true});
  for (int i = 0; i < 3; ++i) {
    EXPECT_FALSE(last_.withoutFast);
    on(RetryFailure{.failure = FailureClass::server});
    // Longer than the longest backoff of 30000 ms, so the wait is over at this tick each time.
    after(60000, RetrySignal::tick);
  }
  EXPECT_TRUE(last_.withoutFast);
  EXPECT_EQ(notice(), "Gateway error · retrying without Fast (try 4)");
}

TEST_F(Retry, repairsOnceWhatItCanThenAsksTheUser) {
  on(RetryStart{});
  EXPECT_TRUE(on(RetryFailure{.failure = FailureClass::tooLong}).compactFirst);
  EXPECT_TRUE(on(RetryFailure{.failure = FailureClass::rejected, .effortChanged = true}).withoutEffortChange);
  // The one compaction was spent on the first of these failures, so this one asks the user.
  on(RetryFailure{.failure = FailureClass::tooLong});
  EXPECT_EQ(last_.notice->need, NeedUserReason::tooLong);
  EXPECT_TRUE(on(RetrySignal::userContinue).callNow);
  for (const char* count : {"1/3", "2/3", "3/3"}) {
    EXPECT_TRUE(on(RetryFailure{.failure = FailureClass::contentFilter}).callNow);
    EXPECT_NE(notice().find(count), std::string::npos) << notice();
  }
  EXPECT_FALSE(on(RetryFailure{.failure = FailureClass::contentFilter}).callNow);
  EXPECT_EQ(last_.notice->need, NeedUserReason::contentFilter);
  on(RetrySignal::userCancel);
  EXPECT_EQ(last_.outcome, RetryOutcome::cancelled);
}

TEST_F(Retry, waitsForASignInAndTriesNowAndThen) {
  on(RetryStart{});
  on(RetryFailure{.failure = FailureClass::signIn});
  EXPECT_EQ(notice(), "Sign-in expired · waiting 0s · next try in 3m 0s");
  EXPECT_TRUE(after(180000, RetrySignal::tick).callNow);
  EXPECT_EQ(notice(), "Sign-in expired · waiting 3m 0s · trying again");
  // A lost connection during a try without sign-in goes back to the same wait: the 3m 0s waited
  // stay, and the next try is again three minutes off.
  on(RetryFailure{.failure = FailureClass::dropped});
  EXPECT_EQ(notice(), "Sign-in expired · waiting 3m 0s · next try in 3m 0s");

  EXPECT_TRUE(on(RetrySignal::signInClosed).callNow);
  on(RetrySignal::userContinue);  // signed in while the try was running
  // Tries so far: the first, the one after three minutes, the one after the closed sign-in; this
  // makes the fourth.
  EXPECT_TRUE(on(RetryFailure{.failure = FailureClass::signIn}).callNow);
  EXPECT_EQ(notice(), "Signed in · retrying (try 4)");
}

TEST_F(Retry, goesOnAfterARestart) {
  on(RetryStart{});
  on(RetryFailure{.failure = FailureClass::server});
  const RetryStatusSnapshot saved = *after(500, RetrySignal::closing).snapshot;

  state_ = {};
  EXPECT_TRUE(on(RetryStart{.restore = saved}).callNow);
  EXPECT_EQ(notice(), "Resuming the interrupted request (try 2)");
  EXPECT_EQ(state_.carriedElapsed, 500u);
  EXPECT_FALSE(on(RetryStart{.restore = saved, .quietResume = true}).notice);

  // CRC-32 finds every single-bit error, including one in the stored checksum itself, so each of
  // these copies must be refused.
  for (std::size_t bit = 0; bit < saved.size() * 8; ++bit) {
    RetryStatusSnapshot damaged = saved;
    damaged[bit / 8] ^= 1 << bit % 8;
    EXPECT_FALSE(conversation::restoreRetryState(damaged)) << bit;
  }
  EXPECT_EQ(on(RetryStart{.crashes = 3}).outcome, RetryOutcome::crashLoop);
}

TEST_F(Retry, aRestoredNeedOfTheUserStaysOne) {
  on(RetryStart{});
  RetryStatusSnapshot saved = *on(RetryFailure{.failure = FailureClass::quota}).snapshot;
  EXPECT_FALSE(on(RetryStart{.restore = saved}).callNow);
  EXPECT_EQ(notice(), "Out of credits");
}

TEST(RetryTexts, tellDurationsAndResets) {
  const std::pair<std::uint64_t, std::string> durations[] = {
      {59, "59s"}, {60, "1m 0s"}, {3599, "59m 59s"}, {3600, "1h 0m"}, {3599940, "999h 59m"}};
  for (const auto& [seconds, text] : durations) EXPECT_EQ(conversation::formatDuration(seconds), text);

  // 59001 ms round up to 60 s and so to 1 min; 3659000 ms are an hour and 59 s, and the seconds
  // are dropped. The last value is the largest a uint32_t holds.
  const std::pair<std::uint32_t, std::string> resets[] = {
      {59000, "under a minute"}, {59001, "1 min"},    {3599000, "59 min"},
      {3600000, "1 h"},          {3659000, "1 h"},    {3660000, "1 h 1 min"},
      {86399000, "23 h 59 min"}, {86399001, "1 d"},   {90000000, "1 d 1 h"},
      {863999000, "9 d 23 h"},   {863999001, "10 d"}, {4294967295, "49 d 17 h"}};
  for (const auto& [delay, text] : resets)
    EXPECT_EQ(conversation::usageResetText(delay), "Usage limit reached · resets in " + text);
  EXPECT_EQ(conversation::usageResetText({}), "Usage limit reached");
}

}  // namespace
}  // namespace tarv
