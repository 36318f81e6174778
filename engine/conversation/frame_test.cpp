/*
 * Checks that the next image number passes those in summaries and turns alike.
 */
#include "engine/conversation/frame.h"

#include <gtest/gtest.h>

namespace tarv {
namespace {

TEST(Frames, ANewImageTakesNoOldNumber) {
  std::vector<ConversationFrame> history;
  EXPECT_EQ(nextImageNumber(history), 1u);
  // Just #4 counts: 12345678901 is over the limit and #x has no digits.
  history.push_back(CompactedSummary{.summary = "Saw [Image #4] and [Image #12345678901]; [Image #x]."});
  EXPECT_EQ(nextImageNumber(history), 5u);
  history.push_back(AnsweredTurn{.user = {.images = {ImageEntry{.id = 7}, ImageEntry{.id = 2}}}});
  EXPECT_EQ(nextImageNumber(history), 8u);
}

}  // namespace
}  // namespace tarv
