/*
 * Checks TextRows by seeded random edits: the rows after many edits are compared with those of the
 * same text laid out afresh, or tested for having no gaps and being well filled. Laid holds a text
 * together with its rows and passes every change to both, so that offsets mean the same in each.
 * Rows are laid out only near an offset, so a test first lays out what it is about to look at. The
 * last test does without a width and checks that places and offsets convert both ways.
 */
#include "src/ui/text_rows.h"

#include <gtest/gtest.h>

#include <random>

#include "src/ui/test_app.h"

namespace tarv::ui {
namespace {

struct Laid {
  TextRows rows;
  std::string text;
  const std::unique_ptr<TextSystem> system = make_plain_text();

  // The rows learn of the edit by sizes alone; they see the new text at the next lay_out().
  void edit(std::size_t start, std::size_t removed, std::string_view inserted) {
    rows.edited(start, removed, inserted.size());
    text.replace(start, removed, inserted);
  }
  void lay_out(std::size_t around, std::optional<float> width = 200) {
    rows.lay_out(text, width, {.size = 10}, *system, around);
  }
  std::string all() {
    // Visits each row's start so that every row gets its line, which the second loop dereferences.
    // The size is read anew each time, as laying out can change the number of rows.
    for (std::size_t i = 0; i < rows.size(); i++) lay_out(rows[i].start);
    std::string out;
    for (std::size_t i = 0; i < rows.size(); i++)
      out += std::to_string(rows[i].start) + "+" + std::to_string(rows[i].line->length) + " ";
    return out;
  }
};

// The phrase has 19 letters and one separator, so it grows in steps of 20. The separator is a line
// break where the next step would cross a multiple of `line`: with 130, the first one comes after
// 119 letters, as 119 + 20 passes 130.
std::string words(std::size_t size, std::size_t line) {
  std::string text;
  while (text.size() < size) {
    text += "a word or two-three";
    text += text.size() / line != (text.size() + 20) / line ? '\n' : ' ';
  }
  return text;
}

// The text must not be empty, because its size is the divisor. About a third of the edits remove
// nothing, as the first factor is 0; the others remove up to 2 * 89 bytes, cut off at the text's
// end.
void edit_somewhere(Laid& laid, std::mt19937& random) {
  const std::size_t start = random() % laid.text.size();
  const std::size_t removed = std::min<std::size_t>(laid.text.size() - start, random() % 3 * (random() % 90));
  const char* const inserts[] = {"x",          "",       "\n",
                                 "some words", "a\n\nb", "averyveryverylongwordthatfitsnowhere"};
  laid.edit(start, removed, inserts[random() % 6]);
  if (random() % 3 > 0) laid.lay_out(start);  // or there is another edit before
}

// Whatever was edited, the rows are those of the text laid out from its start.
TEST(TextRows, EditsGiveTheRowsOfTheWholeText) {
  std::mt19937 random(7);
  Laid laid;
  laid.text = words(8'000, 130);
  for (int i = 0; i < 200; i++) {
    edit_somewhere(laid, random);
    // Nine edits pile up between comparisons, so that rows kept from earlier layouts are tested
    // too.
    if (i % 10 != 9) continue;
    laid.lay_out(0);
    Laid whole;
    whole.text = laid.text;
    whole.lay_out(0);
    ASSERT_EQ(laid.all(), whole.all()) << "edit " << i;
  }
}

// A very long line need not break where it would from its start on; what shows is well filled all the same.
TEST(TextRows, AVeryLongLineIsFilledWhereItShows) {
  std::mt19937 random(7);
  Laid laid;
  laid.text = words(200'000, 90'000);
  for (int i = 0; i < 50; i++) {
    edit_somewhere(laid, random);
    const std::size_t around = random() % laid.text.size();
    laid.lay_out(around);
    std::size_t end = 0;
    for (std::size_t row = 0; row < laid.rows.size(); row++) {
      ASSERT_TRUE(laid.rows[row].start == end || (laid.rows[row].start == end + 1 && laid.text[end] == '\n'))
          << i;
      end = laid.rows[row].end();
    }
    ASSERT_EQ(end, laid.text.size());
    for (std::size_t row = laid.rows.at(around);
         row + 1 < std::min(laid.rows.at(around) + 8, laid.rows.size()); row++) {
      ASSERT_TRUE(laid.rows[row].line && laid.rows[row + 1].line) << "edit " << i;
      ASSERT_LE(laid.rows[row].length, 34U);  // 33 letters and a blank
      // The last row before a line break may be short.
      if (laid.rows[row + 1].start != laid.rows[row].end()) continue;
      // Without another blank, find() gives the largest number, and the check below holds by
      // itself.
      const std::size_t word = laid.text.find(' ', laid.rows[row].end()) - laid.rows[row].end();
      ASSERT_GT(laid.rows[row].length + word, 31U) << "edit " << i << " row " << row;
    }
  }
}

TEST(TextRows, AVeryLongTextInOneLineStandsInPieces) {
  Laid laid;
  laid.text = words(100'000, 1'000'000);
  laid.lay_out(0, {});
  // Five bytes give way to one, so 60'001 is the offset just behind the new letter.
  laid.edit(60'000, 5, "x");
  for (const std::size_t offset : {0U, 9'000U, 60'001U, 99'000U}) {
    laid.lay_out(offset, {});
    const float x = laid.rows.x_for(offset);
    // A letter is 6 wide, 120 for 20 of them, so 1 further right is still nearest to the same
    // offset. Row 0 stands for the whole line, whichever piece the offset is in.
    EXPECT_EQ(laid.rows.closest(0, x + 1), offset);
    EXPECT_NEAR(laid.rows.x_for(offset + 20) - x, 120, 0.1);
  }
}

}  // namespace
}  // namespace tarv::ui
