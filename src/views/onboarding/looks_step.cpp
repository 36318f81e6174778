// Theme and language, with a small window that wears them.
#include "src/ui/theme_choice.h"
#include "src/views/onboarding/steps.h"

namespace tarv::views {

using namespace ui;
using app::TarvApp;
using i18n::tr;

namespace {

// A tiny picture of a theme: its ground, a bar in the text colour and a short pill in the accent.
// The colours come in as numbers rather than from the current theme, so a card shows its own theme
// whichever one is on.
Element swatch(std::uint32_t bg, std::uint32_t text, std::uint32_t accent) {
  return Box()
      .fill_rest()
      .height(44)
      .corner_radius(14)
      .padding(10)
      .gap(5)
      .fill(rgb(bg))
      .child(Box().width(percent(60)).height(5).pill().fill(rgb(text)))
      .child(Box().width(14).height(8).pill().fill(rgb(accent)));
}

// A click applies the theme at once and there is nothing to confirm. The handler copies the id,
// which also forms the element's id: "linen" gives "ob-th-linen".
Element theme_choice(const std::string& id, const char* label, Element picture, bool chosen, Cx& cx) {
  const Color ink = ink_of(theme_of(cx));
  return Box("ob-th-" + id)
      .fill_rest()
      .padding(6)
      .gap(6)
      .corner_radius(18)
      .cursor(Cursor::pointer)
      .fill(chosen ? ink.with_alpha(0.16F) : Color())
      .hover_style({.fill = ink.with_alpha(0.1F)})
      .on_click(
          cx.listener([id](TarvApp&, Cx& cx) { theme::apply_theme_choice(id, db::preferences(), cx.app()); }))
      .child(Box().row().gap(3).child(std::move(picture)))
      .child(Box()
                 .padding_x(4)
                 .font_size(12.5F)
                 .font_weight(chosen ? 600 : 500)
                 .color(ink)
                 .one_line()
                 .child(tr(label)));
}

// It has no click of its own; languages adds one to the chip that opens the list and one to each
// language.
Element language_chip(const Id& id, const std::string& label, bool chosen, Cx& cx) {
  const Color ink = ink_of(theme_of(cx));
  return Box(id)
      .row()
      .fixed()
      .height(30)
      .padding_x(12)
      .gap(5)
      .pill()
      .align(Align::center)
      .cursor(Cursor::pointer)
      .font_size(12.5F)
      .color(ink)
      .fill(ink.with_alpha(chosen ? 0.22F : 0.08F))
      .hover_style({.fill = ink.with_alpha(0.16F)})
      .child(Text(label).no_wrap());
}

Element languages(const TarvApp& app, const std::vector<i18n::Language>& offered, Cx& cx) {
  // With no language saved, "system" is looked up, and system_language turns that into a code that
  // can be compared with the offered ones. The result is a view, so chosen stays in a local beside
  // it.
  const std::string chosen = db::preferences().text("language").value_or("system");
  const std::string_view current = i18n::system_language(chosen);
  const auto known = std::ranges::find(offered, current, &i18n::Language::code);
  // A current language that isn't among the offered ones is shown as English, and then no chip in
  // the list is marked.
  const std::string name(known == offered.end() ? "English" : known->own_name);
  const bool open = app.settings.onboarding.language_open;
  Box out;
  out.row().wrap().gap(6);
  // This chip is there whether the list is open or not, and a click on it flips between the two.
  out.child(language_chip("ob-lang", tr("Language") + ": " + name, false, cx)
                .child(icon(open ? "chevron-left" : "chevron-right", 12, ink_of(theme_of(cx))))
                .on_click(cx.listener([](TarvApp& app) { app.settings.onboarding.language_open ^= true; })));
  if (!open) return out;
  for (const i18n::Language& each : offered) {
    // The handler takes the code along instead of a reference to the element, because the list of
    // languages is a local of looks_step and is gone when the click comes.
    const auto pick = [code = each.code](TarvApp& app, Cx& cx) {
      app.settings.onboarding.language_open = false;
      app.choose_language(code, cx);
    };
    out.child(
        language_chip("ob-l-" + std::string(each.code), std::string(each.own_name), each.code == current, cx)
            .on_click(cx.listener(pick)));
  }
  return out;
}

}  // namespace

// The cards follow the order of theme::themes, with the one for "system" at the end, and are then
// cut into rows of four.
Element looks_step(const TarvApp& app, Cx& cx) {
  constexpr std::size_t columns = 4;
  const std::string chosen = theme::theme_choice(db::preferences());
  std::vector<Element> cards;
  for (const theme::ThemeDef& def : theme::themes)
    cards.push_back(
        theme_choice(def.id, def.label, swatch(def.bg, def.text, def.accent), chosen == def.id, cx));
  // The system choice may turn out light or dark, so its picture is two halves, one of each, in
  // fixed colours.
  Element halves = Box()
                       .row()
                       .fill_rest()
                       .gap(3)
                       .child(swatch(0xffffff, 0x111111, 0x111111))
                       .child(swatch(0x111111, 0xf2f2f2, 0xf2f2f2));
  cards.push_back(theme_choice("system", "System", halves, chosen == "system", cx));
  Box grid;
  grid.gap(4);
  // Nine cards, for example, make rows of 4, 4 and 1. The inner bound stops at the last card, and
  // as cards fill their row, those in a short last row are wider.
  for (std::size_t i = 0; i < cards.size(); i += columns) {
    Box line;
    line.row().gap(4);
    for (std::size_t k = i; k < std::min(i + columns, cards.size()); k++) line.child(cards[k]);
    grid.child(line);
  }
  Box out;
  out.gap(14).child(grid);
  const std::vector<i18n::Language> offered = i18n::offered_languages(cx.app().platform().assets());
  // With a single language there is nothing to choose, so the chips are left out.
  if (offered.size() > 1) out.child(languages(app, offered, cx));
  return out;
}

Element looks_preview(Window& window, Cx& cx) {
  const auto [width, height] = window.size();
  const Theme& theme = theme_of(cx);
  // The small window is at most 0.92 of a part that is 38% of the width, and its height is held by
  // both sides. At 1200 by 800, part is 456, wide about 420, and tall is min(320, 328) = 320.
  const float part = 0.38F * width, wide = 0.92F * part, tall = std::min(0.4F * height, 0.72F * part);
  // Its lower edge stands at 83% of the height and its right edge at the side margin; x is its
  // middle. At 1200 by 800 that is top 664 - 320 = 344 and x = 1200 - 66 - 210 = 924.
  const float top = 0.83F * height - tall, x = width - side_of(width) - wide / 2;
  // Bars take the place of text. Most lengths are parts of wide, so they shrink along with the
  // window.
  const auto bar = [&](float length) { return Box().width(length).height(7).pill().fill(theme.overlay_3); };
  const auto line = [&](const char* name, float length, float size) {
    return Box()
        .row()
        .gap(8)
        .align(Align::center)
        .child(icon(name, size, theme.text_4).fixed())
        .child(bar(length));
  };
  Box sidebar;
  sidebar.width(0.3F * wide).fixed().padding(14).gap(12).fill(theme.sidebar);
  sidebar.child(icon("mark", 18, theme.text));
  sidebar.child(line("compose", 0.1F * wide, 13)).child(line("search", 0.08F * wide, 13));
  Box bubble;
  bubble.align_self(Align::end).padding({7, 11, 7, 11}).corner_radius(14).fill(theme.overlay_1).font_size(12);
  Box composer;
  composer.row()
      .height(44)
      .fixed()
      .padding({0, 8, 0, 14})
      .align(Align::center)
      .justify(Justify::between)
      .pill();
  composer.fill(theme.surface_4).child(bar(70));
  composer.child(
      Box().size(28).center().pill().fill(theme.accent_2).child(icon("arrow-up", 14, theme.on_accent)));
  Box chat;
  chat.fill_rest().padding(16).gap(12).child(bubble.child(tr("Make the button feel alive")));
  chat.child(line("file-edit", 0.22F * wide, 14))
      .child(line("terminal", 0.3F * wide, 14))
      .child(bar(0.52F * wide));
  // The empty box takes up the free height and so pushes the composer to the bottom.
  chat.child(Box().fill_rest()).child(composer);
  Box out;
  out.absolute().inset(0, 0, 0, 0);
  // Added before the small window, so that the window covers its lower part and it seems to look
  // over the edge: with top 344 and tall 320 its box runs from about 148 to 424.
  out.child(character(
      {.id = "ob-buddy", .key = "tarv-idle", .x = x, .y = top + 0.12F * tall, .size = 0.86F * tall}, window));
  return out.child(Box()
                       .absolute()
                       .row()
                       .inset(top, {}, {}, x - wide / 2)
                       .width(wide)
                       .height(tall)
                       .corner_radius(18)
                       .clip()
                       .fill(theme.bg)
                       .border(1, theme.overlay_2)
                       .child(sidebar)
                       .child(chat));
}

}  // namespace tarv::views
