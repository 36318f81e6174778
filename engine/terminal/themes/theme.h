// The colours of everything that tarv writes to a terminal: for each kind of text the escape sequence that
// begins it, ready to be written.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "engine/terminal/themes/theme_style.h"

namespace tarv::terminal {

enum class ThemeSlot : std::uint8_t {
#define X(slot, ...) slot,
#include "engine/terminal/themes/theme_slots.inc"
#undef X
};

// What begins and ends a stretch of styled text. Both are empty where the theme has no style for it.
struct Style {
  Style() = default;
  explicit Style(std::string sequence);

  explicit operator bool() const { return !open.empty(); }
  void write(std::string& out, std::string_view text) const { out.append(open).append(text).append(close); }

  std::string open, close;
};

struct TerminalTheme {
  static constexpr std::size_t slotCount = 0
#define X(slot, ...) +1
#include "engine/terminal/themes/theme_slots.inc"
#undef X
      ;

  const Style& operator[](ThemeSlot slot) const {
    return styles[static_cast<std::size_t>(slot)];
  }
  Style& operator[](ThemeSlot slot) {
    return styles[static_cast<std::size_t>(slot)];
  }

  std::string name;
  std::array<Style, slotCount> styles;
  std::optional<Rgb> foreground, background;  // of the terminal while the theme shows
  bool isLight = false;
  bool highlightsSyntax = true;
};

struct SlotInfo {
  std::string_view key, description;
  std::string_view dark, light;  // parameters of the escape sequence in tarv's own themes
};
// In the order of ThemeSlot: first the slots of `colors`, then those of `syntax`.
std::span<const SlotInfo, TerminalTheme::slotCount> slotTable();
inline bool isSyntax(ThemeSlot slot) {
  return slot >= ThemeSlot::keyword;
}
std::optional<ThemeSlot> findSlot(std::string_view key, bool syntax);

// tarv's own colours, on which every theme is laid.
const TerminalTheme& baseTheme(bool light);
// The terminal's own colours: bold, underlined and the like, and nothing else.
const TerminalTheme& colorlessTheme();

}  // namespace tarv::terminal
