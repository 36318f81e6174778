/*
 * Checks the texts that a change becomes, from two contents through compute() and then preview()
 * or fold(). shown() turns the resulting lines into one string, so a whole answer is compared at
 * once, and lines() makes numbered contents whose text tells where a row came from.
 */
#include "engine/tools/line_diff.h"

#include <gmock/gmock.h>

namespace tarv {
namespace {

// "-a", "+b", " c"; marks and notes in brackets.
std::string shown(const std::vector<DiffLine>& lines) {
  std::string text;
  for (const DiffLine& line : lines) {
    if (line.kind == DiffLineKind::elision || line.kind == DiffLineKind::notice) {
      text += "[" + line.text + "]";
    } else {
      text += line.kind == DiffLineKind::addition ? '+' : line.kind == DiffLineKind::deletion ? '-' : ' ';
      text += line.text;
    }
    text += '\n';
  }
  return text;
}

std::string lines(int from, int to, std::string_view mark = "") {
  std::string text;
  for (int i = from; i <= to; ++i) text += std::to_string(i) + std::string(mark) + "\n";
  return text;
}

TEST(LineDiff, PreviewsInSixRows) {
  struct Case {
    std::string before, after;
    bool existed;
    std::string_view preview;
  };
  // In the case that changes all nine lines there are 18 rows. Three from the front and two from
  // the back stay, which leaves deletions 4 to 9 and additions 1x to 7x: the note says +7 -6.
  const Case cases[] = {
      {lines(1, 5), "1\n2\nx\n4\n5\n", true, " 2\n-3\n+x\n 4\n"},
      {"", "", false, "[empty file]\n"},
      {"a", "a", true, "[no content changes]\n"},
      {"a", "a\n", true, " a\n+(trailing newline added)\n"},
      {"a\n", "a", true, " a\n-(trailing newline removed)\n"},
      {"", "a\nb\n", false, "+a\n+b\n"},
      {lines(1, 9), "1\nx\n3\n4\n5\ny\n7\n8\n9\n", true, "-2\n+x\n-6\n+y\n"},
      {lines(1, 9), lines(1, 9, "x"), true, "-1\n-2\n-3\n[⋯ +7 -6 omitted]\n+8x\n+9x\n"},
      {"", lines(1, 9), false, "+1\n+2\n+3\n[⋯ +4 omitted]\n+8\n+9\n"},
  };
  for (const Case& c : cases) {
    const auto preview = lineDiff::preview(lineDiff::compute(c.before, c.after), c.existed, c.after.empty());
    EXPECT_EQ(shown(preview.lines), c.preview);
  }
}

TEST(LineDiff, FoldsWhatDidNotChange) {
  const std::string before = lines(1, 40);
  std::string after = before;
  after.replace(after.find("10\n"), 2, "x");
  after.replace(after.find("30\n"), 2, "y");
  const auto change = lineDiff::compute(before, after);
  EXPECT_EQ(shown(lineDiff::fold(change, 1 << 20)),
            "[4 unchanged lines ⋯]\n 5\n 6\n 7\n 8\n 9\n-10\n+x\n 11\n 12\n 13\n 14\n 15\n[9 unchanged lines "
            "⋯]\n 25\n "
            "26\n 27\n 28\n 29\n-30\n+y\n 31\n 32\n 33\n 34\n 35\n[5 unchanged lines ⋯]\n");
  EXPECT_EQ(shown(lineDiff::fold(change, 30)),
            "[4 unchanged lines ⋯]\n 5\n 6\n 7\n 8\n[22 more rows not saved ⋯]\n");
  // The old tenth line is row 9 and its replacement row 10, which has no old number.
  EXPECT_EQ(change.rows[10].oldLine, 0u);
  EXPECT_EQ(change.rows[10].newLine, 10u);
}

}  // namespace
}  // namespace tarv
