/*
 * Builds a page of three columns that shows the toolkit's widgets in many states. The view is
 * rendered from its members: a handler changes a member and notifies, and the next render builds
 * the elements anew from the changed value. Choosing a theme also replaces the application's
 * global palette, from which the sections take their colours. The element ids are relied on from
 * outside, since the program that draws pictures clicks and hovers by them.
 */
#include "tests/ui/gallery_view.h"

#include "src/ui/effort_slider.h"
#include "src/ui/painter.h"
#include "src/ui/theme.h"
#include "src/ui/widgets.h"

namespace tarv::ui::gallery {

namespace {

// Computes a picture of 320 by 200 pixels in code, so that the page needs no image file for it.
std::shared_ptr<const RenderImage> sunset() {
  auto image = std::make_shared<RenderImage>(RenderImage{320, 200, std::vector<std::uint32_t>(320 * 200)});
  for (int y = 0; y < 200; y++) {
    for (int x = 0; x < 320; x++) {
      const float dx = static_cast<float>(x) - 210, dy = static_cast<float>(y) - 110,
                  t = static_cast<float>(y) / 200;
      // A disc of radius 40 around (210, 110), as 40 * 40 is 1600.
      const bool sun = dx * dx + dy * dy < 1600;
      // The edge of the hill swings around row 140 by at most 18 + 8, so it stays between rows 114
      // and 166.
      const float hill =
          140 + 18 * std::sin(static_cast<float>(x) / 40) + 8 * std::sin(static_cast<float>(x) / 11);
      Color color{0.62F + 0.42F * t, 0.7F, 0.25F + 0.4F * t, 1};
      // Hue is a circle from 0 to 1. In row 190, t is 0.95 and the sum 1.019, which becomes 0.019.
      if (color.h >= 1) color.h -= 1;
      if (sun) color = rgb(0xFFE3A8);
      // Tested after the sun so that the hill hides its lower part: at column 210 the hill begins
      // near row 126, while the disc reaches down to row 150.
      if (static_cast<float>(y) > hill) color = rgb(0x1B1430);
      image->pixels[static_cast<std::size_t>(y * 320 + x)] = to_argb(color);
    }
  }
  return image;
}

Element line_of() {
  return Box().row().gap(8).align(Align::center);
}

}  // namespace

// The title is the first child; callers append their content to the element they get back.
Element card(const char* title, const App& app) {
  const Theme& theme = theme_of(app);
  Box out;
  out.padding(16).gap(12).corner_radius(16).fill(theme.surface_1).border(1, theme.overlay_1);
  out.child(Box().font_size(12).font_weight(600).color(theme.text_4).child(title));
  return out;
}

// The three inputs are entities of their own, so their text outlasts each render. The picture is
// computed once here and afterwards shared by pointer.
Entity<Gallery> Gallery::create(App& app) {
  return app.create<Gallery>([](Context<Gallery>& cx) {
    Gallery out;
    out.line = TextInput::create(cx, "Search tasks");
    out.notes = TextInput::create(cx, "Ask anything, / for commands", {.multiline = true});
    out.secret = TextInput::create(cx, "Paste passkey or bearer token", {.masked = true});
    out.picture_ = sunset();
    // Finds the entry to mark in the sidebar by comparing whole palettes, so the global palette
    // must be set before the view is made. If none matches, theme_ becomes the number of themes
    // and no entry is marked.
    const auto shown = std::ranges::find_if(
        theme::themes, [&](const auto& each) { return theme::build_palette(each) == theme_of(cx); });
    out.theme_ = static_cast<std::size_t>(shown - theme::themes.begin());
    return out;
  });
}

Element Gallery::sidebar(Context<Gallery>& cx) {
  const Theme& theme = theme_of(cx);
  Box out;
  out.width(230).fixed().padding(12).gap(2).fill(theme.sidebar);
  out.child(
      window_drag_region("title").height(34).padding_x(9).font_weight(600).font_size(15).child("Gallery"));
  out.child(section_caption("Themes", cx));
  // The index is part of the id ("theme-7") and is captured by value, because the click comes long
  // after the loop has ended.
  for (std::size_t i = 0; i < theme::themes.size(); i++) {
    out.child(menu_item(Id("theme", i), theme::themes[i].label, theme_ == i, cx)
                  .on_click(cx.listener([i](Gallery& self, Context<Gallery>& context) {
                    self.theme_ = i;
                    context.app().set_global(theme::build_palette(theme::themes[i]));
                  })));
  }
  out.child(section_caption("Working", cx));
  out.child(Box().padding_x(10).child(spinner_row("work-live", "Reading 14 files", cx)));
  return out;
}

// Takes the window besides the context because the slider and the tooltip need it. Each handler
// gets the view passed in as self instead of capturing this.
Element Gallery::controls(Window& window, Context<Gallery>& cx) {
  const Theme& theme = theme_of(cx);
  Element out = card("Controls", cx);
  out.child(line_of()
                .child(button("primary", "Send", true, cx)
                           .on_click(cx.listener([](Gallery& self, Context<Gallery>& context) {
                             self.clicks_++;
                             context.notify();
                           })))
                .child(button("secondary", "Cancel", false, cx).tooltip([&app = window.app()] {
                  return tooltip("Leaves everything as it was", app);
                }))
                .child(toggle_switch("switch", on_, cx)
                           .on_click(cx.listener([](Gallery& self, Context<Gallery>& context) {
                             self.on_ = !self.on_;
                             context.notify();
                           })))
                .child(toggle_switch("off", !on_, cx))
                .child(Box("clicks")
                           .color(theme.text_4)
                           .font_size(13)
                           .child("Sent " + std::to_string(clicks_) + " times")));
  // The slider keeps no choice for the page: on_change stores the value in effort_, and the next
  // render hands it back as current.
  out.child(EffortSlider({.levels = effort_slider::default_levels(),
                          .current = effort_,
                          .default_level = "medium",
                          .id = "gallery",
                          .on_change = cx.listener([](Gallery& self, const std::string& value, Window&,
                                                      Context<Gallery>& context) {
                            self.effort_ = value;
                            context.notify();
                          })},
                         window));
  // Holds the chip together with its menu, so that the menu's offset of 32 counts from the chip's
  // corner.
  Box anchor;
  anchor.child(dropdown_chip("chip-project", "website", menu_open_, cx)
                   .on_click(cx.listener([](Gallery& self, Context<Gallery>& context) {
                     self.menu_open_ = !self.menu_open_;
                     context.notify();
                   })));
  if (menu_open_) {
    Element menu = popover("menu", cx).width(210);
    menu.child(section_caption("Projects", cx));
    // The third name is wider than the menu's 210, to show how an entry deals with too little
    // room. The loop's bound of 3 must follow this list.
    const char* names[] = {"engine", "website", "a project whose name is far too long for its row"};
    for (std::size_t i = 0; i < 3; i++) {
      menu.child(menu_item(Id("project", i), names[i], item_ == i, cx)
                     .on_click(cx.listener([i](Gallery& self, Context<Gallery>& context) {
                       // Only moves the mark; the menu stays open until the chip is clicked again.
                       self.item_ = i;
                       context.notify();
                     })));
    }
    anchor.child(Anchored(Corner::top_left, entrance("menu-in", menu)).top(32).left(0));
  }
  out.child(line_of().child(anchor).child(dropdown_chip("chip-closed", "Ask first", false, cx)));
  // Makes room under the chips while the menu is open, so that it doesn't cover the text fields
  // below.
  out.child(Box().height(menu_open_ ? 116 : 0));
  out.child(text_field(line, cx));
  out.child(text_field(secret, cx));
  // The multi-line input is placed directly as a child view, with padding, corners and border
  // drawn here instead of by text_field.
  out.child(Box("composer")
                .padding(14)
                .corner_radius(18)
                .fill(theme.surface_4)
                .border(1, theme.overlay_1)
                .child(ChildView(notes)));
  return out;
}

Element Gallery::texts(App& app) const {
  const Theme& theme = theme_of(app);
  Element out = card("Texts", app);
  out.font_size(13.5F).line_height(22);
  out.child(Box().font_size(26).line_height(32).font_weight(700).child("Files stay safe"));
  out.child(
      "A good tool starts at once, stays small and shows what it does. This paragraph is long enough to wrap "
      "in its column, “with quotes” — and a dash, so that every line must find its own end.");
  out.child("Ελληνικά, Русский, Türkçe, Tiếng Việt, Français à l’œuvre");
  // Chinese and Japanese have no spaces to wrap at, so lines must break between characters; the
  // Korean sentence does have spaces.
  out.child("日本語の文章は単語の間に空白がありません。中文也是如此。한국어는 다릅니다.");
  // Runs from right to left with an English word inside that runs from left to right, so the order
  // on screen differs from the order in the string.
  out.child("مرحبا بالعالم، هذا سطر من اليمين إلى اليسار مع English داخله.");
  out.child("שלום עולם 123");
  out.child("हिन्दी में लिखा हुआ पाठ · ภาษาไทย");
  // Several of these emoji consist of more than one code point (joined, a flag pair, a skin tone)
  // and must stay one glyph each.
  out.child("Emoji: 👩‍💻 🚀 ✅ 🇨🇭 👍🏽 and text after them");
  // Aligned by baseline because the fonts differ, and the last also in size.
  out.child(Box()
                .row()
                .gap(14)
                .align(Align::baseline)
                .font_size(17)
                .child(Text("Script").font_family(Family::script))
                .child(Text("Serif").font_family(Family::serif))
                .child(Text("Geometric").font_family(Family::geometric).font_weight(800))
                .child(Text("Mono").font_family(Family::mono).font_size(14)));
  const bool dark = theme.is_dark();
  const std::string code = "const auto answer = compute(42);  // a comment";
  const Font mono{.family = Family::mono, .size = 12.5F};
  // Each run starts with its length, and the runs follow one another without gaps: 5 for "const",
  // 15 for " auto answer = ", 7 for "compute", then 1, 2, 2 and 14, together the 46 characters of
  // the code. A change to the text needs new lengths.
  out.child(Box()
                .padding({8, 12, 8, 12})
                .corner_radius(10)
                .fill(theme.surface_3)
                .child(StyledText(code, {{5, mono, rgb(dark ? 0xC792EA : 0x7C3AAD)},
                                         {15, mono, theme.text_2},
                                         {7, mono, rgb(dark ? 0x82AAFF : 0x1D4FBF)},
                                         {1, mono, theme.text_4},
                                         {2, mono, rgb(dark ? 0xF78C6C : 0xA8400F)},
                                         {2, mono, theme.text_4},
                                         {14, mono, theme.text_4}})));
  // Lengths again: 4 + 2 + 6 + 2 + 10 + 5 + 6 + 6 = 41, the whole sentence. The bold run brings
  // its own font and therefore repeats the card's size of 13.5.
  out.child(StyledText("Bold, struck, underlined and marked words", {{4, Font{.weight = 700, .size = 13.5F}},
                                                                     {2},
                                                                     {6, {}, {}, {}, false, true},
                                                                     {2},
                                                                     {10, {}, {}, {}, true},
                                                                     {5},
                                                                     {6, {}, {}, theme.accent_soft},
                                                                     {6}}));
  out.child(Box().one_line().child(
      "One line that is much too long for its column ends in three dots, wherever the column ends"));
  return out;
}

Element Gallery::pictures(App& app) const {
  const Theme& theme = theme_of(app);
  Element out = card("Pictures and paths", app);
  // One picture in three frames. To cover a square of 90 it is scaled to 144 by 90 and cropped at
  // the sides; to be contained in it, it shrinks to 90 by 56.25 and leaves space.
  out.child(Box()
                .row()
                .gap(10)
                .child(Image(picture_, Fit::cover).height(90).fill_rest().corner_radius(12))
                .child(Image(picture_, Fit::cover).size(90).fixed().pill())
                .child(Image(picture_, Fit::contain).size(90).fixed().corner_radius(8)));
  Box icons;
  icons.row().wrap().gap(12);
  for (const char* name :
       {"agent", "search", "settings", "folder", "file-edit", "terminal", "branch", "chat", "send", "stop",
        "play", "trash", "shield", "sliders", "globe", "bell", "task-run", "usage"}) {
    icons.child(icon(name, 18, theme.text_2));
  }
  icons.child(Animated(
      Icon("retry", 18, theme.accent_2),
      {.id = "turn", .duration = 900, .repeat = true, .step = [](Element& e, float t) { e.turn(t); }}));
  out.child(icons);
  // The drawing function runs after this method has returned, so it holds a copy of the theme. The
  // wave fades out to the right: its height is 18 at the start, 9 in the middle and 0 at the end,
  // which fits the canvas height of 44.
  out.child(Canvas({}, [theme](Rect r, Painter& painter, Window&) {
              std::vector<Point> wave;
              for (int i = 0; i <= 60; i++) {
                const float t = static_cast<float>(i) / 60;
                wave.push_back({r.x + t * r.width, r.y + r.height / 2 - std::sin(t * 18) * 18 * (1 - t)});
              }
              painter.path({wave}, theme.accent_2, 2);
            }).height(44));
  out.child(Box().height(14).pill().fill(gradient_right(rgb(0xFB5486), rgb(0x58A6FF))));
  return out;
}

Element Gallery::rows(App& app) const {
  const Theme& theme = theme_of(app);
  Element out = card("Ten thousand rows", app).fill_rest();
  // The list asks for a range of rows when it needs them, so the ten thousand elements never have
  // to be built together.
  out.child(
      RowList("rows", 10000, [theme](std::size_t first, std::size_t count, Window&) {
        std::vector<Element> out_rows;
        // Ids and texts come from the index in the whole list, not in the range, so a row keeps
        // its identity while scrolling. Row 100 is "row-100" and shows "+3", as 100 % 97 is 3.
        for (std::size_t i = first; i < first + count; i++) {
          out_rows.push_back(
              Box(Id("row", i))
                  .row()
                  .height(28)
                  .padding_x(8)
                  .gap(8)
                  .align(Align::center)
                  .corner_radius(8)
                  .font_size(13)
                  .hover_style({.fill = theme.overlay_1})
                  .child(icon("file", 14, theme.text_5))
                  .child(Box().fill_rest().one_line().child("src/module_" + std::to_string(i) + "/file.cpp"))
                  .child(
                      Box().fixed().color(theme.text_4).font_size(12).child("+" + std::to_string(i % 97))));
        }
        return out_rows;
      }).fill_rest());
  return out;
}

Element Gallery::render(Window& window, Context<Gallery>& cx) {
  const Theme& theme = theme_of(cx);
  Box page;
  page.row().full_size().fill(theme.bg).color(theme.text);
  page.child(sidebar(cx));
  const auto column = [] { return Box().fill_rest().gap(16); };
  Box content("content");
  content.row().fill_rest().gap(16).padding(16);
  content.child(column().child(controls(window, cx)).child(pictures(cx)));
  // Scroll position and glide state are members because the elements are rebuilt on each render.
  // The middle column scrolls as a whole; in the right one the row list does so itself.
  content.child(smooth_scroll::attach(column().scroll_y(), page_, gliding_).child(texts(cx)));
  content.child(column().child(rows(cx)));
  page.child(content);
  return page;
}

}  // namespace tarv::ui::gallery
