// Behind the page of a new task: the sky, and the landscape as text art, both rolling slowly.
#pragma once

#include "src/backdrop/letters.h"
#include "src/ui/window.h"

namespace tarv::backdrop {

// A view of its own: nothing else is drawn again while it moves.
class Backdrop {
 public:
  using Cx = ui::Context<Backdrop>;
  explicit Backdrop(ui::App& app) : start_(app.now()) {}

  struct Look {
    bool moves = true;        // it stands still where it is
    std::size_t opening = 0;  // another number uncovers it once more
    bool operator==(const Look&) const = default;
  };
  void show(const Look& look, const Cx& cx);
  ui::Element render(ui::Window& window, Cx& cx);

 private:
  struct Place {
    ui::Point at;
    double time = 0;
  };
  std::optional<Touch> touch(const std::optional<Place>& place, double lasts, double now) const;
  ui::Element letters(ui::Size size, double seconds, double now, bool dark, ui::TextSystem& text);
  void tick(double ms, Cx& cx);

  double start_;
  double seconds_ = 0;  // since then; fewer than the clock says when it stood still
  Look look_;
  std::optional<Place> pointer_, press_;
  std::shared_ptr<ui::Rect> place_ = std::make_shared<ui::Rect>();
  bool ticking_ = false;
  std::array<bool, 2> prewarmed_{};
};

}  // namespace tarv::backdrop
