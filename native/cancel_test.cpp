/*
 * Checks that a cancel reaches the sources made below a token, but not those above or beside it,
 * and that it cuts a running wait short.
 */
#include "native/cancel.h"

#include <gtest/gtest.h>
#include <poll.h>

#include <thread>

#include "native/clock.h"

namespace tarv {

TEST(Cancel, ReachesEveryoneBelow) {
  CancelSource turn;
  CancelSource call(turn.token()), other(turn.token());
  other.cancel();
  EXPECT_FALSE(turn.cancelled());
  // Taken before the cancel, so the second poll shows that a descriptor already handed out turns
  // readable.
  pollfd event{call.token().fd(), POLLIN, 0};
  EXPECT_EQ(::poll(&event, 1, 0), 0);
  turn.cancel();
  EXPECT_TRUE(call.cancelled());
  EXPECT_EQ(::poll(&event, 1, 0), 1);
  CancelSource late(call.token());
  EXPECT_TRUE(late.cancelled());
}

TEST(Cancel, CutsAWaitShort) {
  CancelSource source;
  std::jthread canceller([&] {
    native::sleepFor(10'000'000);
    source.cancel();
  });
  EXPECT_TRUE(source.token().waitFor(60'000));
  EXPECT_FALSE(CancelToken().waitFor(1));
}

}  // namespace tarv
