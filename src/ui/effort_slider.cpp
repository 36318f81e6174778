/*
 * Draws a slider for choosing an effort level and turns presses and drags on it into a level. The
 * element is built anew for each render, so what must last lives in a SliderState that the window
 * keeps under the slider's id. The handlers change that state through follow and settle; the
 * constructor reads it, derives a Moment from it and the current time, and lays out the header,
 * track, ticks, thumb and glow. The canvas in the track stores its bounds in the state, which
 * follow needs to turn a pointer's x into a level. The change is reported only when a press ends,
 * not during a drag.
 */
#include "src/ui/effort_slider.h"

#include "engine/base/text/text.h"
#include "engine/base/text/utf8.h"
#include "src/ui/painter.h"
#include "src/ui/translator.h"
#include "src/ui/unicode.h"
#include "src/ui/widgets.h"

namespace tarv::ui {

namespace {

constexpr float edge = 6;  // px of the track beyond the outer levels
constexpr float track_height = 16;
constexpr double settle_ms = 280, pulse_ms = 720;

struct SliderState {
  // The level chosen by the press under way. It overrides the current level on screen, and settle
  // takes it out again.
  std::optional<std::size_t> pending;
  std::optional<float> drag;  // in levels
  // Times from App::now(), in milliseconds; empty when that movement has not been started.
  std::optional<double> settle_start, pulse_start, top_start;
  // Part of the id of the label's animation, so the label rolls anew at each change.
  std::size_t changes = 0;
  float settle_from = 0, settle_to = 0;
  float direction = 1;
  bool dragging = false;
  Rect track;  // at the last paint
};
using Cx = Context<SliderState>;

// Ignores case, and returns levels.size() when nothing matches, which the callers have to allow
// for.
std::size_t index_of(const std::vector<EffortLevel>& levels, std::string_view value) {
  const auto found = std::ranges::find_if(
      levels, [&](const EffortLevel& level) { return text::equalsIgnoreCase(level.value, value); });
  return static_cast<std::size_t>(found - levels.begin());
}

// Uses the value when the label is empty, and brings several spellings to one name. Anything else
// gets one capital: "HIGH" becomes "High".
std::string shown_label(const EffortLevel& level, TextSystem& system) {
  std::string label = text::lowered(trim_white_space(level.label.empty() ? level.value : level.label));
  if (label == "ultracode" || label == "ultra") return "Ultracode";
  if (label == "xhigh" || label == "extra_high" || label == "extra high") return "Extra";
  // The length of the first character in bytes, so a character of several bytes is put in upper
  // case as a whole.
  const std::size_t first = utf8::decodeAt(label, 0).length;
  return system.upper_case(label.substr(0, first)) + label.substr(first);
}

// What the handlers need of the slider that they belong to.
struct Track {
  std::size_t count, current;
  // A single level is not a top, so a slider with one level never glows.
  bool is_top(std::size_t index) const { return count >= 2 && index + 1 == count; }
  // Maps a window x to a fraction of levels: with six levels on a track 212 wide, x = 106 from its
  // left gives (106 - 6) / 200 * 5 = 2.5. The early return avoids dividing by nothing when the
  // track has not been placed yet.
  float position(const Rect& track, float x) const {
    if (count < 2 || track.width <= 2 * edge) return 0;
    return std::clamp((x - track.x - edge) / (track.width - 2 * edge), 0.0F, 1.0F) *
           static_cast<float>(count - 1);
  }
};

// Moves the thumb to the pointer: drag keeps the exact position while the level is the nearest
// whole one, so 2.4 shows level 2 with the thumb slightly past it.
void follow(SliderState& state, const Track& track, float x, bool pressed, const Cx& cx) {
  const double now = cx.app().now();
  const float position = track.position(state.track, x);
  const auto index = static_cast<std::size_t>(std::lround(position));
  const std::size_t before = state.pending.value_or(track.current);
  state.drag = position;
  if (index != before) {
    state.changes++;
    state.direction = index > before ? 1 : -1;
    // A drag away from the top ends the glow's clock here; after a mere press, settle decides.
    if (!pressed && !track.is_top(index)) state.top_start.reset();
    if (track.is_top(index) && !track.is_top(before)) state.pulse_start = state.top_start = now;
  }
  // A press stores its level even if it is the current one, so a plain click still reports. A move
  // stores a level only when it differs.
  if (pressed || index != before) state.pending = index;
  cx.notify();
}

// Ends a press; the level to report, if one was chosen.
std::optional<std::size_t> settle(SliderState& state, const Track& track, bool over_track, const Cx& cx) {
  // Taking the level out means that a second call has nothing left to report.
  const std::optional<std::size_t> chosen = std::exchange(state.pending, std::nullopt);
  const std::size_t target = chosen.value_or(track.current);
  state.dragging = false;
  // The thumb glides from where it was let go to the whole level, such as from 2.4 to 2. Without a
  // drag both ends are the same.
  state.settle_from = std::exchange(state.drag, std::nullopt).value_or(static_cast<float>(target));
  state.settle_to = static_cast<float>(target);
  state.settle_start = cx.app().now();
  // A release outside the track leaves the glow's clock as follow last set it.
  if (over_track) {
    if (!track.is_top(target)) {
      state.top_start.reset();
    } else if (!state.top_start) {
      state.top_start = cx.app().now();
    }
  }
  cx.notify();
  return chosen;
}

// Eases from 0 to 1 with a gentle start and end; x must lie within 0 and 1, which the callers
// ensure by clamping. An x of 0.25 gives about 0.16.
float smoothstep(float x) {
  return (3 - 2 * x) * x * x;
}
// A scattered fraction that depends on x alone, so a dot gets the same values in each frame and
// does not jump about.
float hash(float x) {
  const float v = std::sin(12.9898F * x) * 43758.547F;
  return v - std::floor(v);
}

// What the glow needs for one frame. Times are in seconds, unlike those in SliderState, and
// since_pulse is empty when no pulse runs.
struct Glow {
  float thumb;  // its x within the track
  float since_top;
  std::optional<float> since_pulse;
  Color accent, light;
};

// Fills the trail behind the thumb with a grid of small dots that thin out towards its tail. Which
// dots exist, when they appear and how they twinkle comes from hash, so nothing has to be stored
// between frames.
void paint_dots(const Glow& glow, Rect track, float distance, float trail, float grown, Painter& painter) {
  constexpr float pitch = 3, dot = 1.4F;
  const auto columns = static_cast<int>(std::floor((track.width - 4) / pitch)),
             rows = static_cast<int>(std::floor((track.height - 4) / pitch));
  if (columns < 1 || rows < 1) return;
  // Centres the grid: a track 212 wide has 69 columns, which span 204, so the first one lies at 4.
  const float left = (track.width - pitch * static_cast<float>(columns - 1)) / 2,
              top = (track.height - pitch * static_cast<float>(rows - 1)) / 2;
  const float g = glow.since_top;
  // Two bands of light run along the trail, 0.62 apart. They wrap at 1.3 while the trail ends at
  // 1, so each is out of sight for a while before it starts over.
  const float sweep_1 = std::fmod(0.48F * g, 1.3F), sweep_2 = std::fmod(0.48F * g + 0.62F, 1.3F);
  const float flash = glow.since_pulse ? std::exp(-4 * *glow.since_pulse) : 0;
  const float shown = smoothstep(std::clamp((grown - 0.45F) / 0.55F, 0.0F, 1.0F));
  // A bell curve with a deviation of 0.048 of the trail, as 2 * 0.048 * 0.048 = 0.004608.
  const auto bell = [](float x) { return std::exp(-x * x / 0.004608F); };
  for (int i = 0; i < columns; i++) {
    // b is the way back from the thumb as a share of the trail: 0 at its start, 1 at the tail.
    // Columns outside that are skipped.
    const float x = pitch * static_cast<float>(i) + left, b = (distance - x) / trail;
    if (b < 0 || b > 1) continue;
    const float sweep = (1 - 0.35F * b) * std::min(bell(b - sweep_1) + bell(b - sweep_2), 1.0F) * shown;
    // Without sweep or flash this falls from 0.88 at the thumb to 0.10 at the tail, so roughly
    // that share of the dots is drawn.
    const float threshold = 0.28F * sweep + 0.88F - 0.78F * std::pow(b, 0.85F) + 0.65F * flash;
    const Color color = sweep > 0.35F || flash > 0.35F ? glow.light : glow.accent;
    const float fade = 1 - 0.6F * smoothstep(std::clamp((b - 0.8F) / 0.2F, 0.0F, 1.0F));
    for (int r = 0; r < rows; r++) {
      // Different offsets from this seed give a dot separate values for its presence, its start
      // and the speed and phase of its twinkle.
      const auto seed = static_cast<float>(72 + 31 * i + 7 * r);
      if (hash(seed - 71) > threshold) continue;
      // Dots appear from the thumb outwards as the glow grows: halfway along the trail, one with a
      // hash of 0 starts at 0.41 and is full at 0.49.
      float alpha = std::clamp((grown - (0.18F * hash(seed - 60) + 0.82F * b)) / 0.08F, 0.0F, 1.0F);
      if (alpha <= 0.01F) continue;
      const float twinkle =
          0.66F + 0.34F * std::sin((4.5F * hash(seed) + 2) * g + 6.2831855F * hash(seed - 34));
      alpha = std::clamp(alpha * (twinkle * (0.92F - 0.65F * b) + 0.55F * sweep + 0.5F * flash) * fade, 0.0F,
                         1.0F);
      if (alpha < 0.03F) continue;
      painter.quad({track.x + x - dot / 2, track.y + pitch * static_cast<float>(r) + top - dot / 2, dot, dot},
                   color.with_alpha(alpha));
    }
  }
}

void paint_glow(const Glow& glow, Rect track, Painter& painter) {
  // The trail starts at the left side of the resting thumb, which is 12 wide, and so edge px
  // before its centre.
  const float distance = glow.thumb - edge;
  if (track.width <= 1 || track.height <= 1 || distance <= 2) return;
  const float left_over = 1 - std::clamp(glow.since_top / 0.45F, 0.0F, 1.0F);
  // Grows quickly and then slows down over 0.45 s: after half that time it has reached 1 - 0.125 =
  // 0.875.
  const float grown = 1 - left_over * left_over * left_over;
  const float strength = smoothstep(std::clamp(grown / 0.35F, 0.0F, 1.0F));
  // Eight strips, each an eighth of the grown trail, build the fading band; each is one px wider
  // than its step so that no gaps show between them.
  const float trail = 0.78F * track.width, step = trail * grown * 0.125F;
  int k = 0;
  for (const float alpha :
       {0.22F, 0.1684375F, 0.12375F, 0.0859375F, 0.055F, 0.0309375F, 0.01375F, 0.0034375F}) {
    k++;
    if (alpha * strength <= 0.005F) continue;
    painter.quad(
        {track.x + std::max(distance - static_cast<float>(k) * step, 0.0F), track.y, step + 1, track.height},
        glow.accent.with_alpha(std::min(1.0F, alpha * strength)));
  }
  paint_dots(glow, track, distance, trail, grown, painter);
  if (!glow.since_pulse || *glow.since_pulse >= 0.38F) return;
  // A beam shoots back from the thumb for 0.38 s. It has its full length once q reaches about
  // 0.71, and thins from 9 to 2.5 px while it fades.
  const float q = *glow.since_pulse / 0.38F, rest = 1 - std::min(1.4F * q, 1.0F);
  const float from = std::max(glow.thumb - 0.88F * track.width * (1 - rest * rest * rest), 0.0F);
  const float height = 6.5F * (1 - q) + 2.5F;
  painter.quad({track.x + from, track.y + (track.height - height) / 2, glow.thumb - from, height},
               glow.light.with_alpha(std::clamp((1 - q) * 0.5F, 0.0F, 1.0F)));
}

// How the slider stands at one moment.
struct Moment {
  std::size_t level;
  bool at_top, settling;
  float position;  // of the thumb, in levels
  float since_top;
  std::optional<float> since_pulse;
  float swell = 1;  // of the thumb while it pulses
};

// Works out the whole picture from the state and the time, without changing either. It needs at
// least one level, since count - 1 is unsigned.
Moment moment_of(const SliderState& s, const Track& track, double now) {
  const auto since = [&](double start) { return static_cast<float>((now - start) / 1000); };
  // The limit keeps a pending level in range if the list has become shorter during a press.
  const std::size_t level = std::min(s.pending.value_or(track.current), track.count - 1);
  // Without a start the glow counts as 1 s old, which is past its growth of 0.45 s, so it shows
  // fully grown.
  Moment out{level, track.is_top(level), s.settle_start && now - *s.settle_start < settle_ms,
             static_cast<float>(level), s.top_start ? since(*s.top_start) : 1.0F};
  // A drag outranks a settling that still runs, so a thumb caught in flight follows the pointer at
  // once.
  if (s.drag) {
    out.position = std::clamp(*s.drag, 0.0F, static_cast<float>(track.count - 1));
  } else if (out.settling) {  // a spring that comes to rest
    // It overshoots by about a tenth near t = 0.26. At t = 1 the swing is below a thousandth, so
    // the end of the settling shows no jump.
    const auto t = static_cast<float>((now - *s.settle_start) / settle_ms);
    out.position =
        s.settle_from + (s.settle_to - s.settle_from) * (1 - std::exp(-7.5F * t) * std::cos(9.5F * t));
  }
  if (s.pulse_start && now - *s.pulse_start < pulse_ms) {
    out.since_pulse = since(*s.pulse_start);
    // The thumb swells for the first 0.35 s of the pulse only; halfway through, its width is 1.07
    // times the usual.
    const float q = std::clamp(*out.since_pulse / 0.35F, 0.0F, 1.0F);
    out.swell = 1 + std::sin(3.1415927F * q) * 0.14F * (1 - q);
  }
  return out;
}

Element header_of(std::string label, Color color, const std::string& id, const SliderState& s,
                  const App& app) {
  Element value =
      Animated(Box().font_size(11.5F).font_weight(600).color(color).child(Text(std::move(label)).no_wrap()),
               {.id = "effort-roll-" + id + "-" + std::to_string(s.changes),
                .duration = 165,
                .easing = anim::ease_out_5,
                .step = [direction = s.direction](Element& e, float t) {
                  // The label starts 6 px low when the level rose, or 6 px high when it fell, and
                  // reaches its place at t = 1.
                  e.margin_top((1 - t) * 6 * direction).opacity(0.25F + 0.75F * t);
                }});
  return Box()
      .row()
      .align(Align::center)
      .justify(Justify::between)
      .clip()
      .child(Box()
                 .row()
                 .align(Align::center)
                 .gap(5)
                 .child(Box().font_size(11.5F).color(theme_of(app).text_4).child(translated(app, "Effort")))
                 .child(value));
}

// Centres the thumb on x but keeps it within the track, and makes it a little smaller while it is
// dragged.
Element thumb_of(const Moment& moment, bool dragging, float x, float width, Color outline) {
  const float thumb_width = moment.swell * (dragging ? 10.5F : 12), base_height = dragging ? 14.5F : 16;
  // Never taller than the track's 16 px, so a thumb at rest swells in width alone.
  const float thumb_height = std::min(16.0F, base_height * (1 + (moment.swell - 1) * 0.5F));
  Element thumb =
      Box()
          .absolute()
          .left(std::min(std::max(width - thumb_width, 0.0F), std::max(x - thumb_width / 2, 0.0F)))
          .top((track_height - thumb_height) / 2)
          .width(thumb_width)
          .height(thumb_height)
          .corner_radius(4.5F)
          .fill(rgb(0xFFFFFF));
  return outline.a > 0 ? thumb.border(1, outline) : thumb;
}

// The handlers outlive the constructor that calls this, so they capture the state's handle and a
// copy of the track by value.
void listen(Box& bar, const Entity<SliderState>& state, const Track& track,
            const std::function<void(std::size_t, Window&)>& choose) {
  const auto end_press = [state, track, choose](bool over_track, Window& window) {
    const auto chosen = state.update(
        window.app(), [&](SliderState& self, const Cx& cx) { return settle(self, track, over_track, cx); });
    // Called after the update has ended: a handler that updates this state from within would nest
    // two updates of one entity, which ends the program.
    if (chosen) choose(*chosen, window);
  };
  bar.on_press([state, track](MouseEvent& event, Window& w) {
    event.stop_propagation();
    state.update(w.app(), [&](SliderState& self, const Cx& cx) {
      self.dragging = true;
      follow(self, track, event.position.x, true, cx);
    });
  });
  bar.on_move([state, track](MouseEvent& event, Window& w) {
    // Ignores moves of a press that began elsewhere, since only a press on this bar sets dragging.
    if (event.button != MouseButton::left || !state.read().dragging) return;
    state.update(w.app(),
                 [&](SliderState& self, const Cx& cx) { follow(self, track, event.position.x, false, cx); });
  });
  bar.on_release([end_press](MouseEvent& event, Window& w) {
    event.stop_propagation();
    end_press(true, w);
  });
  bar.on_release_outside([end_press, state](MouseEvent&, Window& w) {
    // Ends a drag that left the bar; releases that have nothing to do with this slider are passed
    // over.
    if (state.read().dragging) end_press(false, w);
  });
}

}  // namespace

// The order counts: it gives the positions on the track, and the last level is the one that glows.
std::vector<EffortLevel> effort_slider::default_levels() {
  return {{"low", "Low"},     {"medium", "Medium"}, {"high", "High"},
          {"xhigh", "Extra"}, {"max", "Max"},       {"ultracode", "Ultracode"}};
}

// Needs at least one level, as the header reads the label of the level shown.
EffortSlider::EffortSlider(Properties p, Window& window) {
  App& app = window.app();
  const Theme& theme = theme_of(app);
  const double now = app.now();
  const std::size_t count = p.levels.size();
  const auto found = index_of(p.levels, p.current);
  // A current value that is not in the list is shown as the first level.
  const Track track{count, found < count ? found : 0};
  const auto state = window.element_state<SliderState>("effort-slider-" + p.id, [&](const Cx&) {
    SliderState out;
    out.settle_from = out.settle_to = static_cast<float>(track.current);
    // A slider that is first shown at its top level lets the glow grow from now on.
    if (track.is_top(track.current)) out.top_start = now;
    return out;
  });
  const SliderState& s = state.read();
  const Moment moment = moment_of(s, track, now);
  const bool at_top = moment.at_top, dark = theme.is_dark();
  const float width = p.width, last = static_cast<float>(count - 1);
  // The reverse of Track::position: with a width of 212 and six levels, 2.5 gives 6 + 200 * 2.5 /
  // 5 = 106. A single level stands in the middle, which also avoids dividing by zero.
  const auto x_of = [&](float position) {
    return count < 2 ? width / 2 : edge + std::max(width - 2 * edge, 0.0F) * position / last;
  };

  // Settling and pulse end by themselves, but the glow twinkles for as long as the top level is
  // shown, so there frames stop only with reduced motion.
  if (moment.settling || moment.since_pulse || (at_top && !app.reduced_motion)) window.next_frame();

  const Color accent = rgb(dark ? 0xFB5486 : 0xF31962), light = rgb(dark ? 0xFFFFFF : 0xFFBDC9);
  const Color ink{0, 0, dark ? 1.0F : 0.0F, 1};
  const Color outline = dark ? Color() : ink.with_alpha(0.28F);  // of a white thumb on a light track
  const float thumb_x = x_of(moment.position);

  Box bar(Id("effort-track-" + p.id));
  bar.width(width)
      .height(track_height)
      .corner_radius(6)
      .clip()
      .cursor(Cursor::pointer)
      .fill(ink.with_alpha(dark ? 0.08F : 0.075F));
  const Glow glow{thumb_x, moment.since_top, moment.since_pulse, accent, light};
  // The canvas is the first child, so ticks and thumb lie above the glow. It fills the bar, so its
  // bounds are the track's; storing them sends no notify, as they change nothing on screen.
  bar.child(Canvas(
                [state](Rect bounds, Window& w) {
                  state.update(w.app(), [&](SliderState& self, const Cx&) { self.track = bounds; });
                },
                [glow, at_top](Rect bounds, Painter& painter, Window&) {
                  if (at_top) paint_glow(glow, bounds, painter);
                })
                .absolute()
                .inset(0.0F, 0.0F, 0.0F, 0.0F));
  // Without a default level, or with an unknown one, this equals count, which no tick has, so none
  // is drawn tall.
  const std::size_t recommended = p.default_level ? index_of(p.levels, *p.default_level) : count;
  for (std::size_t k = 0; k < count; k++) {
    const bool tall = k == recommended;
    const float alpha = (tall ? (dark ? 0.44F : 0.42F) : (dark ? 0.24F : 0.22F)) * (at_top ? 0.45F : 1);
    bar.child(Box()
                  .absolute()
                  .left(x_of(static_cast<float>(k)) - 1)
                  .top(tall ? 4.25F : 5.75F)
                  .width(2)
                  .height(tall ? 7.5F : 4.5F)
                  .corner_radius(1)
                  .fill(ink.with_alpha(alpha)));
  }
  bar.child(thumb_of(moment, s.dragging, thumb_x, width, at_top ? accent.with_alpha(0.6F) : outline));
  // Copies the levels and the callback, because the properties are gone by the time a press ends.
  listen(bar, state, track, [levels = p.levels, call = p.on_change](std::size_t index, Window& w) {
    if (call && index < levels.size()) call(levels[index].value, w);
  });
  Element::width(width)
      .column()
      .gap(4)
      .child(header_of(translated(app, shown_label(p.levels[moment.level], app.text())),
                       at_top ? accent : theme.text, p.id, s, app))
      .child(bar);
  // Also catches presses on the header, which the bar's own handler does not see, so they do not
  // reach the elements around the slider.
  on_press([](MouseEvent& event, Window&) { event.stop_propagation(); });
}

}  // namespace tarv::ui
