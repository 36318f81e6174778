// What the open task works through: its to-dos and its subagents.
#include "src/state/updates.h"
#include "src/text/display.h"
#include "src/text/i18n.h"
#include "src/views/panel/parts.h"
#include "src/views/transcript/parts.h"
#include "src/views/transcript/tool_words.h"

namespace tarv::views {

using namespace ui;
using app::TarvApp;
using app::ToolCallEntry;
using i18n::tr;

namespace {

// Picks the calls that started subagents, in the order of the items. The pointers lead into
// task.items and are void once that list changes, so they are for use within one draw.
std::vector<const ToolCallEntry*> agent_calls(const app::TaskState& task) {
  std::vector<const ToolCallEntry*> calls;
  for (const app::ChatItem& item : task.items) {
    const auto* call = std::get_if<ToolCallEntry>(&item);
    if (call && is_agent_call(*call)) calls.push_back(call);
  }
  return calls;
}

Element todo_row(const app::PlanEntry& entry, std::size_t at, const Theme& theme) {
  // A status other than these two is drawn as still open, with an empty circle.
  const bool works = entry.status == "in_progress", done = entry.status == "completed";
  const Element mark = works ? spinning("tkp-" + std::to_string(at), icon("loading", 12, theme.text_4))
                             : icon(done ? "check-circle" : "circle", 12, theme.text_5);
  return Box()
      .row()
      .gap(8)
      .child(Box().height(18).fixed().justify(Justify::center).child(mark))
      .child(Box()
                 .fill_rest()
                 .font_size(12.5F)
                 .line_height(18)
                 .color(works  ? theme.text
                        : done ? theme.text_5
                               : theme.text_2)
                 .child(todo_text(entry)));
}

Element todos(const std::vector<app::PlanEntry>& plan, const Theme& theme) {
  const auto done = std::ranges::count(plan, "completed", &app::PlanEntry::status);
  Box header;
  header.row().gap(8).font_size(11.5F).color(theme.text_5).child(tr("To-dos"));
  header.child(i18n::tr_args("{done} of {total}",
                             {{"done", std::to_string(done)}, {"total", std::to_string(plan.size())}}));
  Box list;
  list.gap(6);
  for (std::size_t i = 0; i < plan.size(); i++) list.child(todo_row(plan[i], i, theme));
  return Box().gap(8).child(header).child(list);
}

// Trims first, so that a line break at the end doesn't yield an empty line: "a\nb \n" gives "b".
// Without a line break rfind returns npos, and npos + 1 wraps to 0, which takes the whole text.
std::string last_line(std::string_view text) {
  text = trim_white_space(text);
  return std::string(trim_white_space(text.substr(text.rfind('\n') + 1)));
}

// Draws one subagent with its name, model, state and a line of detail. Failed goes before working,
// and what is neither counts as done.
Element agent_card(const ToolCallEntry& call, std::size_t at, bool task_runs, Cx& cx) {
  const Theme& theme = theme_of(cx);
  const AgentRequest request = agent_request(call);
  const bool failed = call.status == "failed";
  // Recognises by the wording of the call's text that the work was passed on to an agent. If those
  // phrases change where they are written, they must change here too.
  const bool handed_over = call.text.contains("works on it now") || call.text.contains("Sent to ");
  // What a reopened task says of its agents is long over.
  const bool works = task_runs && !failed && !call.work_ended && (is_running(call) || handed_over);
  std::string result = call.text;
  // If the text is a JSON object with a string "result", that string is shown; otherwise the text
  // stays as it is.
  if (const auto answer = json::parseObject(trim_white_space(call.text))) {
    if (const std::string* text = json::stringMember(*answer, "result")) result = *text;
  }
  const std::string name = request.agent.empty() ? call.title : request.agent;
  const std::string_view message = request.message;
  // After a handover the call's text is just the confirmation, so the first line of the request is
  // shown instead. Otherwise the last line of the result is taken. A message of one line is used
  // whole, as find then returns npos.
  const std::string detail = handed_over && !failed && !message.empty()
                                 ? std::string(message.substr(0, message.find('\n')))
                                 : last_line(result);

  Box title;
  title.row().gap(6).align(Align::center);
  if (works) {
    title.child(pulsing_label("tka-" + std::to_string(at), name, 12.5F, cx));
  } else {
    title.child(
        Box().min_width(0).one_line().font_size(12.5F).color(failed ? theme.danger : theme.text).child(name));
  }
  if (!request.model.empty())
    title.child(Box()
                    .fixed()
                    .padding({1, 5, 1, 5})
                    .corner_radius(5)
                    .fill(theme.surface_4)
                    .font_size(10)
                    .color(theme.text_4)
                    .child(brand::display_name(request.model)));
  // The empty box takes up the free space and pushes the state to the right edge.
  title.child(Box().fill_rest())
      .child(Box()
                 .fixed()
                 .font_size(11.5F)
                 .color(failed  ? theme.danger
                        : works ? theme.text_2
                                : theme.text_5)
                 .child(failed  ? tr("Failed")
                        : works ? tr("Working")
                                : tr("Done")));
  Box out;
  out.padding(8).gap(3).corner_radius(10).fill(theme.overlay_1).child(title);
  if (!detail.empty()) out.child(Box().one_line().font_size(11.5F).color(theme.text_4).child(detail));
  return out;
}

}  // namespace

// Counts what the tab's button shows: to-dos not completed, whether begun or not, plus the agent
// calls still running. Three to-dos with one completed and one running call make 3.
std::size_t open_items(const TarvApp& app) {
  const app::TaskState* task = app.work.active_thread();
  if (!task) return 0;
  const auto to_do = [](const app::PlanEntry& entry) { return entry.status != "completed"; };
  const std::vector<const ToolCallEntry*> agents = agent_calls(*task);
  return static_cast<std::size_t>(
      std::ranges::count_if(task->plan, to_do) +
      std::ranges::count_if(agents, [](const auto* call) { return is_running(*call); }));
}

Element tasks_tab(const TarvApp& app, Cx& cx) {
  const Theme& theme = theme_of(cx);
  const app::TaskState* task = app.work.active_thread();
  const std::vector<const ToolCallEntry*> agents =
      task ? agent_calls(*task) : std::vector<const ToolCallEntry*>();
  // Past this return the task can't be null: agents come from a task, and without agents the
  // second half has tested it. The code below relies on this.
  if (agents.empty() && (!task || task->plan.empty()))
    return empty_tab("tk-empty", tr("No tasks or agents yet"), cx);
  Box column;
  column.padding({0, 16, 16, 16}).gap(18);
  if (!task->plan.empty()) column.child(todos(task->plan, theme));
  if (!agents.empty()) {
    Box cards;
    cards.gap(10);
    for (std::size_t i = 0; i < agents.size(); i++) cards.child(agent_card(*agents[i], i, task->running, cx));
    column.child(
        Box().gap(8).child(Box().font_size(11.5F).color(theme.text_5).child(tr("Subagents"))).child(cards));
  }
  return Box("right-tasks").fill_rest().scroll_y().child(entrance("tk-list", column, 4));
}

}  // namespace tarv::views
