/*
 * Checks unit lengths and columns, the skipping of escape sequences, and the cutting of text by
 * columns and at break points. The cases go through the public functions, so the tables behind
 * them are tested by their results.
 */
#include "engine/base/text/text_width.h"

#include <gtest/gtest.h>

namespace tarv::text {
namespace {

TEST(TextWidth, MeasuresUnits) {
  struct Case {
    std::string_view text;
    std::size_t length;
    int columns;
  };
  // Lengths are in bytes: the family is four people of 4 and three joiners of 3, so 25, and the
  // `x` after it is left out. Of two flags only the first is taken, 8 bytes.
  for (auto [text, length, columns] : {Case{"", 0, 0},         Case{"a", 1, 1},
                                       Case{"\t", 1, 0},       Case{"\x7f", 1, 0},
                                       Case{"é", 2, 1},        Case{"\u0085", 2, 0},
                                       Case{"中", 3, 2},       Case{"\u0301", 2, 0},
                                       Case{"\xff", 1, 1},     Case{"❤", 3, 1},
                                       Case{"❤\ufe0f", 6, 2},  Case{"❤\ufe0e", 6, 1},
                                       Case{"1", 1, 1},        Case{"1\ufe0f\u20e3", 7, 2},
                                       Case{"1\u20e3", 4, 2},  Case{"12", 1, 1},
                                       Case{"🇩🇪🇫🇷", 8, 2},     Case{"🇩", 4, 2},
                                       Case{"👍🏽", 8, 2}, Case{"👨‍👩‍👧‍👦x", 25, 2},
                                       Case{"👨‍x", 4, 2}, Case{"🏴󠁧󠁢󠁳󠁣󠁴󠁿", 28, 2},
                                       Case{"⌚\ufe0e", 6, 2}}) {
    DisplayUnit unit = nextGraphemeWidth(text, 0);
    EXPECT_EQ(unit.length, length) << text;
    EXPECT_EQ(unit.columns, columns) << text;
  }
}

TEST(TextWidth, PassesEscapeSequences) {
  // One column each for `a`, `b` and `c` and two for `中` make 5; the escape sequences between them
  // add none.
  EXPECT_EQ(displayWidth("a\x1b[31mb\x1b]8;;http://x\x1b\\中\x1b]8;;\a\x1b(Bc"), 5u);
  EXPECT_EQ(displayWidth("a\x1b[31"), 1u);
  EXPECT_EQ(skipEscapeSequence("\x1b é", 0), 2u);
  EXPECT_EQ(skipEscapeSequence("\x1bé", 0), 1u);
  EXPECT_EQ(skipEscapeSequence("\x1b", 0), 1u);
  EXPECT_EQ(skipEscapeSequence("a", 0), 0u);
  EXPECT_EQ(prefixOfWidth("a中b", 2), "a");
  EXPECT_EQ(prefixOfWidth("e\u0301f", 1), "e\u0301");
  EXPECT_EQ(prefixOfWidth("abc", 0), "");
  EXPECT_EQ(prefixOfWidth("abc", 9), "abc");
}

TEST(TextWidth, KeepsPunctuationWithItsWord) {
  EXPECT_EQ(firstBreakUnit("「漢字」です"), "「漢");
  // The full stop belongs to `字`, not to `漢`, so the first piece ends before both.
  EXPECT_EQ(firstBreakUnit("漢字。次"), "漢");
  EXPECT_EQ(firstBreakUnit("字。次"), "字。");
  EXPECT_EQ(firstBreakUnit("two words"), "two words");
  EXPECT_EQ(firstBreakUnit("ab漢"), "ab");
  EXPECT_EQ(firstBreakUnit("「"), "「");
  EXPECT_EQ(firstBreakUnit(""), "");
}

}  // namespace
}  // namespace tarv::text
