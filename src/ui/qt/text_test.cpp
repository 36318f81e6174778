/*
 * Checks the Qt text system with real fonts: boundaries, wrapping, cutting, reading direction,
 * widths and painted glyphs. Shaped lines are compared with each other or with loose bounds, since
 * exact widths depend on the fonts installed. Indexes are bytes of UTF-8, not letters. The last
 * test also paints a scene by damage into a Surface and reads its pixels.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "src/ui/cut_text.h"
#include "src/ui/painter.h"
#include "src/ui/qt/test_session.h"

// Qt and fontconfig keep what they read until the end.
extern "C" const char* __lsan_default_suppressions() {
  // LeakSanitizer finds this function by its name, hence extern "C", and reads one pattern per
  // line.
  return "leak:libfontconfig\nleak:libQt6\nleak:libglib\n";
}

namespace tarv::ui {
namespace {

using testing::ElementsAre;

class QtTextTest : public testing::Test {
 protected:
  // Made anew for each test, so none finds lines that another one cached.
  std::unique_ptr<TextSystem> system = make_qt_text();
  Font font{.size = 13.5F};
};

TEST_F(QtTextTest, GraphemesAndWordsFollowUnicode) {
  // The accent takes two bytes and joins the e: 1 + 2 = 3, then the a ends at 4.
  EXPECT_THAT(system->boundaries("e\u0301a", Boundary::grapheme), ElementsAre(0, 3, 4));
  // The flag is two characters of 4 bytes. The woman at a computer is 4 + 3 + 4 = 11 with its
  // joiner, which ends at 19.
  EXPECT_THAT(system->boundaries("🇨🇭👩‍💻x", Boundary::grapheme), ElementsAre(0, 8, 19, 20));
  EXPECT_THAT(system->boundaries("ab, cd", Boundary::word), ElementsAre(0, 2, 3, 4, 6));
}

TEST_F(QtTextTest, LinesOfAnyScriptHoldAllOfTheirText) {
  for (const char* text :
       {"A paragraph that is long enough to need several lines, all of them short.",
        "日本語の文章は単語の間に空白がありません。中文也是如此。",
        "مرحبا بالعالم، هذا سطر من اليمين إلى اليسار",
        "averyveryverylongwordthatfitsnowhereatallinanylineandmustbecut", "one\n\ntwo\n",
        "bytes \xFF\xFE that are \x80 no text \xE6\x97 at all \xF0\x9F, of a file or a command"}) {
    const auto lines = system->shape_text(text, font, {}, 120);
    EXPECT_GE(lines.size(), 3U) << text;
    std::size_t end = 0;
    for (const Line& line : lines) {
      // Between the end of one line and the start of the next only newlines may be missing, which
      // keeps wrapping from losing other bytes, even invalid ones.
      EXPECT_EQ(std::string_view(text).substr(end, line->start - end).find_first_not_of('\n'),
                std::string::npos)
          << text;
      // 120 for the line and 6 more for a blank at its end.
      EXPECT_LE(line->stops.back().x, 126) << text;  // blanks may hang over
      end = line->start + line->length;
    }
    EXPECT_EQ(end, std::strlen(text)) << text;
  }
}

TEST_F(QtTextTest, TheDotsOfACutTextAreWhole) {
  const std::string_view text = "a_file_with_a_long_name.cpp";
  const Line full = system->shape_line(text, font);
  // The run covers all 27 bytes of the uncut text, which is longer than what is left after
  // cutting. Striking it through must not change the width.
  const TextRun whole{.length = text.size(), .strikethrough = true};
  const Line plain = cut_text(*full, text, font, {}, 80, *system);
  EXPECT_LE(plain->width, 80);
  EXPECT_EQ(cut_text(*full, text, font, {&whole, 1}, 80, *system)->width, plain->width);
}

TEST_F(QtTextTest, PlacesFollowTheReadingDirection) {
  const Line latin = system->shape_line("abc", font), hebrew = system->shape_line("שלום", font);
  EXPECT_LT(latin->x_for_index(1), latin->x_for_index(2));
  // A place beyond the right end belongs to the end of the text, after the third byte.
  EXPECT_EQ(latin->closest_index(latin->width + 10), 3U);
  // Each Hebrew letter has two bytes, so index 2 is the second letter, which stands to the left of
  // the first.
  EXPECT_GT(hebrew->x_for_index(0), hebrew->x_for_index(2));
  EXPECT_TRUE(hebrew->is_rtl);

  // Hebrew after Latin: its first letter stands at the right end.
  const Line both = system->shape_line("ab שלום", font);
  // Bytes 1 to 5 are the b, the blank and the first Hebrew letter, which begins at 3. On screen
  // the rest of the Hebrew word lies between them, so the range falls into two stretches.
  const auto part = both->stretches(1, 5);
  ASSERT_EQ(part.size(), 2U);
  EXPECT_NEAR(part[0].first, both->x_for_index(1), 0.1);
  EXPECT_NEAR(part[1].second, both->width, 0.1);
  EXPECT_GT(part[1].first, part[0].second);
}

TEST_F(QtTextTest, WordsAloneAreAsWideAsInTheirLine) {
  const Line line = system->shape_line("AV Wave", font), first = system->shape_line("AV ", font),
             last = system->shape_line("Wave", font);
  // The first word takes the blank along, as Builder does, so nothing is missing from the sum.
  EXPECT_NEAR(line->width, first->width + last->width, 0.01);
  const Line bold = system->shape_line("AV Wave", Font{.weight = 700, .size = 13.5F});
  EXPECT_GT(bold->width, line->width);
}

TEST_F(QtTextTest, ASceneIsPaintedWhereItIsDamaged) {
  Scene scene;
  scene.clear({40, 30});
  Painter painter(scene);
  painter.quad({0, 0, 40, 30}, rgb(0x102030));
  painter.quad({10, 10, 20, 10}, rgb(0xFFFFFF), {.radius = {5, 5, 5, 5}});
  painter.text(system->shape_line("🚀", font), {0, 0}, 20, rgb(0));
  Surface surface(*system, "");
  surface.resize({40, 30}, 1);
  // Only the right half, from x = 20, is painted at first.
  const Rect right{20, 0, 20, 30};
  surface.paint(scene, {&right, 1});
  const auto pixel = [&](int x, int y) { return surface.pixels()[y * 40 + x]; };
  EXPECT_EQ(pixel(25, 15), 0xFFFFFFFF);
  EXPECT_EQ(pixel(38, 2), 0xFF102030);
  // Left of the damage, so still empty as after resize().
  EXPECT_EQ(pixel(5, 25), 0U);
  const Rect all{0, 0, 40, 30};
  surface.paint(scene, {&all, 1});
  EXPECT_NE(pixel(10, 10), 0xFFFFFFFF);  // a round corner
  int colorful = 0;
  for (int y = 0; y < 20; y++) {
    // Counts pixels whose red exceeds their blue by more than 40. The background has more blue
    // than red and white has both alike, so only the rocket can count, and as its text colour is
    // black, the colours have to come from the font.
    for (int x = 0; x < 10; x++) colorful += (pixel(x, y) & 0xFF) + 40 < (pixel(x, y) >> 16 & 0xFF);
  }
  EXPECT_GT(colorful, 3);
}

}  // namespace
}  // namespace tarv::ui
