/*
 * Builds the strip that tells how far a running task has come with its plan: a bar with a spinner,
 * the count of completed steps and the current step's text, and above it, once opened, the list of
 * steps. Its state is read from the active task and from `composer.plan_open` at each call, and a
 * click on the bar flips that flag.
 */
#include "src/text/i18n.h"
#include "src/ui/widgets.h"
#include "src/views/composer/pickers.h"
#include "src/views/transcript/parts.h"

namespace tarv::views {

using namespace ui;
using app::PlanEntry;
using app::TarvApp;
using Cx = TarvApp::Cx;

namespace {

// A step in progress wins over an earlier open one; without one, the first step not completed is
// taken. Null means that the plan is empty or done. The pointer leads into `plan`, so it holds
// only while that vector is unchanged.
const PlanEntry* at_work(const std::vector<PlanEntry>& plan) {
  const auto working = std::ranges::find(plan, "in_progress", &PlanEntry::status);
  if (working != plan.end()) return &*working;
  const auto open = std::ranges::find_if(plan, [](const PlanEntry& e) { return e.status != "completed"; });
  return open == plan.end() ? nullptr : &*open;
}

Element step(const PlanEntry& entry, const Theme& theme) {
  const bool works = entry.status == "in_progress", done = entry.status == "completed";
  const Color color = works ? theme.text : done ? theme.text_5 : theme.text_2;
  return Box()
      .row()
      .gap(8)
      .align(Align::center)
      .font_size(12.5F)
      .line_height(20)
      .color(color)
      .child(icon(works  ? "chevron-right"
                  : done ? "check-circle"
                         : "circle",
                  12, color)
                 .fixed())
      .child(Box().fill_rest().child(todo_text(entry)));
}

}  // namespace

std::optional<Element> plan_strip(const TarvApp& app, Cx& cx) {
  const Theme& theme = theme_of(cx);
  const app::TaskState* task = app.work.active_thread();
  // A task that has stopped gives null here even with open steps, so the strip goes away with the
  // run.
  const PlanEntry* current = task && task->running ? at_work(task->plan) : nullptr;
  if (!current) return std::nullopt;
  Box out("plan-strip");
  out.fixed();
  if (app.composer.plan_open) {
    Box steps("plan-steps");
    steps.gap(3).max_height(180).scroll_y().padding({0, 16, 8, 16});
    for (const PlanEntry& entry : task->plan) steps.child(step(entry, theme));
    out.child(steps);
  }
  // Counts completed steps wherever they stand: "completed", "in_progress", "pending" gives "1 of
  // 3".
  const auto done = std::ranges::count(task->plan, "completed", &PlanEntry::status);
  return out.child(
      Box("prog-bar")
          .row()
          .gap(8)
          .padding({0, 16, 2, 16})
          .align(Align::center)
          .font_size(12.5F)
          .color(theme.text_2)
          .cursor(Cursor::pointer)
          .on_click(cx.listener([](TarvApp& app) { app.composer.plan_open = !app.composer.plan_open; }))
          .child(spinning("prog-spin", icon("loading", 13, theme.text_4)).fixed())
          .child(Box().fixed().child(
              i18n::tr_args("{done} of {total}",
                            {{"done", std::to_string(done)}, {"total", std::to_string(task->plan.size())}})))
          .child(Box().min_width(0).one_line().color(theme.text_4).child(current->content))
          .child(icon(app.composer.plan_open ? "chevron-down" : "chevron-right", 11, theme.text_5).fixed()));
}

}  // namespace tarv::views
