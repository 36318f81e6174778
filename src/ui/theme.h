// The colours of the desktop: built-in themes and the palette made from a background, a text colour and an
// accent.
#pragma once

#include "src/ui/geometry.h"

namespace tarv::ui {

// Surfaces step away from the background, texts fade towards it, overlays are tints laid over other colours.
struct Theme {
  Color bg, sidebar, overlay_1, overlay_2, surface_2, surface_4, overlay_3, text, text_2, text_4, text_5,
      accent_soft, surface_3, surface_1, accent, accent_2, on_accent, danger, text_3, surface_5;
  bool operator==(const Theme&) const = default;
  bool is_dark() const { return bg.l < 0.5F; }
};

class App;
// The colours that every view draws with.
const Theme& theme_of(const App& app);

}  // namespace tarv::ui

namespace tarv::theme {

// Colours are 0xRRGGBB.
struct ThemeDef {
  const char *id, *label;
  std::uint32_t bg, text, accent;
  bool dark;
};
extern const std::array<ThemeDef, 11> themes;
// The theme of that id; "dark" for any other text.
const ThemeDef& theme_named(std::string_view id);

struct BaseColors {
  std::uint32_t bg, text, accent;
  bool operator==(const BaseColors&) const = default;
};
// A theme that the user made; members that can't be read fall back.
BaseColors custom_colors(std::optional<std::string_view> bg, std::optional<std::string_view> text,
                         std::optional<std::string_view> accent);

// "#4af" and "44AAFF", with blanks around them.
std::optional<std::uint32_t> parse_hex_color(std::string_view text);
// The accent preference has a rule of its own: only hexadecimal digits after any "#".
std::optional<std::uint32_t> accent_override(std::string_view text);
float relative_luminance(std::uint32_t color);

// `blur` makes the sidebar see-through.
ui::Theme build_palette(bool dark, std::uint32_t bg, std::uint32_t text, std::uint32_t accent,
                        bool blur = false);
ui::Theme build_palette(const ThemeDef& theme);
// The palette of the sidebar: fainter texts are hard to read on a see-through ground.
ui::Theme sidebar_theme(ui::Theme palette, bool blur);

}  // namespace tarv::theme
