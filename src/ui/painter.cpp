/*
 * Turns drawing calls into a scene's list of primitives, in the order of the calls. `clip` and
 * `set_owner` change what holds for later calls, and a primitive stores their indices, so entries
 * already in the scene's lists must stay as they are. Opacity is worked into colours, or handed on
 * with images. The shapes end in `add`, which leaves out what can't be seen.
 */
#include "src/ui/painter.h"

namespace tarv::ui {

template <class Shape>
void Painter::add(Rect bounds, Shape shape) {
  // Goes by the bounds alone, so they must cover everything that the shape draws.
  if (opacity_ <= 0 || !bounds.intersects(visible())) return;
  scene_.primitives.push_back({bounds, clip_, owner_, std::move(shape)});
}

void Painter::quad(Rect rect, const Fill& fill, const QuadStyle& style) {
  const bool bordered = style.border != Edges{} && style.border_color.a > 0;
  if (rect.is_empty() || (!fill.is_visible() && !bordered)) return;
  Quad quad{to_argb(fill.from, opacity_), 0, fill.start, fill.end, fill.downward, 0, {}, style.radius};
  // A plain fill has the same colour at both ends and needs no second conversion.
  quad.to = fill.from == fill.to ? quad.from : to_argb(fill.to, opacity_);
  if (bordered) {
    quad.border = style.border;
    quad.border_color = to_argb(style.border_color, opacity_);
  }
  // Corners can't take more than half the shorter side: a radius of 50 on 100 by 20 becomes 10.
  const float most = std::min(rect.width, rect.height) / 2;
  for (float& radius : quad.radius) radius = std::min(radius, most);
  add(rect, quad);
}

void Painter::path(std::vector<std::vector<Point>> lines, Color color, float stroke, bool closed) {
  // Starts inside out, so without a single point `right` stays below `left` and nothing is drawn.
  float left = 1e9F, top = 1e9F, right = -1e9F, bottom = -1e9F;
  for (const auto& points : lines) {
    for (const Point p : points) {
      left = std::min(left, p.x);
      top = std::min(top, p.y);
      right = std::max(right, p.x);
      bottom = std::max(bottom, p.y);
    }
  }
  if (right < left) return;
  // Strokes reach beyond their points: a stroke of 2 widens the bounds by 3 on each side.
  const float edge = stroke + 1;
  add({left - edge, top - edge, right - left + 2 * edge, bottom - top + 2 * edge},
      PathShape{std::move(lines), to_argb(color, opacity_), stroke, closed});
}

void Painter::text(const Line& line, Point origin, float height, Color color, std::span<const TextRun> runs) {
  // Centres the letters in the row: with height 28, ascent 16 and descent 4 the baseline is at 4 +
  // 16 = 20.
  const float baseline = origin.y + std::round((height - line->ascent - line->descent) / 2 + line->ascent);
  if (line->glyphs.empty() && runs.empty()) return;
  TextShape shape{line, {origin.x, baseline}, to_argb(color, opacity_), {}};
  // Runs follow one another from the start of the whole text, of which this line may be a part.
  std::size_t start = 0;
  for (const TextRun& run : runs) {
    const std::uint32_t argb = to_argb(run.color.value_or(color), opacity_);
    // Also for runs outside this line, so colours and runs keep the same index.
    shape.run_colors.push_back(argb);
    const std::size_t end = start + run.length;
    // Cuts the run to the line and counts from its start: 8 to 12 in a line that begins at 10
    // gives 0 to 2.
    const std::size_t from = std::clamp(start, line->start, line->start + line->length) - line->start,
                      to = std::clamp(end, line->start, line->start + line->length) - line->start;
    if (run.background.a > 0 || run.underline || run.strikethrough) {
      const Color ink = run.color.value_or(color);
      for (const auto& [left, right] : line->stretches(from, to)) {
        const float x = origin.x + left, width = right - left;
        // Added before the text itself, so the letters come out on top.
        if (run.background.a > 0) quad({x, origin.y, width, height}, run.background);
        if (run.underline) quad({x, baseline + 2, width, 1}, ink);
        if (run.strikethrough) quad({x, baseline - std::round(line->ascent * 0.3F), width, 1}, ink);
      }
    }
    start = end;
  }
  if (line->glyphs.empty()) return;
  // Italics and accents reach out of their row.
  add({origin.x - 4, std::min(origin.y, baseline - line->ascent) - 2, line->width + 8,
       std::max(height, line->ascent + line->descent) + 4},
      std::move(shape));
}

void Painter::image(std::shared_ptr<const RenderImage> image, Rect rect, Fit fit,
                    std::array<float, 4> radius) {
  if (image && image->width > 0 && image->height > 0)
    add(rect, ImageShape{std::move(image), fit, radius, opacity_});
}

void Painter::icon(std::string name, Rect rect, Color color, float turn) {
  add(rect, IconShape{std::move(name), to_argb(color, opacity_), turn});
}

void Painter::clip(Rect rect, float radius) {
  // Starts from the present clip, so a new one can only narrow the rectangle. There is one rounded
  // shape per clip: a new one takes the place of the outer one.
  Clip next = scene_.clips[clip_];
  next.rect = next.rect.intersection(rect);
  if (radius > 0) {
    next.round = rect;
    next.radius = std::min({radius, rect.width / 2, rect.height / 2});
  }
  if (next == scene_.clips[clip_]) return;
  // An equal last entry is used again; either way the clip in force is then the last.
  if (next != scene_.clips.back()) scene_.clips.push_back(next);
  clip_ = static_cast<std::uint32_t>(scene_.clips.size() - 1);
}

void Painter::set_owner(const std::string& id) {
  scene_.owners.push_back(id);
  owner_ = static_cast<std::uint32_t>(scene_.owners.size() - 1);
}

}  // namespace tarv::ui
