/*
 * Builds the shared pieces of the settings pages: headings, cards of rows, small buttons and
 * switches. Most are plain functions from text and theme to an element and keep no state; a page
 * nests them, with controls inside a control_row and rows inside a section. Only switch_row
 * touches storage: it reads its preference while being built and writes it when clicked.
 */
#include "src/views/settings/rows.h"

namespace tarv::views {

using namespace ui;
using app::TarvApp;
using i18n::tr;

Element page_heading(const char* title, const char* subtitle, Cx& cx) {
  const Theme& theme = theme_of(cx);
  return Box()
      .gap(5)
      .padding({0, 0, 22, 0})
      .child(Box().font_size(24).font_weight(500).color(theme.text).child(tr(title)))
      .child(Box().font_size(13).color(theme.text_4).child(tr(subtitle)));
}

// The title goes through tr() here, so callers pass the source text; translating it first would
// look it up twice. Rows are moved into the card.
Element section(const std::string& title, Elements rows, Cx& cx) {
  const Theme& theme = theme_of(cx);
  Box card;
  card.corner_radius(14).padding_x(18).fill(theme.overlay_1).children(std::move(rows));
  return Box()
      .gap(10)
      .padding({0, 0, 24, 0})
      .child(Box().padding({0, 0, 0, 2}).font_size(13).font_weight(500).color(theme.text).child(tr(title)))
      .child(card);
}

// Unlike the headings, the texts in `row` are shown as they are, so callers translate them. Tag,
// icon and description are optional and take no space when unset or empty.
Element control_row(const RowText& row, Element control, Cx& cx) {
  const Theme& theme = theme_of(cx);
  Box title;
  title.row().gap(6).align(Align::center).font_size(13.5F).font_weight(500).color(theme.text);
  title.child(Box().min_width(0).child(row.title));
  if (row.tag)
    title.child(Box()
                    .fixed()
                    .padding({1, 6, 1, 6})
                    .corner_radius(5)
                    .fill(theme.accent_2.with_alpha(0.15F))
                    .font_size(10.5F)
                    .color(theme.accent_2)
                    .child(row.tag));
  Box text;
  text.fill_rest().gap(2).child(title);
  if (!row.description.empty())
    text.child(Box().font_size(12.5F).line_height(18).color(theme.text_4).child(row.description));
  Box out;
  out.row().align(Align::center).gap(12).min_height(46).padding_y(8);
  if (row.icon) out.child(icon(row.icon, 16, theme.text_2).fixed());
  return out.child(text).child(std::move(control));
}

// Without emphasis the label is dim and takes the full text colour only under the pointer.
Element link_button(const Id& id, const std::string& label, bool emphasised, Cx& cx) {
  const Theme& theme = theme_of(cx);
  return Box(id)
      .fixed()
      .padding({4, 8, 4, 8})
      .cursor(Cursor::pointer)
      .font_size(12.5F)
      .font_weight(500)
      .color(emphasised ? theme.text : theme.text_4)
      .hover_style({.color = theme.text})
      .child(Text(label).no_wrap());
}

Element chip(const Id& id, const std::string& label, bool selected, Cx& cx) {
  const Theme& theme = theme_of(cx);
  return Box(id)
      .row()
      .fixed()
      .height(28)
      .padding_x(11)
      .pill()
      .align(Align::center)
      .cursor(Cursor::pointer)
      .font_size(12.5F)
      .font_weight(selected ? 500 : 400)
      .fill(selected ? theme.overlay_3 : Color())
      .color(selected ? theme.text : theme.text_4)
      .hover_style({.fill = theme.overlay_2, .color = theme.text})
      .child(Text(label).no_wrap());
}

// `otherwise` is the value shown while nothing is stored. The handler keeps `preference` as a bare
// pointer, so it must outlive the row, as a string literal does.
Element switch_row(const RowText& row, const char* id, const char* preference, bool otherwise, Cx& cx,
                   std::function<void(bool on, Cx&)> changed) {
  const bool on = db::preferences().flag(preference, otherwise);
  const auto flip = [preference, on, changed = std::move(changed)](TarvApp& app, Cx& cx) {
    const auto saved = db::set_pref(preference, !on);
    if (!saved) app.tell_setting(saved, "", cx);
    // `changed` is told the new value only once it is stored, so it never acts on a setting that
    // failed to save. It may be empty, hence the test.
    if (saved && changed) changed(!on, cx);
    cx.notify();
  };
  return control_row(row, toggle_switch(id, on, cx).on_click(cx.listener(flip)), cx);
}

Element side_by_side(Elements elements, float gap) {
  return Box().row().fixed().align(Align::center).gap(gap).children(std::move(elements));
}

}  // namespace tarv::views
