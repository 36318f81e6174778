// Adds shapes to a scene. Clipping and opacity hold for everything painted while they stand.
#pragma once

#include "src/ui/scene.h"

namespace tarv::ui {

struct QuadStyle {
  std::array<float, 4> radius{};
  Edges border;
  Color border_color;
};

class Painter {
 public:
  explicit Painter(Scene& scene) : scene_(scene) {}

  void quad(Rect rect, const Fill& fill, const QuadStyle& style = {});
  // Filled, or a line of `stroke` px along the points.
  void path(std::vector<std::vector<Point>> lines, Color color, float stroke = 0, bool closed = false);
  void line(Point from, Point to, Color color, float stroke = 1) { path({{from, to}}, color, stroke); }
  // `origin` is the top left of a row of `height`. Runs without a colour take `color`.
  void text(const Line& line, Point origin, float height, Color color, std::span<const TextRun> runs = {});
  void image(std::shared_ptr<const RenderImage> image, Rect rect, Fit fit = Fit::fill,
             std::array<float, 4> radius = {});
  void icon(std::string name, Rect rect, Color color, float turn = 0);

  // For as long as the value lives.
  class Scope {
   public:
    explicit Scope(Painter& painter)
        : painter_(painter), clip_(painter.clip_), owner_(painter.owner_), opacity_(painter.opacity_) {}
    ~Scope() {
      painter_.clip_ = clip_;
      painter_.owner_ = owner_;
      painter_.opacity_ = opacity_;
    }
    Scope(const Scope&) = delete;

   private:
    Painter& painter_;
    std::uint32_t clip_, owner_;
    float opacity_;
  };
  [[nodiscard]] Scope save() { return Scope(*this); }
  void clip(Rect rect, float radius = 0);
  void unclip() { clip_ = 0; }
  void fade(float opacity) { opacity_ *= opacity; }
  void set_opacity(float opacity) { opacity_ = opacity; }
  void set_owner(const std::string& id);
  float opacity() const { return opacity_; }
  const Rect& visible() const { return scene_.clips[clip_].rect; }

 private:
  template <class Shape>
  void add(Rect bounds, Shape shape);

  Scene& scene_;
  std::uint32_t clip_ = 0, owner_ = 0;
  float opacity_ = 1;
};

}  // namespace tarv::ui
