/*
 * Builds tarv's dark and light themes from one table of slots, and works out for each style the
 * sequence that undoes it. The table and the ThemeSlot enum expand the same list, so a slot's
 * number is its index both in the table and in a theme's styles. A Style derives its close from
 * its open once, when it is constructed.
 */
#include "engine/terminal/themes/theme.h"

#include "engine/base/text/text.h"

namespace tarv::terminal {
namespace {

constexpr SlotInfo slots[] = {
#define X(slot, ...) {__VA_ARGS__},
#include "engine/terminal/themes/theme_slots.inc"
#undef X
};

TerminalTheme makeBase(bool light) {
  TerminalTheme theme{.name = light ? "tarv-light" : "tarv-dark", .isLight = light};
  for (std::size_t i = 0; i < TerminalTheme::slotCount; ++i) {
    const std::string_view parameters = light ? slots[i].light : slots[i].dark;
    // Without this check an empty entry would become "\x1b[m", a full reset that also counts as a
    // style.
    if (!parameters.empty()) theme.styles[i] = Style("\x1b[" + std::string(parameters) + "m");
  }
  return theme;
}

// Whether the sequence sets this attribute; the numbers of a colour are none.
bool sets(std::string_view sequence, std::string_view wanted) {
  std::string_view rest = sequence.substr(2, sequence.size() - 3);
  while (!rest.empty()) {
    const std::string_view parameter = text::next(rest, ';');
    if (parameter == wanted) return true;
    if (parameter != "38" && parameter != "48") continue;
    // In "38;5;1" the 5 announces one number, so the 1 is skipped and not taken for bold; after a
    // 2, three numbers are skipped.
    const int numbers = text::next(rest, ';') == "2" ? 3 : 1;
    for (int i = 0; i < numbers; ++i) text::next(rest, ';');
  }
  return false;
}

}  // namespace

Style::Style(std::string sequence) : open(std::move(sequence)) {
  if (sets(open, "38")) close += "\x1b[39m";
  if (sets(open, "48")) close += "\x1b[49m";
  if (sets(open, "1")) close += "\x1b[22m";
  if (sets(open, "3")) close += "\x1b[23m";
}

std::span<const SlotInfo, TerminalTheme::slotCount> slotTable() {
  return slots;
}

std::optional<ThemeSlot> findSlot(std::string_view key, bool syntax) {
  for (std::size_t i = 0; i < TerminalTheme::slotCount; ++i) {
    const auto slot = static_cast<ThemeSlot>(i);
    if (slots[i].key == key && isSyntax(slot) == syntax) return slot;
  }
  return {};
}

const TerminalTheme& baseTheme(bool light) {
  static const TerminalTheme themes[] = {makeBase(false), makeBase(true)};
  return themes[light];
}

const TerminalTheme& colorlessTheme() {
  static const TerminalTheme theme{.name = "off", .highlightsSyntax = false};
  return theme;
}

}  // namespace tarv::terminal
