/*
 * Converts colours between hex numbers and hue, saturation and lightness, builds gradients, and
 * lays an element's own text settings over the inherited ones.
 */
#include "src/ui/style.h"

namespace tarv::ui {

Color rgb(std::uint32_t hex, float alpha) {
  const float r = static_cast<float>(hex >> 16 & 255) / 255, g = static_cast<float>(hex >> 8 & 255) / 255,
              b = static_cast<float>(hex & 255) / 255;
  const float high = std::max({r, g, b}), low = std::min({r, g, b}), d = high - low;
  Color out{0, 0, (high + low) / 2, alpha};
  // Grey has no hue, and the divisions below would be by zero.
  if (d == 0) return out;
  out.s = out.l < 0.5F ? d / (2 * out.l) : d / (2 - 2 * out.l);
  if (high == r) {
    out.h = (g - b) / d / 6;
    // Reds that lean to blue come out negative: 0xFF0080 gives about -0.08, which wraps to 0.92.
    if (out.h < 0) out.h += 1;
  } else if (high == g) {
    out.h = ((b - r) / d + 2) / 6;
  } else {
    out.h = ((r - g) / d + 4) / 6;
  }
  return out;
}

std::uint32_t to_argb(Color color, float opacity) {
  const auto byte = [](float v) {
    return static_cast<std::uint32_t>(std::clamp(v, 0.0F, 1.0F) * 255 + 0.5F);
  };
  // The opacity goes into alpha alone; the colour channels aren't multiplied by it.
  const std::uint32_t alpha = byte(color.a * opacity) << 24;
  if (color.s == 0) return alpha | byte(color.l) * 0x010101;
  const float spread = color.s * std::min(color.l, 1 - color.l);
  // `n` picks the channel. For pure red the spread is 0.5: channel(0) has k = 0 and gives 255,
  // channel(8) has k = 8 and gives 0.
  const auto channel = [&](float n) {
    float k = n + color.h * 12;
    if (k >= 12) k -= 12;
    return byte(color.l - spread * std::max(-1.0F, std::min({k - 3, 9 - k, 1.0F})));
  };
  return alpha | channel(0) << 16 | channel(8) << 8 | channel(4);
}

Fill gradient_right(Color from, Color to, float start, float end) {
  Fill out = from;
  out.to = to;
  out.start = start;
  out.end = end;
  return out;
}
Fill gradient_down(Color from, Color to, float start, float end) {
  Fill out = gradient_right(from, to, start, end);
  out.downward = true;
  return out;
}

TextStyle TextOverrides::applied_to(const TextStyle& inherited) const {
  if (set == 0) return inherited;
  TextStyle out = inherited;
  if (set & family) out.font.family = values.font.family;
  if (set & italic) out.font.italic = values.font.italic;
  if (set & weight) out.font.weight = values.font.weight;
  if (set & size) out.font.size = values.font.size;
  // An inherited line height belongs to the old size. With 0, row_height() follows the new one: 28
  // for size 20.
  if (set & size && !(set & line_height)) out.line_height = 0;
  if (set & line_height) out.line_height = values.line_height;
  if (set & color) out.color = values.color;
  if (set & align) out.align = values.align;
  if (set & wrap) out.wrap = values.wrap;
  return out;
}

}  // namespace tarv::ui
