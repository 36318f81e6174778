// The models that take over when one fails.
#include "engine/base/text/text.h"
#include "src/app/app.h"
#include "src/store/db.h"
#include "src/text/i18n.h"
#include "src/text/words.h"

namespace tarv::app {

namespace {

// Another model would not help with these.
bool is_users_or_limit(std::string_view error) {
  // Lowered, so "Budget exceeded" matches; parts of words match too, so "cancel" covers
  // "cancelled".
  const std::string text = text::lowered(error);
  constexpr const char* words[] = {"cancel",
                                   "interrupted by the user",
                                   "stopped by the user",
                                   "step limit",
                                   "input limit",
                                   "step_limit",
                                   "input_limit",
                                   "budget"};
  return std::ranges::any_of(words, [&](const char* word) { return text.contains(word); });
}

// A model the option does not list is shown by its id.
std::string name_of(const ConfigOption& option, const std::string& model) {
  const ConfigChoice* choice = option.choice(model);
  return choice ? choice->name : model;
}

}  // namespace

// True means the turn lives on with another model; false changes nothing the user sees and leaves
// the failure to the caller. A switch from A to B leaves both in tried_models, so its size of 2
// rules out a second switch while they stay there.
bool TarvApp::switch_route(TaskState& task, const std::string& error, const json::Array& blocks, Cx& cx) {
  if (!db::preferences().flag("route_on", false) || is_users_or_limit(error) || task.tried_models.size() > 1)
    return false;
  // turn_start is an index into items. If a tool call came after it, the turn may already have
  // changed something, and sending the same prompt again could do it twice.
  const auto began = task.items.begin() + static_cast<std::ptrdiff_t>(task.turn_start);
  if (std::any_of(began, task.items.end(),
                  [](const ChatItem& item) { return std::holds_alternative<ToolCallEntry>(item); }))
    return false;
  ConfigOption* option = option_of(task.options, "model");
  if (!option) return false;
  const std::string from = option->current_value;
  const auto was_tried = [&](const std::string& model) {
    return std::ranges::find(task.tried_models, model) != task.tried_models.end();
  };
  if (!was_tried(from)) task.tried_models.push_back(from);
  const std::vector<std::string> route = db::pref_list("route");
  // Takes the first model of the route that this task offers and has not tried. From A, with the
  // route A, X, B and X not offered, that is B.
  const auto next = std::ranges::find_if(
      route, [&](const std::string& model) { return option->choice(model) && !was_tried(model); });
  if (next == route.end()) return false;
  const std::string to = *next;
  task.tried_models.push_back(to);
  task.items.emplace_back(
      ErrorItem{i18n::tr_args("{from} failed: {error}. Route switched to {to} and is trying again.",
                              {{"from", name_of(*option, from)},
                               {"error", words::first_line_snippet(error)},
                               {"to", name_of(*option, to)}})});
  // Shown before the engine has agreed; route_switched puts the old model back if it refuses.
  option->current_value = to;
  turns.starts[task.id].dispatched = false;  // a stop now holds for the next try
  // The task goes in by id, not by reference, because it may be gone when the reply comes;
  // route_switched looks it up again.
  ui::start_task(cx,
                 [&app = cx.app(), weak = cx.weak(), engine = task.engine, id = task.id, config = option->id,
                  from, to, blocks]() -> ui::Task<> {
                   json::Value params(json::Object{{"sessionId", id}, {"configId", config}, {"value", to}});
                   const EngineClient::Reply reply =
                       co_await call(app, engine, "session/set_config_option", std::move(params));
                   weak.update(
                       app, [&](TarvApp& self, Cx& cx) { self.route_switched(id, from, blocks, reply, cx); });
                 })
      .detach();
  cx.notify();
  return true;
}

void TarvApp::route_switched(const std::string& id, const std::string& from, const json::Array& blocks,
                             const EngineClient::Reply& reply, Cx& cx) {
  TaskState* task = work.task(id);
  // The turn may have ended while the engine answered, and then there is nothing left to retry.
  if (!task || !task->running) return;
  cx.notify();
  if (!reply) {
    // The retry never began, so the turn fails with the engine's error about the switch, not the
    // model's first one.
    if (ConfigOption* option = option_of(task->options, "model")) option->current_value = from;
    fail_turn(*task, reply.error().text, cx);
  } else if (turns.stopped.erase(id) > 0) {
    end_turn(*task, cx);  // the user stopped it meanwhile
  } else {
    // The choices may differ under the new model, so the engine's list replaces the old one. An
    // empty list is ignored and the options stay as switch_route left them.
    auto options = parse_config_options(reply->find("configOptions"));
    if (!options.empty()) task->options = std::move(options);
    // The same blocks go out again, so the user's message is not added to the chat twice here.
    run_prompt(id, blocks, cx);
  }
}

}  // namespace tarv::app
