/*
 * Pins the palette to numbers worked out by hand, for a dark and a light theme, and the two
 * readers of hexadecimal colours to a shared table of texts. Each text goes through both
 * parse_hex_color() and accent_override(), which shows where their rules part.
 */
#include "src/ui/theme.h"

#include <gtest/gtest.h>

#include "src/ui/style.h"

namespace tarv::theme {
namespace {

std::uint32_t hex(ui::Color color) {
  return ui::to_argb(color) & 0xFFFFFF;
}

TEST(Theme, PalettesHaveTheirWorkedValues) {
  const ui::Theme dark = build_palette(theme_named("dark"));
  EXPECT_EQ(hex(dark.sidebar), 0x111111U);
  EXPECT_EQ(hex(dark.surface_5), 0x212121U);
  // A channel of the text, 242, fades by 0.42 towards 10: 242 * 0.58 + 10 * 0.42 = 144.56, rounded
  // to 145 or 0x91.
  EXPECT_EQ(hex(dark.text_5), 0x919191U);
  EXPECT_EQ(hex(dark.on_accent), 0x0A0A0AU);
  const ui::Theme linen = build_palette(theme_named("linen"));
  // Light themes step towards black: 248 * 0.965 = 239.32, which gives 0xEF.
  EXPECT_EQ(hex(linen.sidebar), 0xEFECE7U);
  EXPECT_EQ(hex(linen.surface_4), 0xEAE8E2U);
  EXPECT_EQ(hex(linen.text_4), 0x69645EU);
  EXPECT_EQ(hex(linen.on_accent), 0xFFFFFFU);
  EXPECT_EQ(build_palette(true, 0, 0, 0, true).sidebar.a, 0.55F);
  EXPECT_STREQ(theme_named("Dark").id, "dark");
}

TEST(Theme, ColorsAreReadFromText) {
  const struct {
    const char* text;
    std::optional<std::uint32_t> color, accent;
  } cases[] = {
      {"#4f8cff", 0x4F8CFF, 0x4F8CFF},
      {"##4F8CFF", 0x4F8CFF, 0x4F8CFF},
      {"#abc", 0xAABBCC, 0xABC},
      {" #4f8cff ", 0x4F8CFF, {}},
      {"4f8cf", {}, 0x4F8CF},
      {"4f8cffz", {}, {}},
      {"", {}, {}},
      {"#", {}, {}},
      {"-12345", {}, {}},
  };
  // "-12345" has the right length for a colour, but the sign is no digit.
  for (const auto& one : cases) {
    EXPECT_EQ(parse_hex_color(one.text), one.color) << one.text;
    EXPECT_EQ(accent_override(one.text), one.accent) << one.text;
  }
  EXPECT_EQ(custom_colors("ffffff", {}, {}), (BaseColors{0xFFFFFF, 0x1B1A18, 0x6CB6FF}));
}

}  // namespace
}  // namespace tarv::theme
