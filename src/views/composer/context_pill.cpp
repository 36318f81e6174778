/*
 * Builds the small button that shows how much of the active task's context is used. context_pill()
 * turns the usage pair into one share, which picks the colour, fills the ring and gives the
 * percentage in the popup. The popup shows on hover, or stays while app.composer.context_pinned is
 * set, which a click flips.
 */
#include <fmt/format.h>

#include "src/text/display.h"
#include "src/text/i18n.h"
#include "src/ui/painter.h"
#include "src/ui/widgets.h"
#include "src/views/composer/pickers.h"

namespace tarv::views {

using namespace ui;
using app::TarvApp;
using Cx = TarvApp::Cx;

namespace {

constexpr float full_turn = 6.2831855F;

// Stroked from the top, clockwise.
Element ring(float part, Color track, Color color) {
  const auto paint = [part, track, color](Rect bounds, Painter& painter, Window&) {
    const Point middle{bounds.x + bounds.width / 2, bounds.y + bounds.height / 2};
    const float radius = std::min(bounds.width, bounds.height) / 2 - 2;
    const auto arc = [&](float turns) {
      constexpr int steps = 48;
      std::vector<Point> line;
      // Half a turn gives 25 segments and so 26 points; the minimum of 2 still makes a line of a
      // tiny share.
      const int count = std::max(2, static_cast<int>(turns * steps) + 1);
      for (int i = 0; i <= count; i++) {
        const float angle = full_turn * (turns * static_cast<float>(i) / static_cast<float>(count) - 0.25F);
        line.push_back({middle.x + radius * std::cos(angle), middle.y + radius * std::sin(angle)});
      }
      return line;
    };
    painter.path({arc(1)}, track, 2);
    // Shares up to half a percent draw no arc, and a full one stops at 0.999 of a turn, just short
    // of its own start.
    if (part > 0.005F) painter.path({arc(std::min(part, 0.999F))}, color, 2);
  };
  return Canvas({}, paint).size(15).fixed();
}

}  // namespace

std::optional<Element> context_pill(const TarvApp& app, Cx& cx) {
  const Theme& theme = theme_of(cx);
  const app::TaskState* task = app.work.active_thread();
  // A size of zero has to leave here, as the share below divides by it.
  if (!task || task->items.empty() || !task->usage || task->usage->second == 0) return std::nullopt;
  const auto [used, size] = *task->usage;
  // More used than fits counts as full: 210,000 of 200,000 gives 1 and reads 100%, though the text
  // still names the real count. 172,000 of 200,000 gives 0.86, which is past 0.85 and takes the
  // danger colour.
  const float part = std::min(1.0F, static_cast<float>(used) / static_cast<float>(size));
  const Color color = part > 0.85F ? theme.danger : part > 0.6F ? theme.text_2 : theme.text_4;
  const std::string whole = words::format_count(size);
  const std::string details = used == 0 ? i18n::tr_args("Context window: {s} tokens", {{"s", whole}})
                                        : i18n::tr_args("{u} of {s} context used ({pct}%)",
                                                        {{"u", words::format_count(used)},
                                                         {"s", whole},
                                                         {"pct", std::to_string(std::lround(part * 100))}});
  Box out("ctx-usage");
  out.row().height(28).fixed().padding_x(7).gap(5).align(Align::center).pill().cursor(Cursor::pointer);
  out.font_size(11.5F).color(color).hover_group("ctx-usage").hover_style({.fill = theme.overlay_1});
  out.on_click(cx.listener([](TarvApp& app) { app.composer.context_pinned = !app.composer.context_pinned; }));
  Element popup = tooltip(details, cx).absolute().bottom(34).right(0).no_wrap();
  if (!app.composer.context_pinned) popup.hidden().group_hover_style("ctx-usage", {.hidden = false});
  return out.child(popup).child(ring(part, theme.overlay_3, color)).child(Text(whole).no_wrap());
}

}  // namespace tarv::views
