/*
 * Pins the tail of a line to known check values, refuses altered and shortened lines, and tries
 * the length limit from both sides.
 */
#include "engine/sessions/line.h"

#include <gtest/gtest.h>

namespace tarv::sessions {
namespace {

TEST(LineCrc, EndsLinesAsOtherProgramsReadThem) {
  std::string line =
      R"({"v":1,"seq":7,"ts":1718000000000,"kind":"turn_interrupted","turn":3,"reason":"cancel")";
  ASSERT_TRUE(appendLineCrc(line, 0));
  EXPECT_TRUE(line.ends_with(",\"crc\":\"2da3be53\"}\n"));
  EXPECT_EQ(crc32c("123456789"), 0xE3069283u);
}

TEST(LineCrc, RefusesWhatIsNotExactlyTheLineThatWasWritten) {
  std::string line = R"({"op":"del","id":"a1","ts":5)";
  std::string body = line;
  ASSERT_TRUE(appendLineCrc(line, 0));
  EXPECT_EQ(verifyLineCrc(line), body);
  for (std::size_t at = 0; at < line.size(); ++at) {
    std::string flipped = line;
    // Flipping 0x20 changes the case of a letter, so this also covers hex digits that would still
    // read as the same number.
    flipped[at] ^= 0x20;
    EXPECT_FALSE(verifyLineCrc(flipped)) << at;
    EXPECT_FALSE(verifyLineCrc(std::string_view(line).substr(0, at))) << at;
  }
  // An empty body is valid: with no bytes to hash, crc32c inverts its start value 0xFFFFFFFF to 0.
  EXPECT_EQ(verifyLineCrc(",\"crc\":\"00000000\"}\n"), "");
}

TEST(LineCrc, HoldsTheLongestLine) {
  std::string out = "before";
  // With the 19 bytes of the tail the line has exactly maxLineBytes; one more x below is too many.
  out.append(maxLineBytes - 19, 'x');
  EXPECT_TRUE(appendLineCrc(out, 6));
  EXPECT_TRUE(verifyLineCrc(std::string_view(out).substr(6)));
  out = "before" + std::string(maxLineBytes - 18, 'x');
  EXPECT_EQ(appendLineCrc(out, 6).error(), Error::TooLarge);
  EXPECT_EQ(out, "before");
}

}  // namespace
}  // namespace tarv::sessions
