/*
 * Finds a shipped theme by name and builds it from a table compiled in. Each row has the key of a
 * slot and its styles in words, two for each theme, dark before light. loadShipped picks one
 * column and lays what readStyle makes of it over the base theme.
 */
#include "engine/terminal/themes/shipped_themes.h"

#include "engine/base/text/text.h"
#include "engine/terminal/themes/theme_parser.h"

namespace tarv::terminal {
namespace {

// "EDEDED bg 454545", "171717 bold"
struct Row {
  std::string_view key;
  std::string_view styles[2 * std::size(shippedThemes)];
};
constexpr Row rows[] = {
#define X(key, ...) {key, {__VA_ARGS__}},
#include "engine/terminal/themes/shipped_themes.inc"
#undef X
};

ThemeStyle readStyle(std::string_view words) {
  ThemeStyle style;
  bool background = false;
  while (!words.empty()) {
    const std::string_view word = text::next(words, ' ');
    if (word == "bold") {
      style.bold = true;
    } else if (word == "italic") {
      style.italic = true;
    } else if (word == "bg") {
      // Switches the target for the colours that follow: in "EDEDED bg 454545" the first is the
      // text and the second the background.
      background = true;
    } else {
      (background ? style.background : style.text) = parseHexColor("#" + std::string(word));
    }
  }
  return style;
}

}  // namespace

const ShippedTheme* findShipped(std::string_view name) {
  const auto found = std::ranges::find(shippedThemes, name, &ShippedTheme::name);
  return found == std::end(shippedThemes) ? nullptr : found;
}

TerminalTheme loadShipped(const ShippedTheme& shipped, bool light, bool trueColor) {
  TerminalTheme theme = baseTheme(light);
  theme.name = shipped.name;
  // shipped must be an element of shippedThemes itself, not a copy, because its address gives the
  // index. The second theme for a light terminal is column 2 * 1 + 1 = 3.
  const auto column = static_cast<std::size_t>(2 * (&shipped - shippedThemes) + light);
  static_assert(std::size(rows) == TerminalTheme::slotCount);
  for (const Row& row : rows) {
    auto slot = findSlot(row.key, false);
    if (!slot) slot = findSlot(row.key, true);
    // Each key in the table has to be found by one of the two lookups, as slot is used without a
    // further check.
    setStyle(theme, *slot, readStyle(row.styles[column]), trueColor);
  }
  return theme;
}

}  // namespace tarv::terminal
