// A folio as its kind wants to be seen.
#include <fmt/format.h>

#include "engine/base/text/utf8.h"
#include "src/store/folio_content.h"
#include "src/text/i18n.h"
#include "src/views/markdown/markdown.h"
#include "src/views/panel/folio_page.h"
#include "src/views/panel/parts.h"
#include "src/views/transcript/parts.h"

namespace tarv::views {

using namespace ui;
using app::TarvApp;
using i18n::tr;

namespace {

constexpr std::size_t most_text = 64 << 10;  // of plain text, which is laid out whole

Element text_of(const std::string& content, float size, Cx& cx) {
  return markdown::render(content, {.theme = theme_of(cx), .size = size, .open_link = link_opener(cx)});
}

// Fills a narrow panel and stops growing at the given width, where it stays centred, like a sheet
// of paper.
Element page(const std::string& content, float width, Edges padding, Cx& cx) {
  return Box()
      .width(percent(100))
      .max_width(width)
      .center_x()
      .padding(padding)
      .corner_radius(14)
      .fill(theme_of(cx).surface_1)
      .child(text_of(content, 13.5F, cx));
}

// Nothing of the content is run in the panel. The card shows what kind it is, the source stands
// below it, and the button opens it as a page of its own.
Element isolated(const Folio& folio, Cx& cx) {
  const Theme& theme = theme_of(cx);
  Box card;
  card.row()
      .padding(12)
      .gap(8)
      .corner_radius(12)
      .align(Align::center)
      .justify(Justify::between)
      .fill(theme.surface_1);
  card.child(
      Box()
          .gap(2)
          .child(Box()
                     .font_size(12.5F)
                     .font_weight(500)
                     .color(theme.text)
                     .child(i18n::tr_args("Sandboxed {kind} artifact",
                                          {{"kind", tr(folios::kind_label(folio.kind))}})))
          .child(
              Box().font_size(11.5F).color(theme.text_5).child(tr("Isolated with Content-Security-Policy"))));
  // The listener holds a copy of the folio, since the click comes long after the reference given
  // to this draw.
  card.child(button("fl-open-sandbox", tr("Open Preview"), true, cx)
                 .on_click(cx.listener([folio](TarvApp& app, Cx& cx) { open_folio_page(app, folio, cx); })));
  return Box().gap(10).child(card).child(markdown::code_block(folio.kind, folio.content, theme));
}

Element diff_lines(const std::string& content, const Theme& theme) {
  constexpr std::size_t most = 400;
  Box out;
  out.padding(10)
      .corner_radius(12)
      .fill(theme.surface_1)
      .font_family(Family::mono)
      .font_size(11.5F)
      .line_height(17);
  std::size_t count = 0;
  // Takes one line off the rest in each round and stops after 400, as every line becomes a row of
  // its own that is laid out whether it is in view or not.
  for (std::string_view rest = content; !rest.empty() && count < most; count++) {
    const std::string_view line = text::next(rest, '\n');
    Box row;
    row.padding_x(6).corner_radius(3).color(theme.text_2);
    // File headers start with the same signs as changed lines, so they are told apart first.
    // Without this "+++ b/main.cpp" would be coloured as an added line.
    const bool header = line.starts_with("+++") || line.starts_with("---");
    if (!header && line.starts_with('+')) {
      row.color(added_color(theme)).fill(Color{0.36F, 0.55F, 0.35F, 0.16F});
    } else if (!header && line.starts_with('-')) {
      row.color(theme.danger).fill(Color{0, 0.65F, 0.45F, 0.16F});
    } else if (line.starts_with("@@")) {
      row.color(theme.accent_2).fill(theme.overlay_1);
    }
    // An empty line gets a space, so that its row has text to take its height from and blank lines
    // stay visible.
    out.child(row.child(line.empty() ? " " : line));
  }
  return out;
}

// LATER: sheets with formulas and a viewer for office documents. Until then a table shows its texts.
Element table(const Folio& folio, Cx& cx) {
  constexpr std::size_t most = 250;
  const Theme& theme = theme_of(cx);
  const folios::Table content = folios::parse_table(folio.content);
  // Content without columns can't be laid out as a table, so its text is shown as it is.
  if (content.columns.empty()) return markdown::code_block("csv", folio.content, theme);
  // The longest row sets the number of columns, not the head. With 3 column names and a row of 5
  // cells, every row gets 5 cells and the head ends in two empty ones.
  std::size_t width = content.columns.size();
  for (const std::vector<std::string>& row : content.rows) width = std::max(width, row.size());
  const auto add_row = [&](Element& out, const std::vector<std::string>& cells, bool head) {
    Box row;
    row.row().border({0, 0, 1, 0}, theme.overlay_2);
    for (std::size_t i = 0; i < width; i++) {
      Box cell;
      // Rows are laid out apart from each other, so only a fixed width, the same in all of them,
      // keeps the columns in line.
      cell.width(140)
          .fixed()
          .padding({5, 10, 5, 10})
          .one_line()
          .font_size(12.5F)
          .font_weight(head ? 600 : 400);
      row.child(cell.child(i < cells.size() ? cells[i] : ""));
    }
    out.child(row);
  };
  Box rows;
  rows.color(theme.text_2);
  add_row(rows, content.columns, true);
  // The head isn't counted, so up to 250 rows of content follow it.
  for (std::size_t i = 0; i < std::min(most, content.rows.size()); i++) add_row(rows, content.rows[i], false);
  return Box("folio-sheet-" + folio.id).scroll_x().child(rows);
}

Element slides(const TarvApp& app, const Folio& folio, Cx& cx) {
  const Theme& theme = theme_of(cx);
  const std::vector<std::string> all = folios::split_slides(folio.content);
  // The chosen slide is kept in the panel's state and may come from a longer folio or an earlier
  // content, so it is brought into range here: 7 with three slides shows the last, index 2. This
  // needs split_slides to give at least one slide, as the subtraction would wrap around at none.
  const std::size_t at = std::min(app.panel.folios.slide, all.size() - 1);
  // The target is worked out while drawing and stored in the listener. At the ends it is the slide
  // already shown: with three slides, Next on index 2 leads to 2 again.
  const auto go = [&](const char* id, const std::string& label, std::size_t to) {
    return button(id, label, false, cx).on_click(cx.listener([to](TarvApp& app) {
      app.panel.folios.slide = to;
    }));
  };
  return Box()
      .gap(12)
      .child(Box()
                 .padding(20)
                 .min_height(240)
                 .corner_radius(14)
                 .fill(theme.surface_1)
                 .child(text_of(all[at], 14, cx)))
      .child(
          Box()
              .row()
              .align(Align::center)
              .justify(Justify::between)
              .child(go("fl-slide-prev", tr("Previous"), at > 0 ? at - 1 : 0))
              .child(Box().font_size(12).child(std::to_string(at + 1) + " / " + std::to_string(all.size())))
              .child(go("fl-slide-next", tr("Next"), std::min(at + 1, all.size() - 1))));
}

Element chart(const Folio& folio, Cx& cx) {
  const Theme& theme = theme_of(cx);
  const std::vector<folios::ChartPoint> points = folios::parse_chart(folio.content);
  // Content that holds no points is shown as its source instead of an empty chart.
  if (points.empty()) return markdown::code_block("json", folio.content, theme);
  // Starting at 1 keeps the division below from ever being by zero and keeps small values small: a
  // single point of 0.5 fills half the bar, not all of it.
  double scale = 1;
  for (const folios::ChartPoint& point : points) scale = std::max(scale, std::abs(point.value));
  Box out;
  out.padding(14).gap(10).corner_radius(14).fill(theme.surface_1);
  out.child(Box().font_size(13).font_weight(600).child(folio.title));
  for (const folios::ChartPoint& point : points) {
    // Bars show the size without the sign, which only the number beside them tells. For 200, -50
    // and 1 the scale is 200 and the parts are 1, 0.25 and 0.005, the last raised to 0.03 so that
    // a sliver stays visible.
    const auto part = static_cast<float>(std::clamp(std::abs(point.value) / scale, 0.03, 1.0));
    Box row;
    row.row().justify(Justify::between).font_size(12).color(theme.text_2).child(point.label);
    row.child(Box().color(theme.text).child(fmt::format("{:.1f}", point.value)));
    out.child(Box().gap(4).child(row).child(
        Box()
            .height(8)
            .pill()
            .clip()
            .fill(theme.overlay_3)
            .child(Box().width(percent(100 * part)).height(percent(100)).pill().fill(theme.accent_2))));
  }
  return out;
}

Element media(const TarvApp& app, const Folio& folio, Cx& cx) {
  // The content of such a folio may be the name of a file in the task's folder. If it names none
  // that exists, it is shown as Markdown text instead.
  const std::string path = file_named_by(folio, app.work.active_folder());
  if (path.empty()) return text_of(folio.content, 13.5F, cx);
  const Theme& theme = theme_of(cx);
  return Box()
      .gap(8)
      .child(Image(path).width(percent(100)).max_height(420))
      .child(Box()
                 .font_family(Family::mono)
                 .font_size(11.5F)
                 .color(theme.text_4)
                 .child(trim_white_space(folio.content)));
}

}  // namespace

// Chooses the view by the folio's kind. No kind stands in two of these lists, so their order
// doesn't matter. An empty kind counts as Markdown, and one not named here ends as a code block
// with the kind as its language.
Element folio_body(const TarvApp& app, const Folio& folio, Cx& cx) {
  const Theme& theme = theme_of(cx);
  const auto is = [&](std::initializer_list<std::string_view> kinds) {
    return text::isOneOf(folio.kind, kinds);
  };
  if (is({"", "markdown", "mdx"})) return text_of(folio.content, 13.5F, cx);
  if (is({"document", "docx"})) return page(folio.content, 680, {32, 36, 32, 36}, cx);
  if (is({"pdf"})) return page(folio.content, 640, {20, 20, 20, 20}, cx);
  if (is({"html", "3d", "diagram"})) return isolated(folio, cx);
  if (is({"diff"})) return diff_lines(folio.content, theme);
  if (is({"xlsx", "table", "spreadsheet"})) return table(folio, cx);
  if (is({"pptx", "presentation"})) return slides(app, folio, cx);
  if (is({"chart"})) return chart(folio, cx);
  if (is({"media"})) return media(app, folio, cx);
  // Cut at 64 KiB, which is 65536 bytes. The length comes from the utf8 helper and not from the
  // bare limit, since a cut at any byte could fall inside a character.
  if (is({"terminal"}))
    return Box()
        .padding(12)
        .corner_radius(12)
        .fill(theme.surface_1)
        .font_family(Family::mono)
        .font_size(12)
        .line_height(18)
        .child(folio.content.substr(0, utf8::prefix(folio.content, most_text).size()));
  return markdown::code_block(folio.kind, folio.content, theme);
}

}  // namespace tarv::views
