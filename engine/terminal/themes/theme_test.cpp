#include <gtest/gtest.h>

#include "engine/terminal/themes/theme_choice.h"
#include "engine/terminal/themes/theme_parser.h"

namespace tarv::terminal {
namespace {

TEST(ThemeStyle, ColorsOnOldTerminals) {
  for (const auto& [color, index] : {std::pair{"#30A46C", 71},
                                     {"#E5484D", 167},
                                     {"#000000", 16},
                                     {"#FFFFFF", 231},
                                     {"#808080", 244},
                                     {"#767676", 243},
                                     {"#0AC7B4", 43}}) {
    EXPECT_EQ(nearestOf256(*parseHexColor(color)), index) << color;
  }
  EXPECT_EQ(hexColor(*parseHexColor("#aBc")), "#aabbcc");
  EXPECT_EQ(parseHexColor("#AABBCC80")->alpha, 128);
  for (const char* bad : {"#ABCD", "AABBCC", "#GGGGGG", "#"}) EXPECT_FALSE(parseHexColor(bad)) << bad;
  const ThemeStyle full{.text = Rgb{1, 2, 3}, .background = Rgb{4, 5, 6}, .bold = true, .italic = true};
  EXPECT_EQ(styleSequence(full, true), "\x1b[1;3;38;2;1;2;3;48;2;4;5;6m");
  EXPECT_EQ(Style(styleSequence(full, true)).close, "\x1b[39m\x1b[49m\x1b[22m\x1b[23m");
}

std::string problemsOf(std::string_view text) {
  std::string out;
  for (const ThemeProblem& problem : parseTheme(text, true).problems)
    out += problem.key + (problem.value ? "=" + *problem.value : "") + " " +
           std::string(issueName(problem.issue)) + "; ";
  return out;
}

TEST(ThemeParser, ReadsTarvsOwnFormat) {
  const auto parsed = parseTheme(R"({"type":"LIGHT","name":"x","background":"#fff",
      "colors":{"tag":"#010203","permission_auto":{"bg":"#040506","bold":true},"foreground":"#111"},
      "syntax":{"number":"#0A0B0C"}})",
                                 true);
  ASSERT_TRUE(parsed.theme);
  const TerminalTheme& theme = *parsed.theme;
  EXPECT_TRUE(theme.isLight);
  EXPECT_EQ(theme[ThemeSlot::tag].open, "\x1b[38;2;1;2;3m");
  EXPECT_EQ(theme[ThemeSlot::accent].open, "\x1b[1;48;2;4;5;6m");
  EXPECT_EQ(theme[ThemeSlot::constant].open, "\x1b[38;2;10;11;12m");
  EXPECT_EQ(theme[ThemeSlot::link].open, baseTheme(true)[ThemeSlot::link].open);
  EXPECT_EQ(theme.foreground, (Rgb{17, 17, 17}));
}

TEST(ThemeParser, NamesEveryProblem) {
  EXPECT_EQ(problemsOf("{}"), "");
  EXPECT_EQ(problemsOf("nonsense"), " not_json; ");
  EXPECT_EQ(problemsOf("[]"), " not_an_object; ");
  EXPECT_EQ(
      problemsOf(R"({"type":"blue","name":"","background":"red","colors":1,"syntax":3,"extra":0})"),
      "type=blue bad_type; name bad_name; background=red not_a_plain_color; colors colors_not_an_object; "
      "syntax syntax_not_an_object; extra unknown_key; ");
  EXPECT_EQ(
      problemsOf(R"({"colors":{"tag":"#11223344","dim":{"bold":true},"hint":{"fg":1,"x":2},"rule":7,
                "foreground":{"fg":"#123","bg":"#123"},"nope":"#123"}})"),
      "colors.tag=#11223344 color_has_alpha; colors.dim style_needs_color; colors.hint.fg bad_style_field; "
      "colors.hint.x unknown_key; colors.rule not_a_color; colors.foreground color_only; colors.nope "
      "unknown_key; ");
  const auto blue = parseTheme(R"({"type":"blue"})", true);
  EXPECT_FALSE(blue.theme);
  EXPECT_EQ(problemSummary(blue.problems), R"(type "blue" must be "dark" or "light")");
  EXPECT_TRUE(parseTheme(R"({"extra":0})", true).theme);
}

TEST(ThemeParser, TakesTheThemesOfEditorsAsTheyAre) {
  const auto parsed = parseTheme(R"({
      // written by an editor
      "type": "hcDark", /* and so on */
      "colors": {"editor.foreground": "#FFFFFF80", "textLink.foreground": "#01020304x", "focusBorder": "#0a0b0c",},
      "tokenColors": [
        {"scope": "keyword", "settings": {"foreground": "#010101"}},
        {"scope": ["a, keyword.control"], "settings": {"foreground": "#020202"}},
        {"scope": "comment", "settings": {"foreground": "#030303", "fontStyle": "italic // bold"}},
      ]})",
                                 true);
  ASSERT_TRUE(parsed.theme);
  const TerminalTheme& theme = *parsed.theme;
  EXPECT_EQ(theme[ThemeSlot::hint].open, "\x1b[38;2;128;128;128m");
  EXPECT_EQ(theme[ThemeSlot::link].open, baseTheme(false)[ThemeSlot::link].open);
  EXPECT_EQ(theme[ThemeSlot::accent].open, "\x1b[38;2;10;11;12m");
  EXPECT_EQ(theme[ThemeSlot::keyword].open, "\x1b[38;2;1;1;1m");
  EXPECT_EQ(theme[ThemeSlot::comment].open, "\x1b[1;3;38;2;3;3;3m");
  EXPECT_TRUE(parseTheme(R"({"colors":{"editor.background":"#ffffff"}})", true).theme->isLight);
  EXPECT_EQ(problemsOf(R"({"type":"contrast","tokenColors":[]})"), "type=contrast bad_type; ");
}

TEST(ThemeChoice, CounterpartsByName) {
  EXPECT_EQ(counterpart("ocean-dark", true), "ocean-light");
  EXPECT_EQ(counterpart("Ocean_DARK", true), "Ocean_Light");
  for (const char* none : {"ocean-light", "-dark", "ocean"}) EXPECT_FALSE(counterpart(none, true)) << none;
}

TEST(ThemeChoice, CodeCanBeReadWhereTheModeIsUnknown) {
  for (const auto& [colors, code] :
       {std::pair{"", "38;5;6"}, std::pair{"15;0", "38;5;255"}, std::pair{"0;15", "38;5;235"}}) {
    setenv("COLORFGBG", colors, 1);
    EXPECT_EQ(activeTheme({})[ThemeSlot::inlineCode].open, "\x1b[" + std::string(code) + "m") << colors;
  }
  unsetenv("COLORFGBG");
}

TEST(ShippedThemes, HaveBothModes) {
  const ShippedTheme& geist = *findShipped("geist");
  EXPECT_EQ(loadShipped(geist, true, true)[ThemeSlot::link].open, "\x1b[38;2;0;104;214m");
  EXPECT_EQ(loadShipped(geist, false, false)[ThemeSlot::heading].open, "\x1b[1;38;5;254m");
  EXPECT_FALSE(findShipped("Geist"));
}

}  // namespace
}  // namespace tarv::terminal
