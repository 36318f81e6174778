/*
 * Draws the first run in place of the window and leads through it by one number,
 * settings.onboarding.step: 0 is the cover, 1 to 3 are the questions and 4 is the last screen.
 * onboarding picks the screen from that number on each build, and the buttons and the rail change
 * it through go_to_step, which also clears what the step before left behind. finish empties the
 * number and saves that the first run is over. Margins, ink, figures and the fade come from the
 * helpers at the end, some of which the step files use too.
 */
#include "src/views/onboarding/onboarding.h"

#include "src/text/words.h"
#include "src/views/backdrop.h"
#include "src/views/headline.h"
#include "src/views/onboarding/steps.h"
#include "src/views/title_bar.h"

namespace tarv::views {

using namespace ui;
using app::TarvApp;
using i18n::tr;

namespace {

// The rail and the clamp in go_to_step follow this number, but the list of questions and the
// branches in steps are written out for steps 1 to 3 and have to change with it.
constexpr int last_step = 4;

// The step is emptied whatever comes of the saving; that outcome goes to tell_setting. "Set up
// later" on the cover ends here too, so putting it off also counts as done.
void finish(TarvApp& app, Cx& cx) {
  app.settings.onboarding.step = std::nullopt;
  app.tell_setting(db::set_pref("onboarded", true), "", cx);
  // A flag, because there is no window at hand here to give the focus with.
  app.window.refocus_composer = true;
  app.refresh_project_context(cx);  // with the provider that is there now
  cx.notify();
}

// The first run ends before the folder is asked for, so it stays finished even if no folder is
// picked.
void finish_in_folder(TarvApp& app, Cx& cx) {
  finish(app, cx);
  app.pick_folder(cx);
}

// A measure of width that needs no font: letters of scripts without blanks are wide.
float units(std::string_view text) {
  float sum = 0;
  for (std::size_t i = 0; i < text.size(); i++) {
    const auto byte = static_cast<unsigned char>(text[i]);
    // Bytes of the form 10xxxxxx continue a UTF-8 character and are skipped, so a character counts
    // once, by its first byte. First bytes from 0xe3 on belong to U+3000 and above and count 1.8:
    // "né" measures 2, two Chinese characters 3.6.
    if ((byte & 0xc0) != 0x80) sum += byte >= 0xe3 ? 1.8F : 1;
  }
  return sum;
}

// Broken at the blank that leaves the shortest line.
std::vector<std::string> headline_lines(const std::string& text) {
  // The value npos means that no blank has been found yet, so the first one is taken whatever its
  // length.
  std::size_t best = text.npos;
  float shortest = 0;
  for (std::size_t at = text.find(' '); at != text.npos; at = text.find(' ', at + 1)) {
    const float longer = std::max(units(text.substr(0, at)), units(text.substr(at + 1)));
    // "Let’s make something good" gives longer parts of 19, 14 and 20 at its three blanks, so it
    // breaks into "Let’s make" and "something good". On a tie the earlier blank stays.
    if (best != text.npos && longer >= shortest) continue;
    best = at;
    shortest = longer;
  }
  // Text without a blank stays in one line. Otherwise there are two, and the blank between them is
  // dropped.
  if (best == text.npos) return {text};
  return {text.substr(0, best), text.substr(best + 1)};
}

Element headline(const std::vector<std::string>& lines, Window& window, Color ink) {
  const auto [width, height] = window.size();
  // Starting at 8 keeps the divisor below from being zero when the lines are empty.
  float widest = 8;
  for (const std::string& line : lines) widest = std::max(widest, units(line));
  // Takes a unit as 0.56 of the font size, so that the longest line fills at most 88% of the
  // width, with two more limits from the window. At 1200 by 800 and 14 units the three are about
  // 135, 142 and 160, so 135 is used. The floor of 36 wins over them in a small window, where a
  // long line may then be wider than that.
  const float size =
      std::max(36.0F, std::min({0.88F * width / (0.56F * widest), 0.118F * width, 0.2F * height}));
  Box out;
  out.align(Align::center).font_family(Family::geometric).font_weight(800).font_size(size).color(ink);
  out.line_height(0.98F * size);
  for (const std::string& line : lines) out.child(headline_text(line, size).no_wrap());
  return out;
}

Element large(Element button) {
  return button.height(42).padding_x(20).font_size(14.5F);
}

Element features(Color ink) {
  Box out;
  out.gap(9).padding({6, 0, 0, 0});
  for (const auto& [name, label] :
       {std::pair("plug", "60 model providers"), std::pair("panel", "See every change")})
    out.child(Box()
                  .row()
                  .gap(10)
                  .align(Align::center)
                  .font_size(14)
                  .font_weight(500)
                  .color(ink.with_alpha(0.88F))
                  .child(icon(name, 18, ink).fixed())
                  .child(Text(tr(label)).no_wrap()));
  return out;
}

Element cover(Window& window, Cx& cx) {
  const auto [width, height] = window.size();
  const Color ink = ink_of(theme_of(cx));
  const float side = side_of(width), size = std::min(0.5F * width, 0.7F * height);
  Box out;
  out.absolute().inset(0, 0, 0, 0);
  out.child(rising("ob-t-0",
                   Box()
                       .absolute()
                       .inset(0.095F * height, side, {}, side)
                       .child(headline(headline_lines(tr("Let’s make something good")), window, ink)),
                   0));
  // The three parts of the screen fade in 40 ms apart: the headline, the figure, then the row at
  // the bottom.
  out.child(rising("ob-v-0",
                   character({.id = "ob-tarv",
                              .key = "tarv-wave",
                              .x = width / 2,
                              .y = 0.9F * height,
                              .size = size,
                              .then = "tarv-idle"},
                             window),
                   40));
  Box text;
  text.width(0.21F * width).gap(9).font_size(17).line_height(25).font_weight(600).color(ink);
  text.child(tr("Tarv plans, builds and checks the work with you."));
  // The column is 21% of the width, just 210 at 1000, and the labels of the features don't wrap,
  // so they wait for a larger window.
  if (width > 1000 && height > 640) text.child(features(ink));
  Box buttons;
  buttons.align(Align::end).gap(10);
  buttons.child(
      large(button("ob-start", tr("Set up Tarv"), true, cx)).on_click(cx.listener([](TarvApp& app, Cx& cx) {
        go_to_step(app, 1, cx);
      })));
  buttons.child(large(button("ob-cover-later", tr("Set up later"), false, cx)).on_click(cx.listener(finish)));
  Box bottom;
  // There is no top inset, so the row hangs from the bottom and grows upwards with its text.
  bottom.absolute().row().inset({}, side, 0.06F * height, side).align(Align::end).justify(Justify::between);
  return out.child(rising("ob-b-0", bottom.child(text).child(buttons), 80));
}

Element ready(Window& window, Cx& cx) {
  const auto [width, height] = window.size();
  const Color ink = ink_of(theme_of(cx));
  const float side = side_of(width), base = std::min(0.24F * width, 0.4F * height);
  Box out;
  out.absolute().inset(0, 0, 0, 0);
  out.child(rising("ob-t-4",
                   Box()
                       .absolute()
                       .inset(0.13F * height, side, {}, side)
                       .gap(0.035F * height)
                       .align(Align::center)
                       .child(headline({tr("Ready to build")}, window, ink))
                       .child(Box()
                                  .font_size(18)
                                  .line_height(26)
                                  .font_weight(500)
                                  .color(ink.with_alpha(0.88F))
                                  .child(tr("Open a folder and tell Tarv what you want."))),
                   0));
  // The place is given in parts of the window, x of its width and lift of its height, and factor
  // scales the common size base.
  struct Mate {
    const char* role;
    float x, lift, factor;
  };
  // Pairs mirrored about the middle, from the outside in. The outer ones are smaller and higher,
  // as if further back, and come first so that the inner ones overlap them. At 1200 by 800 base is
  // 288, so the scout is about 253 in size and stands at y = 640.
  constexpr std::array<Mate, 6> crew{{{"scout", 0.1F, 0.03F, 0.88F},
                                      {"writer", 0.9F, 0.03F, 0.88F},
                                      {"tester", 0.215F, 0.015F, 0.94F},
                                      {"maker", 0.785F, 0.015F, 0.94F},
                                      {"critic", 0.33F, 0, 1},
                                      {"keeper", 0.67F, 0, 1}}};
  Box crowd;
  crowd.absolute().inset(0, 0, 0, 0);
  for (const Mate& mate : crew)
    crowd.child(character({.id = std::string("ob-end-") + mate.role,
                           .key = std::string(mate.role) + "-idle",
                           .x = mate.x * width,
                           .y = (0.83F - mate.lift) * height,
                           .size = mate.factor * base,
                           .still = true},
                          window));
  // Added after the crew and placed a little lower, so it stands in front of them.
  crowd.child(character({.id = "ob-tarv",
                         .key = "tarv-happy",
                         .x = width / 2,
                         .y = 0.86F * height,
                         .size = std::min(0.36F * width, 0.56F * height)},
                        window));
  out.child(rising("ob-v-4", crowd, 40));
  Box buttons;
  buttons.absolute().row().inset({}, side, 26, side).gap(10).justify(Justify::center);
  buttons.child(
      large(button("ob-open", tr("Open folder"), true, cx)).on_click(cx.listener(finish_in_folder)));
  // Shares its id with "Set up later" on the cover. The two screens aren't shown together, and
  // both buttons call finish.
  buttons.child(
      large(button("ob-cover-later", tr("Start building"), false, cx)).on_click(cx.listener(finish)));
  return out.child(rising("ob-b-4", buttons, 80));
}

// One bar for each question; the cover and the last screen have none. At step 2 the widths are 22,
// 44 and 22, and the third bar is faint. The padding makes the target 29 high around a bar of 5,
// and a click may jump forwards as well as back.
Element rail(int step, Color ink, Cx& cx) {
  Box out;
  out.row();
  for (int i = 1; i < last_step; i++)
    out.child(Box(Id("ob-rail", static_cast<std::size_t>(i)))
                  .padding({12, 3, 12, 3})
                  .cursor(Cursor::pointer)
                  .on_click(cx.listener([i](TarvApp& app, Cx& cx) { go_to_step(app, i, cx); }))
                  .child(Box()
                             .width(i == step ? 44 : 22)
                             .height(5)
                             .pill()
                             .fill(ink.with_alpha(i <= step ? 1 : 0.28F))));
  return out;
}

// The step has to be 1, 2 or 3, as it indexes the questions without a check. onboarding sees to
// that by sending 0 and last_step to the other screens.
Element steps(const TarvApp& app, int step, Window& window, Cx& cx) {
  static constexpr std::array<std::pair<const char*, const char*>, 3> questions{
      {{"Pick your model", "Use an account you already have. You can add more later."},
       {"Make it look right", "Click a theme to try it on."},
       {"What do you make?", "Saved only on this computer."}}};
  const auto [width, height] = window.size();
  const Theme& theme = theme_of(cx);
  const Color ink = ink_of(theme);
  const bool wide = width >= 1000;
  // From 1000 on the text keeps to the left and leaves room for a figure; below that it takes the
  // width between the margins. A width of 1200 gives 672 - 66 = 606, a width of 900 gives 900 - 99
  // = 801.
  const float side = side_of(width), room = wide ? 0.56F * width - side : width - 2 * side;
  const std::string number = std::to_string(step);
  Box out;
  out.absolute().inset(0, 0, 0, 0);
  // A veil in the ground colour keeps the text readable over the backdrop. In a wide window it
  // fades out towards the figure; in a narrow one the text runs all the way across, so it stays at
  // 0.6. It is added first, to lie under the rest.
  Fill scrim = gradient_right(theme.bg.with_alpha(0.74F), theme.bg.with_alpha(wide ? 0 : 0.6F),
                              wide ? 0.45F : 0.8F, 1);
  out.child(Box().absolute().inset(0, {}, 0, 0).width(wide ? 0.72F * width : width).fill(scrim));
  if (step == 1 && wide)
    out.child(rising("ob-st-1",
                     character({.id = "ob-buddy",
                                .key = has_provider(app) ? "tarv-happy" : "tarv-idle",
                                .x = 0.79F * width,
                                .y = 0.83F * height,
                                .size = std::min(0.68F * height, 1.12F * 0.38F * width)},
                               window),
                     50));
  if (step == 2 && wide) out.child(rising("ob-st-2", looks_preview(window, cx), 50));
  // Unlike the figures of the first two steps, these are the choices themselves, so they are shown
  // at any width.
  if (step == 3) out.child(rising("ob-st-3", role_cards(window, cx), 50));

  const auto& [title, subtitle] = questions[static_cast<std::size_t>(step - 1)];
  const float size = std::clamp(0.046F * width, 36.0F, 62.0F);
  Box question;
  question.fixed().padding({0, 0, 20, 0}).gap(5).color(ink);
  question.child(Box()
                     .font_family(Family::geometric)
                     .font_weight(800)
                     .font_size(size)
                     .line_height(1.16F * size)
                     .child(headline_text(tr(title), size)));
  question.child(
      Box().font_size(16).line_height(23).font_weight(500).color(ink.with_alpha(0.84F)).child(tr(subtitle)));
  if (step == 3) question.child(notify_row(cx));
  Box column;
  // In steps 1 and 2 the column ends 84 above the bottom, clear of the bar, which gives the
  // scrolling box a height to scroll within. Step 3 has no such box, so its column is as high as
  // its content.
  column.absolute().inset(60, {}, step == 3 ? Length() : Length(84), side).width(room);
  // The number in the id makes the question of each step a new element to the animation, so it
  // fades in again.
  column.child(rising("ob-q-" + number, question, 0));
  if (step < 3) {
    Element content =
        step == 1 ? provider_step(app, room > 560 ? 3 : 2, height > 700, cx) : looks_step(app, cx);
    column.child(Box("ob-scroll").fill_rest().scroll_y().child(rising("ob-c-" + number, content, 40)));
  }
  out.child(column);

  // Without a provider the step can still be left: the button does the same but says "Skip for
  // now" and isn't drawn as the main one.
  const bool skips = step == 1 && !has_provider(app);
  const auto move = [&](int to) {
    return cx.listener([to](TarvApp& app, Cx& cx) { go_to_step(app, to, cx); });
  };
  Box bar;
  bar.absolute().row().inset({}, side, 24, side).align(Align::center);
  Element back = icon_button("ob-back", "arrow-left", 16, cx).size(40).pill().fill(theme.overlay_1);
  Element next = large(button("ob-next", tr(skips ? "Skip for now" : "Continue"), !skips, cx));
  // Back from step 1 leads to the cover. The boxes on both sides of the rail share the free width
  // equally, which keeps the rail in the middle though the buttons differ in size.
  bar.child(Box().row().fill_rest().child(back.on_click(move(step - 1))));
  bar.child(rail(step, ink, cx));
  bar.child(Box().row().fill_rest().justify(Justify::end).child(next.on_click(move(step + 1))));
  return out.child(bar);
}

}  // namespace

// The margin to the left and right: 66 at a width of 1200, 32 below about 582 and 90 above about
// 1636.
float side_of(float width) {
  return std::clamp(0.055F * width, 32.0F, 90.0F);
}

// Dark themes get full white instead of their own text colour.
Color ink_of(const Theme& theme) {
  return theme.is_dark() ? Color{0, 0, 1, 1} : theme.text;
}

// An entry that is in the settings but isn't ready doesn't count.
bool has_provider(const TarvApp& app) {
  return std::ranges::any_of(app.settings.providers.entries, &config::ProviderEntry::ready);
}

// The clamp lets callers pass the step plus or minus one without a check. An open key form and a
// notice belong to the step that is left, so both are cleared and don't turn up on the way back.
void go_to_step(TarvApp& app, int step, Cx& cx) {
  app.settings.onboarding.step = std::clamp(step, 0, last_step);
  app.settings.key_for = std::nullopt;
  app.settings.notice = std::nullopt;
  app.refresh_providers(cx);
  cx.notify();
}

// The point x, y is where the figure stands: the middle across, and 85% of the way down its box.
// With size 200 at 600, 500 the box starts at 500, 330 and reaches 30 below y.
Element character(const Stand& stand, Window& window) {
  return Box()
      .absolute()
      .inset(stand.y - 0.85F * stand.size, {}, {}, stand.x - stand.size / 2)
      .size(stand.size)
      .child(Sprite(
          {.id = stand.id, .key = stand.key, .size = stand.size, .then = stand.then, .still = stand.still},
          window));
}

// The fade changes opacity alone, so the layout is final from the start. With reduced motion the
// element comes back as it is, without id or delay.
Element rising(const std::string& id, Element element, double delay_ms) {
  if (db::preferences().flag("reduced_motion", false)) return element;
  return Animated(std::move(element), {.id = id,
                                       .duration = 260,
                                       .easing = anim::ease_out_5,
                                       .step = [](Element& self, float t) { self.opacity(t); },
                                       .delay = delay_ms});
}

// An empty step shows the cover, so whether the first run is due has to be settled before this is
// called.
Element onboarding(TarvApp& app, Window& window, Cx& cx) {
  const int step = app.settings.onboarding.step.value_or(0);
  Box out("onboarding");
  out.full_size().fill(theme_of(cx).bg).color(theme_of(cx).text).focus_handle(app.window.root_focus);
  if (db::preferences().flag("dither_backdrop", true)) out.child(sky(app, window, cx));
  out.child(step == 0           ? cover(window, cx)
            : step == last_step ? ready(window, cx)
                                : steps(app, step, window, cx));
  // Added after the screens so that it lies over them, and it ends short of the window buttons. It
  // is 44 high, and the column of the steps starts at 60, below it.
  out.child(window_drag_region("ob-drag").absolute().inset(0, window_buttons_width, {}, 0).height(44));
  return out.child(window_buttons(cx));
}

}  // namespace tarv::views
