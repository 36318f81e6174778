/*
 * Turns a few base colours into the full palette that views draw with, and text into such colours.
 * The base is a background, a text colour and an accent, from the built-in table or from
 * custom_colors(). build_palette() then mixes surfaces from the background and fainter texts from
 * the text colour, all through blend(), with separate amounts for dark and light. Nothing here
 * keeps state; the finished palette is a global of the App, which theme_of() reads.
 */
#include "src/ui/theme.h"

#include <charconv>

#include "src/ui/app.h"
#include "src/ui/unicode.h"

const tarv::ui::Theme& tarv::ui::theme_of(const App& app) {
  return app.global<Theme>();
}

namespace tarv::theme {

using ui::Color;
using ui::rgb;

// The first entry is what theme_named() falls back to, so "dark" must stay in front.
const std::array<ThemeDef, 11> themes{{
    {"dark", "Graphite", 0x0A0A0A, 0xF2F2F2, 0xF2F2F2, true},
    {"black", "Pitch", 0x000000, 0xF5F5F5, 0xF5F5F5, true},
    {"midnight", "Midnight", 0x0A0E17, 0xF0F4FA, 0x58A6FF, true},
    {"moss", "Moss", 0x0B120E, 0xEDF5F0, 0x34D399, true},
    {"ember", "Ember", 0x140E0B, 0xF7EFE9, 0xFB923C, true},
    {"plum", "Plum", 0x110C16, 0xF3EDFA, 0xA78BFA, true},
    {"light", "Paper", 0xFFFFFF, 0x111111, 0x111111, false},
    {"linen", "Linen", 0xF8F5EF, 0x1F1914, 0xC2591A, false},
    {"sky", "Sky", 0xF4F8FD, 0x0F1B2D, 0x2563EB, false},
    {"sage", "Sage", 0xF3F8F4, 0x122218, 0x16804A, false},
    {"rose", "Rose", 0xFDF6F8, 0x241419, 0xD6336C, false},
}};

// Case counts: "Moss" is not "moss" and gives the first theme. The reference is into the constant
// table, so it stays valid.
const ThemeDef& theme_named(std::string_view id) {
  const auto found = std::ranges::find_if(themes, [&](const ThemeDef& theme) { return id == theme.id; });
  return found == themes.end() ? themes.front() : *found;
}

namespace {

// All of the text must be digits: a sign, a "0x" or a letter such as "z" stops the reading before
// the end, and a number over 32 bits is an error.
std::optional<std::uint32_t> hex(std::string_view digits) {
  std::uint32_t value = 0;
  const char* end = digits.data() + digits.size();
  const auto [stop, error] = std::from_chars(digits.data(), end, value, 16);
  if (digits.empty() || error != std::errc{} || stop != end) return std::nullopt;
  return value;
}

std::string_view without_hashes(std::string_view text) {
  // For text of nothing but "#" the search finds no position; min() turns that into the whole
  // size, and an empty text is left.
  text.remove_prefix(std::min(text.find_first_not_of('#'), text.size()));
  return text;
}

// Mixes each channel by itself: `t` of 0 gives `a`, 1 gives `b`. For 0x0A0A0A towards white by
// 0.03, a channel is 10 * 0.97 + 255 * 0.03 = 17.35, rounded to 17, which makes 0x111111.
std::uint32_t blend(std::uint32_t a, std::uint32_t b, float t) {
  std::uint32_t out = 0;
  for (const int shift : {16, 8, 0}) {
    const auto channel = [&](std::uint32_t c) { return static_cast<float>(c >> shift & 255); };
    const float value = std::round(channel(a) * (1 - t) + channel(b) * t);
    // The clamp keeps a channel within its eight bits, or it would spill into the next one.
    out |= static_cast<std::uint32_t>(std::clamp(value, 0.0F, 255.0F)) << shift;
  }
  return out;
}

}  // namespace

std::optional<std::uint32_t> parse_hex_color(std::string_view text) {
  std::string digits(without_hashes(ui::trim_white_space(text)));
  // Doubles each digit of the short form: "4af" becomes "44aaff". The list copies the old digits
  // before the assignment replaces them.
  if (digits.size() == 3) digits = {digits[0], digits[0], digits[1], digits[1], digits[2], digits[2]};
  return digits.size() == 6 ? hex(digits) : std::nullopt;
}

std::optional<std::uint32_t> accent_override(std::string_view text) {
  // Neither trims nor doubles: "#abc" is the number 0x000ABC here, and a blank at either end makes
  // the text unreadable.
  return hex(without_hashes(text));
}

// From 0 for black to 1 for white. Each channel is first made linear, then weighted by how bright
// the eye sees it; the three weights add up to 1.
float relative_luminance(std::uint32_t color) {
  const auto linear = [&](int shift) {
    const float v = static_cast<float>(color >> shift & 255) / 255;
    return v <= 0.03928F ? v / 12.92F : std::pow((v + 0.055F) / 1.055F, 2.4F);
  };
  return 0.2126F * linear(16) + 0.7152F * linear(8) + 0.0722F * linear(0);
}

BaseColors custom_colors(std::optional<std::string_view> bg, std::optional<std::string_view> text,
                         std::optional<std::string_view> accent) {
  const auto read = [](std::optional<std::string_view> value) {
    return value ? parse_hex_color(*value) : std::nullopt;
  };
  BaseColors out{};
  out.bg = read(bg).value_or(0x101418);
  // Needs the background to be settled first: without a readable text colour, a dark background
  // gets a light one and a light background a dark one. White has a luminance of 1 and so gets
  // 0x1B1A18.
  out.text = read(text).value_or(relative_luminance(out.bg) < 0.35F ? 0xECEAE6 : 0x1B1A18);
  out.accent = read(accent).value_or(0x6CB6FF);
  return out;
}

ui::Theme build_palette(bool dark, std::uint32_t bg, std::uint32_t text, std::uint32_t accent, bool blur) {
  constexpr std::uint32_t white = 0xFFFFFF, black = 0;
  // Surfaces move towards the ink, so they get lighter in a dark palette and darker in a light
  // one.
  const std::uint32_t ink = dark ? white : black;
  // Each step has one value for dark palettes and one for light ones.
  const auto surface = [&](float on_dark, float on_light) {
    return rgb(blend(bg, ink, dark ? on_dark : on_light));
  };
  // Unlike a surface, this is the ink itself with little opacity, so it tints whatever it is drawn
  // on.
  const auto overlay = [&](float on_dark, float on_light) { return rgb(ink, dark ? on_dark : on_light); };
  const auto faded = [&](float on_dark, float on_light) {
    return rgb(blend(text, bg, dark ? on_dark : on_light));
  };
  ui::Theme out;
  out.bg = rgb(bg);
  out.sidebar = surface(0.03F, 0.035F);
  // Only the opacity changes; the colour stays the one mixed above.
  if (blur) out.sidebar.a = dark ? 0.55F : 0.62F;
  out.overlay_1 = overlay(0.065F, 0.055F);
  out.overlay_2 = overlay(0.115F, 0.095F);
  out.overlay_3 = overlay(0.14F, 0.13F);
  out.surface_1 = surface(0.045F, 0.035F);
  out.surface_2 = surface(0.07F, 0.045F);
  out.surface_3 = surface(0.085F, 0.05F);
  out.surface_4 = surface(0.085F, 0.055F);
  out.surface_5 = surface(0.095F, 0.065F);
  out.text = rgb(text);
  out.text_2 = faded(0.10F, 0.14F);
  out.text_3 = faded(0.14F, 0.18F);
  out.text_4 = faded(0.28F, 0.34F);
  out.text_5 = faded(0.42F, 0.48F);
  out.accent = out.accent_2 = rgb(accent);
  out.accent_soft = rgb(accent, dark ? 0.34F : 0.24F);
  // Text on the accent must stand out from it: a bright accent such as 0xF2F2F2 takes near-black,
  // a darker one such as 0xC2591A takes white.
  out.on_accent = rgb(relative_luminance(accent) > 0.45F ? 0x0A0A0A : 0xFFFFFF);
  out.danger = rgb(dark ? 0xF87171 : 0xDC2626);
  return out;
}

ui::Theme build_palette(const ThemeDef& theme) {
  return build_palette(theme.dark, theme.bg, theme.text, theme.accent);
}

// Works on its own copy, so the caller's palette stays as it was. Fainter texts become the full
// text colour at a higher or lower opacity instead of a mix with the background, which is partly
// see-through here.
ui::Theme sidebar_theme(ui::Theme palette, bool blur) {
  if (!blur) return palette;
  palette.text_2 = palette.text;
  palette.text_4 = palette.text.with_alpha(palette.text.a * 0.94F);
  palette.text_5 = palette.text.with_alpha(palette.text.a * 0.82F);
  return palette;
}

}  // namespace tarv::theme
