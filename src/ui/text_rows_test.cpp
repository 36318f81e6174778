#include "src/ui/text_rows.h"

#include <gtest/gtest.h>

#include <random>

#include "src/ui/test_app.h"

namespace tarv::ui {
namespace {

std::string places(const TextRows& rows) {
  std::string out;
  for (std::size_t i = 0; i < rows.size(); i++) {
    out += std::to_string(rows[i].start) + "+" + std::to_string(rows[i].line->length) + " ";
  }
  return out;
}

// Whatever was edited, the rows are those of the text laid out from its start.
TEST(TextRows, EditsGiveTheRowsOfTheWholeText) {
  const auto system = make_plain_text();
  const Font font;
  std::mt19937 random(7);
  for (const std::size_t line : {60U, 36'000U}) {
    std::string text;
    while (text.size() < 40'000) {
      text += "a word or two-three";
      text += text.size() / line != (text.size() + 20) / line ? '\n' : ' ';
    }
    TextRows rows;
    rows.lay_out(text, 200, font, *system);
    for (int i = 0; i < 60; i++) {
      for (int edits = 1 + i % 2; edits > 0; edits--) {  // also two before the next layout
        const std::size_t start = i == 0 ? text.size() : random() % text.size();
        const std::size_t removed =
            std::min<std::size_t>(text.size() - start, random() % 3 * (random() % 90));
        const char* const inserts[] = {"x",          "",       "\n",
                                       "some words", "a\n\nb", "averyveryverylongwordthatfitsnowhere"};
        const std::string_view inserted = inserts[random() % 6];
        rows.edited(start, removed, inserted.size());
        text.replace(start, removed, inserted);
      }
      rows.lay_out(text, 200, font, *system);
      if (i % 10 != 9) continue;  // a row that went wrong stays wrong
      TextRows whole;
      whole.lay_out(text, 200, font, *system);
      ASSERT_EQ(places(rows), places(whole)) << "edit " << i;
    }
  }
}

TEST(TextRows, AVeryLongLineStandsInPiecesSideBySide) {
  const auto system = make_plain_text();
  std::string text;
  while (text.size() < 100'000) text += "letters and blanks ";
  TextRows rows;
  rows.lay_out(text, {}, {.size = 10}, *system);
  rows.edited(60'000, 5, 1);
  text.replace(60'000, 5, "x");
  rows.lay_out(text, {}, {.size = 10}, *system);
  EXPECT_GT(rows.size(), 10U);
  for (const std::size_t offset : {0U, 4'097U, 60'001U, 99'000U}) {
    EXPECT_NEAR(rows.x_for(offset), 6.0F * static_cast<float>(offset), 1);
    EXPECT_EQ(rows.closest(0, 6.0F * static_cast<float>(offset) + 1), offset);
  }
  EXPECT_EQ(rows[rows.size() - 1].end(), text.size());
}

}  // namespace
}  // namespace tarv::ui
