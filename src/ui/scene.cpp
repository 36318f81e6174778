#include "src/ui/scene.h"

namespace tarv::ui {

float ShapedLine::x_for_index(std::size_t offset) const {
  const auto stop = std::ranges::lower_bound(stops, offset, {}, &Stop::offset);
  return stop == stops.end() ? width : stop->x;
}

std::vector<std::pair<float, float>> ShapedLine::stretches(std::size_t from, std::size_t to) const {
  if (from >= to) return {};
  if (letters.empty()) return {std::minmax({x_for_index(from), x_for_index(to)})};
  constexpr float kerning = 1;  // letters may stand apart or overlap a little
  std::vector<std::pair<float, float>> out;
  for (std::size_t i = 0; i < letters.size(); i++) {
    if (stops[i].offset < from || stops[i].offset >= to) continue;
    const auto [left, right] = letters[i];
    if (!out.empty() && std::abs(out.back().second - left) < kerning) {
      out.back().second = right;
    } else if (!out.empty() && std::abs(out.back().first - right) < kerning) {
      out.back().first = left;
    } else {
      out.emplace_back(left, right);
    }
  }
  return out;
}

std::size_t ShapedLine::closest_index(float x) const {
  std::size_t best = 0;
  float distance = std::numeric_limits<float>::infinity();
  for (const Stop& stop : stops) {
    if (std::abs(stop.x - x) >= distance) continue;
    distance = std::abs(stop.x - x);
    best = stop.offset;
  }
  return best;
}

void Scene::clear(Size new_size) {
  size = new_size;
  primitives.clear();
  clips.assign(1, {{0, 0, size.width, size.height}, {}, 0});
  owners.assign(1, "");
}

namespace {

void add(std::vector<Rect>& out, Rect rect) {
  if (rect.is_empty()) return;
  for (Rect& known : out) {
    const Rect both = known.united(rect);
    // Two near rectangles cost less as one.
    if (both.width * both.height <= known.width * known.height + rect.width * rect.height + 4096) {
      known = both;
      return;
    }
  }
  if (out.size() < 8) {
    out.push_back(rect);
  } else {
    out.back() = out.back().united(rect);
  }
}

// Where rectangles overlap, the same pixels would be painted twice.
void unite_overlapping(std::vector<Rect>& rects) {
  for (std::size_t i = 0; i < rects.size(); i++) {
    for (std::size_t j = i + 1; j < rects.size(); j++) {
      if (!rects[i].intersects(rects[j])) continue;
      rects[i] = rects[i].united(rects[j]);
      rects.erase(rects.begin() + static_cast<std::ptrdiff_t>(j));
      j = i;  // it may reach others now
    }
  }
}

}  // namespace

std::vector<Rect> damage(const Scene& before, const Scene& after) {
  if (before.size != after.size) return {{0, 0, after.size.width, after.size.height}};
  const auto same = [&](const Primitive& a, const Primitive& b) {
    return a.bounds == b.bounds && before.clips[a.clip] == after.clips[b.clip] && a.shape == b.shape;
  };
  const auto visible = [](const Scene& scene, const Primitive& p) {
    return p.bounds.intersection(scene.clips[p.clip].rect);
  };
  const auto &a = before.primitives, &b = after.primitives;
  const std::size_t shorter = std::min(a.size(), b.size());
  std::size_t first = 0, last = 0;
  if (a.size() != b.size()) {
    while (first < shorter && same(a[first], b[first])) first++;
    while (last < shorter - first && same(a[a.size() - 1 - last], b[b.size() - 1 - last])) last++;
  }
  std::vector<Rect> out;
  if (a.size() == b.size()) {
    for (std::size_t i = 0; i < a.size(); i++) {
      if (same(a[i], b[i])) continue;
      add(out, visible(before, a[i]));
      add(out, visible(after, b[i]));
    }
  } else {
    for (std::size_t i = first; i < a.size() - last; i++) add(out, visible(before, a[i]));
    for (std::size_t i = first; i < b.size() - last; i++) add(out, visible(after, b[i]));
  }
  unite_overlapping(out);
  return out;
}

}  // namespace tarv::ui
