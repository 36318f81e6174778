// Themes, colours and the window's looks.
#include "engine/base/files/durable.h"
#include "engine/base/files/files.h"
#include "native/paths.h"
#include "src/config/files.h"
#include "src/ui/theme_choice.h"
#include "src/views/settings/rows.h"

namespace tarv::views {

using namespace ui;
using app::TarvApp;
using i18n::tr;

namespace {

// Six lower-case digits, padded with zeros and without the leading "#": 0xff becomes "0000ff". The
// color must fit in 24 bits, or more digits come out.
std::string hex(std::uint32_t color) {
  return fmt::format("{:06x}", color);
}

// The color mode chips, the theme cards, a custom color and the reset all change the theme through
// here.
void apply(const std::string& id, Cx& cx) {
  theme::apply_theme_choice(id, db::preferences(), cx.app());
}

// Three chips for the color mode, drawn from the same saved theme choice that the cards use.
Element mode_choice(Cx& cx) {
  const std::string chosen = theme::theme_choice(db::preferences());
  Elements chips;
  for (const auto& [id, label] :
       {std::pair("system", "System"), std::pair("light", "Light"), std::pair("dark", "Dark")}) {
    // A choice can also be the id of a card or "custom". Those match no chip by name, so Dark is
    // marked for anything but "system" and "light", and exactly one chip is selected.
    const bool selected =
        chosen == id || (std::string_view(id) == "dark" && chosen != "system" && chosen != "light");
    // The listener keeps a pointer to a string literal, which lasts as long as the program.
    chips.push_back(
        chip(std::string("mode-") + id, tr(label), selected, cx).on_click(cx.listener([id](TarvApp&, Cx& cx) {
          apply(id, cx);
        })));
  }
  return side_by_side(std::move(chips), 2);
}

// A small window in the theme's own colours.
Element theme_card(const theme::ThemeDef& def, bool chosen, Cx& cx) {
  // Two palettes are in play: the theme in force colors the frame and its hover, while the palette
  // built from def colors the picture inside.
  const Theme& theme = theme_of(cx);
  const Theme own = theme::build_palette(def);
  const auto bar = [](float width, float height, Color color) {
    return Box().width(width).height(height).fixed().corner_radius(2).fill(color);
  };
  Box preview;
  preview.row().height(70).corner_radius(9).fill(own.bg).clip();
  // The narrow strip stands for the sidebar, with two bars for its rows.
  preview.child(Box()
                    .width(30)
                    .fixed()
                    .padding(7)
                    .gap(4)
                    .fill(own.sidebar)
                    .child(bar(16, 3, own.text_5))
                    .child(bar(12, 3, own.text_5)));
  // The wide part stands for a chat: a strong and a faint line of text, then an input box with a
  // dot in the accent color.
  preview.child(Box()
                    .fill_rest()
                    .padding(7)
                    .gap(5)
                    .child(bar(46, 4, own.text))
                    .child(bar(34, 4, own.text_4))
                    .child(Box()
                               .height(15)
                               .fixed()
                               .padding(3)
                               .corner_radius(5)
                               .fill(own.surface_2)
                               .child(Box().size(9).fixed().pill().fill(own.accent_2))));
  // A chosen card already has the hover fill, so it looks the same under the pointer. The heavier
  // label marks it too.
  return Box(std::string("tc-") + def.id)
      .width(137)
      .fixed()
      .padding(6)
      .gap(8)
      .corner_radius(14)
      .cursor(Cursor::pointer)
      .fill(chosen ? theme.overlay_2 : theme.overlay_1)
      .hover_style({.fill = theme.overlay_2})
      .on_click(cx.listener([id = def.id](TarvApp&, Cx& cx) { apply(id, cx); }))
      .child(preview)
      .child(
          Box().padding({0, 4, 2, 4}).font_size(12.5F).font_weight(chosen ? 600 : 400).child(tr(def.label)));
}

// Gives the color of one dot in the picker's grid. Rows 0 to 6 go from light to dark with the hue
// changing by column; row 7 is a run of greys. The row must be 0 to 7 and the column 0 to 11, as
// larger values would index past the arrays.
std::uint32_t swatch(int row, int column) {
  constexpr std::array<float, 7> lightness{0.92F, 0.82F, 0.68F, 0.55F, 0.42F, 0.28F, 0.14F};
  const auto channel = [](float value) {
    // Rounds to the nearest step and clamps, so that a small float error cannot spill into the
    // neighboring channel when the three are joined.
    return static_cast<std::uint32_t>(std::clamp(std::round(value * 255), 0.0F, 255.0F));
  };
  // Multiplying by 0x010101 copies one byte into all three channels. Column 0 is black and column
  // 11 white; column 5 gives 5 / 11 * 255, rounded to 116, so 0x747474.
  if (row == 7) return channel(static_cast<float>(column) / 11) * 0x010101;
  // The lightest and the darkest row use a lower saturation than the five between them.
  const float l = lightness[static_cast<std::size_t>(row)], s = row == 0 || row == 6 ? 0.55F : 0.72F;
  // The usual step from HSL to RGB: c is the spread between the strongest and weakest channel, h
  // counts sixths of the color circle, and m lifts all channels to the wanted lightness. Two
  // columns make one sixth, so a column is 30 degrees of hue.
  const float c = (1 - std::abs(2 * l - 1)) * s, h = static_cast<float>(column) / 2, m = l - c / 2;
  // The middle channel rises and falls between 0 and c along the circle: 0 at h = 0, half of c at
  // h = 0.5, all of c at h = 1.
  const float x = c * (1 - std::abs(std::fmod(h, 2.0F) - 1));
  const std::array<std::array<float, 3>, 6> sides{
      {{c, x, 0}, {x, c, 0}, {0, c, x}, {0, x, c}, {x, 0, c}, {c, 0, x}}};
  // The whole part of h selects which channel leads. Row 3, column 0 has c = 0.648, x = 0 and m =
  // 0.226, so red is 0.874 and the others 0.226, which gives 0xdf3a3a.
  const auto& [r, g, b] = sides[static_cast<std::size_t>(h)];
  return channel(r + m) << 16 | channel(g + m) << 8 | channel(b + m);
}

// The accent belongs to any theme; another background or text makes one of the user's own.
void pick(TarvApp& app, const std::string& key, std::uint32_t color, Cx& cx) {
  // Used by the dots and by the typed color alike. The key is "accent", "bg" or "text"; in the
  // assignment below, anything that is not "bg" or "text" counts as the accent.
  Preferences& preferences = db::preferences();
  const std::string chosen = theme::theme_choice(preferences);
  // Here the theme choice stays as it is and just the accent is stored beside it. Once the choice
  // is "custom", the accent is saved with the other two colors instead.
  if (key == "accent" && chosen != "custom") {
    app.tell_setting(db::set_pref("accent", hex(color)), "", cx);
    return theme::apply_theme(preferences, cx.app());
  }
  constexpr float middle = 0.35F;
  // Starts from the colors in force, so the two that were not picked carry over into the custom
  // theme.
  theme::BaseColors colors = theme::current_colors(preferences, cx.app().platform().is_dark());
  // Measured before the assignment on the next line, because afterwards the old background is
  // gone.
  const bool was_light = theme::relative_luminance(colors.bg) >= middle;
  (key == "bg" ? colors.bg : key == "text" ? colors.text : colors.accent) = color;
  const bool is_light = theme::relative_luminance(colors.bg) >= middle;
  // The text is replaced only when the new background crosses the middle. Going from black to
  // white sets 0x1b1a18; going from one dark background to another keeps the user's text color.
  if (key == "bg" && is_light != was_light) colors.text = is_light ? 0x1b1a18 : 0xeceae6;
  // Saved before the switch, because apply passes on the id "custom" and not the colors
  // themselves.
  theme::save_custom_theme(colors, preferences);
  apply("custom", cx);
}

// A grid of 8 by 12 dots with a field for a typed color below. Both ways end in pick with the same
// key.
Element picker(const TarvApp& app, const std::string& key, std::uint32_t current, Cx& cx) {
  Box out;
  out.gap(5).padding({2, 0, 12, 0});
  for (int row = 0; row < 8; row++) {
    Box line;
    line.row().gap(5);
    for (int column = 0; column < 12; column++) {
      const std::uint32_t color = swatch(row, column);
      // Key and color together form the id, so the same color in the picker of another key gets a
      // different one.
      Box dot("pk-" + key + "-" + hex(color));
      dot.size(22)
          .fixed()
          .pill()
          .center()
          .cursor(Cursor::pointer)
          .fill(rgb(color))
          .hover_style({.opacity = 0.85F});
      dot.on_click(cx.listener([key, color](TarvApp& app, Cx& cx) { pick(app, key, color, cx); }));
      // The mark is white on a dark dot and black on a light one, so that it can be seen on
      // either. If the current color came from the hex field, it may match no dot and no mark is
      // shown.
      if (color == current)
        dot.child(Box().size(8.8F).pill().fill(rgb(theme::relative_luminance(color) < 0.35F ? 0xffffff : 0)));
      line.child(dot);
    }
    out.child(line);
  }
  // The field is read at the click, not when the page is drawn. Text that does not parse is
  // reported, and the colors stay as they were.
  const auto typed = [key](TarvApp& app, Cx& cx) {
    const auto color = theme::parse_hex_color(app.settings.hex.read().content());
    if (!color) return app.tell_setting(told("Use a hex color like #4f8cff"), "", cx);
    pick(app, key, *color, cx);
  };
  return out.child(
      Box()
          .row()
          .gap(8)
          .padding({12, 0, 0, 0})
          .align(Align::center)
          .child(text_field(app.settings.hex, cx).width(160).fixed())
          .child(button("pk-apply", tr("Use this color"), false, cx).on_click(cx.listener(typed)))
          .child(Box().font_size(12).color(theme_of(cx).text_4).child(tr("Hex, like #4f8cff"))));
}

// A title with a pill that shows the color, and below it the picker while this row is the open
// one.
Element color_row(const TarvApp& app, const char* key, const char* title, std::uint32_t color, Cx& cx) {
  const Theme& theme = theme_of(cx);
  // One field names the open row, so opening another row closes this one.
  const bool open = app.settings.open_color == key;
  const std::string shown = "#" + hex(color);
  const auto toggle = [key, shown](TarvApp& app, Cx& cx) {
    std::optional<std::string>& now = app.settings.open_color;
    // A click on the open row closes it; a click on any other row moves the opening there.
    now = now == key ? std::nullopt : std::optional<std::string>(key);
    // All three rows share one hex field. Setting it to this row's color keeps the text of another
    // row from being applied here by mistake.
    app.settings.hex.update(cx,
                            [&](TextInput& input, const TextInput::Cx& cx) { input.set_text(shown, cx); });
    cx.notify();
  };
  Element pill = Box(std::string("cr-") + key)
                     .row()
                     .height(30)
                     .fixed()
                     .padding({0, 10, 0, 5})
                     .gap(8)
                     .align(Align::center)
                     .pill()
                     .cursor(Cursor::pointer)
                     .fill(open ? theme.overlay_2 : theme.overlay_1)
                     .hover_style({.fill = theme.overlay_2})
                     .on_click(cx.listener(toggle))
                     .child(Box().size(20).fixed().pill().fill(rgb(color)))
                     .child(Box().font_size(12.5F).color(theme.text_2).child(shown));
  Box out;
  out.child(control_row({tr(title)}, pill, cx));
  if (open) out.child(picker(app, key, color, cx));
  return out;
}

// A copy of ours, so that the picture stays when the user tidies up.
Outcome<std::string> keep_picture(const std::string& path) {
  // Returns the path of the copy, or an error worded for the user. It works on files alone and
  // touches no app state, so it can run in the background.
  const std::string name(paths::name(path));
  const std::size_t dot = name.rfind('.');
  // "Photo.JPG" gives "jpg". A name without a dot, or with its last dot at the front as in ".png",
  // gives an empty ending and is turned away below.
  const std::string ending = dot == 0 || dot == name.npos ? "" : text::lowered(name.substr(dot + 1));
  if (!text::isOneOf(ending, {"png", "jpg", "jpeg", "gif", "webp", "bmp"}))
    return told("Choose a PNG, JPEG, WebP or GIF image");
  const std::string folder = config::home_path("backgrounds"), target = paths::join({folder, name});
  // The picture already is our copy, so there is nothing to read or write.
  if (paths::resolve({path}) == target) return target;
  const auto made = fs::makePathRecursive(folder);
  // If making the folder failed, its error is passed along, so that one test below covers both
  // steps.
  const auto opened = made ? fs::openDir(fs::here, folder) : fail(made.error());
  if (!opened) return told(opened.error());
  const auto bytes = fs::readFile(fs::here, path);
  if (!bytes) return told(bytes.error());
  // The copy keeps the picture's file name, so two pictures of the same name from different
  // folders share one target.
  const auto written = durable::writeFileAtomic(*opened, name, *bytes);
  if (!written) return told(written.error());
  return target;
}

// Stores the value first, because apply_theme works from the preferences. The Remove button passes
// an empty value.
void set_background(TarvApp& app, json::Value path, Cx& cx) {
  app.tell_setting(db::set_pref("bg_image", std::move(path)), "", cx);
  theme::apply_theme(db::preferences(), cx.app());
}

// Three steps that each come later than the one before: the system's dialog, the copying in the
// background, and the setting. The view is held weakly in between, since it may be gone by then.
void choose_background(TarvApp&, Cx& cx) {
  const auto take = [&app = cx.app(), weak = cx.weak()](const std::vector<std::string>& paths) {
    // No path was chosen, so the present picture stays.
    if (paths.empty()) return;
    start_task(app, [&app, weak, path = paths[0]]() -> Task<> {
      // Holds its own copy of the path, because it runs apart from the dialog's callback and its
      // list.
      const auto keep = [path] { return keep_picture(path); };
      const Outcome<std::string> kept = co_await run_in_background(app, keep);
      // The result is taken back to the view here, as settings are not to be changed from the
      // background work. A failed copy is reported and leaves the old picture set.
      weak.update(app, [&](TarvApp& self, Cx& cx) {
        if (!kept) return self.tell_setting(told(kept.error()), "", cx);
        set_background(self, *kept, cx);
      });
    }).detach();
  };
  cx.app().platform().ask_paths({.prompt = tr("Choose")}, take);
}

// Closes the open picker too, since its field would still show a color from before the reset.
void reset(TarvApp& app, Cx& cx) {
  app.settings.open_color = std::nullopt;
  // An empty value is written for each key and the results are not looked at, so one failed write
  // does not stop the rest.
  for (const char* key : {"accent", "custom_theme", "bg_image", "blur", "companion_alpha", "idle_pixel",
                          "use_account_name", "dither_backdrop", "show_task_title", "rounded_canvas"})
    (void)db::set_pref(key, {});
  // Comes after the loop, so that the theme is applied without the old accent and picture. The
  // theme choice is not among the keys above; this call sets it to "dark".
  apply("dark", cx);
  cx.notify();
}

}  // namespace

// Reads everything from the preferences at each call, so the page shows what is saved and not a
// state of its own.
Elements appearance_page(TarvApp& app, Cx& cx) {
  const Preferences& preferences = db::preferences();
  const std::string chosen = theme::theme_choice(preferences);
  Box cards;
  cards.row().wrap().gap(10).padding({6, 0, 16, 0});
  for (const theme::ThemeDef& def : theme::themes) cards.child(theme_card(def, chosen == def.id, cx));
  // The colors in force depend on the system's dark setting as well, which is why it is passed in.
  const theme::BaseColors colors = theme::current_colors(preferences, cx.app().platform().is_dark());
  const std::optional<std::string> picture = theme::background_image(preferences);
  // The same button picks the first picture and replaces a later one; just its label differs.
  // Remove is added when a picture is set.
  Elements picture_buttons{button("bgimg-pick", tr(picture ? "Change" : "Choose image"), false, cx)
                               .on_click(cx.listener(choose_background))};
  if (picture)
    picture_buttons.push_back(
        button("bgimg-remove", tr("Remove"), false, cx).on_click(cx.listener([](TarvApp& app, Cx& cx) {
          set_background(app, {}, cx);
        })));
  return {
      page_heading("Appearance", "Themes, colors, and window layout.", cx),
      section("Theme",
              {control_row({tr("Color mode"), tr("Choose light, dark, or match your system")},
                           mode_choice(cx), cx),
               cards},
              cx),
      section("Colors",
              {color_row(app, "accent", "Main color", colors.accent, cx),
               color_row(app, "bg", "Background", colors.bg, cx),
               color_row(app, "text", "Text", colors.text, cx)},
              cx),
      section("Background image",
              {control_row({tr("Picture behind your chats"),
                            picture ? std::string(paths::name(*picture)) : tr("None")},
                           side_by_side(std::move(picture_buttons)), cx)},
              cx),
      section(
          "Window",
          {switch_row({tr("Show new task title"), tr("What shall we work on?")}, "task-title",
                      "show_task_title", true, cx),
           switch_row(
               {tr("Use my name"), tr("Occasionally greet me by my local account name when memory is on")},
               "greeting-name", "use_account_name", false, cx),
           switch_row({tr("ASCII horizon"), tr("Move the pointer over the letters or click for a ripple")},
                      "dither-bg", "dither_backdrop", true, cx),
           switch_row({tr("Horizon motion"), tr("Let the characters shimmer and react to your pointer")},
                      "idle-pixel", "idle_pixel", true, cx)},
          cx),
      Box()
          .row()
          .gap(12)
          .align(Align::center)
          .child(button("appearance-reset", tr("Reset appearance"), false, cx).on_click(cx.listener(reset)))
          .child(Box().font_size(12.5F).color(theme_of(cx).text_4).child(tr("Restore default colors")))};
}

}  // namespace tarv::views
