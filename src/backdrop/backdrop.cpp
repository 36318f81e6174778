/*
 * Builds an animated backdrop out of layers: two sky images that cross-fade, a canvas of painted
 * letters, an empty canvas that measures the view, fades at the top and bottom, and a cover that
 * clears away. show() takes in a new look, and render() builds the layers for the current time.
 * While the look moves, render() also arms a timer that asks for the next render. The mouse
 * listeners store a place and a time, which letters() passes to the scene as touches. They and the
 * next render read the measured bounds through the shared place_.
 */
#include "src/backdrop/backdrop.h"

#include <cmath>

#include "src/backdrop/sky.h"
#include "src/ui/painter.h"
#include "src/ui/text_system.h"
#include "src/ui/theme.h"
#include "src/ui/widgets.h"

namespace tarv::backdrop {

using namespace ui;

namespace {

constexpr float full_turn = 6.2831855F, margin_x = 64, margin_y = 32;
constexpr double spot_ms = 700, ring_ms = 1200, cycle_s = 9;

Element covering() {
  return Box().absolute().inset(0, 0, 0, 0);
}

Element sky(double seconds, bool dark) {
  // Twelve phases in nine seconds make 0.75 seconds a phase. At 10.125 seconds 1.125 are left of
  // the cycle, so place is 1.5: phase 1, halfway to phase 2.
  const double place = std::fmod(seconds, cycle_s) / cycle_s * sky_phases;
  const int phase = static_cast<int>(place) % sky_phases;
  // The upper image lets 1 - next * kept of the lower one through, so the lower one's opacity is
  // divided by that. With next 0.5 and kept 0.64 it gets 0.5 / 0.68 = 0.735, and 0.32 + 0.68 *
  // 0.735 * 0.64 is 0.64 again.
  const float next = static_cast<float>(place - std::floor(place)), kept = dark ? 0.64F : 0.39F;
  // Together both are as solid as one alone.
  return covering()
      .child(covering()
                 .opacity((1 - next) / (1 - next * kept))
                 .child(Image(sky_image(phase, dark), Fit::fill).full_size()))
      .child(covering().opacity(next).child(Image(sky_image(phase + 1, dark), Fit::fill).full_size()));
}

Element fade(Color from, Color to) {
  return Box().absolute().left(0).right(0).fill(gradient_down(from, to));
}

// Clears from below, once for each new task.
Element cover(std::size_t opening, Color color) {
  const auto uncover = [color](Element& cover, float t) {
    const auto smooth = [](float t) { return t * t * (3 - 2 * t); };
    // The edge rises from 1.4 to 0, with a soft band of 0.4 above it. Halfway through it is 0.7:
    // solid down to 0.3, clear from 0.7. From t = 0.62 on the whole cover fades as well.
    const float edge = 1.4F - 1.4F * smooth(t);
    cover.opacity(1 - smooth(std::max(0.0F, (t - 0.62F) / 0.38F)));
    cover.fill(gradient_down(color, color.with_alpha(0), std::max(0.0F, edge - 0.4F),
                             std::clamp(edge, 0.01F, 1.0F)));
  };
  // The number is part of the id, so a new opening counts as a new animation.
  return Animated(covering(), {.id = "sky-in-" + std::to_string(opening), .duration = 950, .step = uncover});
}

}  // namespace

void Backdrop::show(const Look& look, const Cx& cx) {
  // Moves the start so that now - start_ gives seconds_ again, and the waves go on from where they
  // stopped. This has to come before look_ is replaced, as it compares the old look with the new
  // one.
  if (look.moves && !look_.moves) start_ = cx.app().now() - 1000 * seconds_;
  if (std::exchange(look_, look) != look) cx.notify();
}

std::optional<Touch> Backdrop::touch(const std::optional<Place>& place, double lasts, double now) const {
  // Times are in milliseconds up to here; the age that leaves is in seconds.
  if (!look_.moves || !place || now - place->time >= lasts) return std::nullopt;
  return Touch{place->at, static_cast<float>(now - place->time) / 1000};
}

Element Backdrop::letters(Size size, double seconds, double now, bool dark, TextSystem& text) {
  constexpr int steps = 27;  // of the wave in each cycle
  // The negative origin keeps scene positions in the backdrop's own coordinates, the same ones
  // that the listeners store.
  Scene scene{.frame = {size.width + 2 * margin_x, size.height + 2 * margin_y},
              .origin = {-margin_x, -margin_y}};
  scene.pointer = touch(pointer_, spot_ms, now);
  scene.press = touch(press_, ring_ms, now);
  // Three steps a second, so 27 steps take the nine seconds of the sky's cycle and the letters
  // roll along with it. At 10 seconds it is step 3, a ninth of a turn.
  scene.angle = static_cast<float>(static_cast<int>(3 * seconds) % steps) * full_turn / steps;
  scene.tick = static_cast<std::uint32_t>(20 * seconds);
  const Letters drawn = draw_letters(scene);
  // Painted by hand: they are no text that anybody should read out.
  struct Row {
    Line line;
    float y, alpha;
  };
  auto rows = std::make_shared<std::vector<Row>>();
  // The rows share the frame's height evenly: 764 high gives 43 rows of 17.8, a little less than
  // row_height.
  const float step = scene.frame.height / static_cast<float>(drawn.row_count);
  for (std::size_t k = 0; k < drawn.rows.size(); k++) {
    const Letters::Row& row = drawn.rows[k];
    // Blank rows cost no shaping. The others keep their k, so their height doesn't shift.
    if (row.text.find_first_not_of(' ') == std::string::npos) continue;
    rows->push_back({text.shape_line(row.text, {.family = Family::mono, .size = 14}),
                     static_cast<float>(k) * step - margin_y, row.alpha * (dark ? 0.39F : 0.24F)});
  }
  const Color color = rgb(dark ? 0xFFF4D6 : 0x9C3814);
  // The canvas paints after this method has returned, so it shares ownership of the rows.
  return covering().child(Canvas({}, [rows, color](Rect bounds, Painter& painter, Window&) {
                            for (const Row& row : *rows)
                              painter.text(row.line, {bounds.x - margin_x, bounds.y + row.y}, row_height,
                                           color.with_alpha(row.alpha));
                          }).full_size());
}

void Backdrop::tick(double ms, Cx& cx) {
  // One timer at a time: renders that come while it waits, say from mouse moves, don't add
  // another.
  if (std::exchange(ticking_, true)) return;
  cx.app().executor().after(ms, [&app = cx.app(), weak = cx.weak()] {
    weak.update(app, [](Backdrop& self, const Cx& cx) {
      self.ticking_ = false;
      cx.notify();
    });
  });
}

Element Backdrop::render(Window& window, Cx& cx) {
  const double now = cx.app().now();
  // Standing still, seconds_ keeps its last value, and the same picture is drawn again.
  if (look_.moves) seconds_ = (now - start_) / 1000;
  const Theme& theme = theme_of(cx);
  const bool dark = theme.is_dark(), touched = touch(pointer_, spot_ms, now) || touch(press_, ring_ms, now);
  if (look_.moves) {
    tick(touched ? 50 : 330, cx);
    // The first render needs phases 0 and 1 at once and paints them itself; the rest are painted
    // in the background before their turn comes.
    if (!std::exchange(prewarmed_[dark], true))
      cx.app().executor().in_background([dark] { prewarm_sky(0, dark); });
  }
  const auto remember = [](std::optional<Place> Backdrop::*field) {
    return [field](Backdrop& self, MouseEvent& event, Window&, const Cx& cx) {
      // Event positions count from the window, so the origin of the view is taken off.
      const Point origin = self.place_->origin();
      self.*field = Place{{event.position.x - origin.x, event.position.y - origin.y}, cx.app().now()};
      cx.notify();
    };
  };
  // Until the canvas below has measured the view, place_ is empty and the window's size stands in.
  const Size size{place_->width > 0 ? place_->width : window.size().width,
                  place_->height > 0 ? place_->height : window.size().height};
  const Color clear = theme.bg.with_alpha(0);
  Box out("pixel-landscape");
  out.full_size().clip().on_press(cx.listener(remember(&Backdrop::press_)));
  out.on_move(cx.listener(remember(&Backdrop::pointer_)));
  out.child(sky(seconds_, dark)).child(letters(size, seconds_, now, dark, cx.app().text()));
  out.child(
      covering().child(Canvas([place = place_](Rect bounds, Window&) { *place = bounds; }, {}).full_size()));
  out.child(fade(theme.bg.with_alpha(dark ? 0.48F : 0.24F), clear).top(0).height(92));
  out.child(fade(clear, theme.bg).bottom(0).height(percent(29)));
  // With reduced motion there is no cover at all, and the backdrop shows at once.
  if (!cx.app().reduced_motion) out.child(cover(look_.opening, theme.bg));
  return out;
}

}  // namespace tarv::backdrop
