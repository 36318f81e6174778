/*
 * Compares table and hintLine with literal output: wide characters count as two columns, an escape
 * byte becomes visible text, no blanks follow the last text, and a row without cells gives an
 * empty line.
 */
#include "engine/terminal/table.h"

#include <gtest/gtest.h>

namespace tarv::terminal {
namespace {

TEST(Table, AlignsWhatIsShown) {
  EXPECT_EQ(
      table({{"NAME"}, {"N", true}, {"NOTE"}}, {{{"日本"}, {"5"}, {"wide"}}, {{"a\x1b[31m"}, {"12"}, {""}}}),
      "NAME        N  NOTE\n"
      "日本        5  wide\n"
      "a\\x1b[31m  12\n");
  EXPECT_EQ(table({{"NAME"}, {"N"}}, {{}, {{"a", Style::green}, {"b"}}}, true),
            "\x1b[2mNAME\x1b[0m  \x1b[2mN\x1b[0m\n\n\x1b[32ma\x1b[0m     b\n");
  EXPECT_EQ(hintLine("More", "tarv"), "More              tarv\n");
}

}  // namespace
}  // namespace tarv::terminal
