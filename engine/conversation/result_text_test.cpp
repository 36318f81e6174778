/*
 * Checks the two promises of the cutting functions: results stay within their cap, and cuts leave
 * whole characters.
 */
#include "engine/conversation/result_text.h"

#include <gtest/gtest.h>

namespace tarv::toolResults {
namespace {

TEST(ResultText, KeepsToItsCap) {
  // 6 + 1000 + 4 = 1010 bytes, the size the note has to name.
  const std::string text = "begin " + std::string(1000, 'x') + " end";
  EXPECT_EQ(capModelFacingResult("t", text, text.size()).text, text);
  const Capped head = capModelFacingResult("t", text, 200);
  EXPECT_TRUE(head.truncated);
  EXPECT_EQ(head.text.size(), 200u);
  EXPECT_TRUE(
      head.text.ends_with("x\n... [tool result truncated for t: original 1010 bytes; cap is 200 bytes]\n"));
  const Capped middle = truncateMiddle("t", text, 200);
  EXPECT_TRUE(middle.text.starts_with("begin ") && middle.text.ends_with(" end")) << middle.text;
  EXPECT_LE(middle.text.size(), 200u);
  EXPECT_GE(middle.text.size(), 198u);

  EXPECT_TRUE(truncateMiddle("t", text, 10).text.starts_with("\n... [tool result truncated for t: original"));
  // The explicit length keeps the NUL in the string; a plain literal would end at it.
  EXPECT_EQ(capModelFacingResult("t", std::string("a\0b", 3), 100).text,
            "binary or non-utf8 tool output omitted (3 bytes)");
  EXPECT_EQ(textOrBinaryNote(std::string(99, 'a') + '\0'), std::string(99, 'a') + "\\x00");
}

TEST(ResultText, NeverSplitsACharacter) {
  std::string text;
  // Four bytes each in UTF-8, 200 in all, so the caps from 0 to 199 fall on every offset within a
  // character.
  for (int i = 0; i < 50; ++i) text += "\U0001F600";
  for (std::size_t cap = 0; cap < text.size(); ++cap) {
    const std::string clipped = clipMiddle(text, cap);
    EXPECT_LE(clipped.size(), cap);
    EXPECT_EQ(textOrBinaryNote(clipped), clipped) << cap;
  }
}

}  // namespace
}  // namespace tarv::toolResults
