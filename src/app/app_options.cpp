/*
 * Changes engine settings such as model, mode and effort, for the open thread or for the session
 * being prepared. A choice shows at once and is sent to the engine, whose answer either confirms
 * it or puts the old value back. Confirmed choices other than effort are stored as preferences,
 * and sessions made ahead with the old value may be discarded. Typed commands are matched to an
 * option and then take the same path.
 */
#include "engine/base/text/text.h"
#include "src/app/app.h"
#include "src/config/model_lists.h"
#include "src/config/providers.h"
#include "src/store/db.h"
#include "src/text/i18n.h"

namespace tarv::app {

namespace {

void take_options(TaskState& task, const json::Value& reply) {
  // A reply that names no options keeps the ones already known, so the menus don't go empty.
  auto options = parse_config_options(reply.find("configOptions"));
  if (!options.empty()) task.options = std::move(options);
}

// The pointer leads into the given vector and holds only until that vector is changed or replaced.
const ConfigOption* named(const std::vector<ConfigOption>& options, std::string_view word) {
  const auto found = std::ranges::find_if(
      options, [&](const ConfigOption& option) { return option.category == word || option.id == word; });
  return found == options.end() ? nullptr : &*found;
}

// The setting that "/model", "/effort" ... mean.
const ConfigOption* option_for_command(std::string_view command, const std::vector<ConfigOption>& options) {
  if (command == "mode" || command == "permissions") return named(options, "mode");
  if (command == "model") return named(options, "model");
  if (command == "effort") return named(options, "thought_level");
  if (command != "fast") return nullptr;
  // There is no fixed category to ask for here, so the word is looked for inside the id, or inside
  // the name in either case.
  const auto found = std::ranges::find_if(options, [](const ConfigOption& option) {
    return option.id.contains("fast") || text::containsIgnoreCase(option.name, "fast");
  });
  return found == options.end() ? nullptr : &*found;
}

}  // namespace

const std::vector<ConfigOption>& TarvApp::options_in_force() const {
  const TaskState* task = work.active_thread();
  // A thread whose own options have not arrived falls back on the shared ones.
  return task && !task->options.empty() ? task->options : engines.options;
}

void TarvApp::set_config_option(const std::string& id, const std::string& value, Cx& cx,
                                std::function<void(TarvApp& app, Cx& cx)> then) {
  TaskState* task = work.active_thread();
  // No session can take the choice yet, so it is kept and sent once the session is ready.
  if (!task && engines.preparing) return choose_for_next(id, value, cx);
  const auto option =
      task ? std::ranges::find(task->options, id, &ConfigOption::id) : std::vector<ConfigOption>::iterator();
  // The test for a task must come first: without one the iterator is a blank one that may not be
  // compared.
  if (!task || option == task->options.end()) return;
  // The menu stays open for effort and closes for the other settings.
  if (option->category != "thought_level") window.open_menu = std::nullopt;
  // The choice shows at once, and is taken back if the engine refuses it.
  const std::string before = std::exchange(option->current_value, value);
  if (option->category == "model") {
    // The shared list follows the thread's model, as the other options can depend on it.
    engines.options = task->options;
    task->usage = std::nullopt;  // it counted for the other model
  }
  ui::start_task(
      cx,
      [&app = cx.app(), weak = cx.weak(), engine = task->engine, session = task->id, id, value, before,
       then = std::move(then)]() -> ui::Task<> {
        json::Value params(json::Object{{"sessionId", session}, {"configId", id}, {"value", value}});
        const EngineClient::Reply reply =
            co_await call(app, engine, "session/set_config_option", std::move(params));
        weak.update(app, [&](TarvApp& self, Cx& cx) {
          // The task is looked up again by its id, since it may have been removed or given another
          // engine while the call was under way.
          TaskState* task = self.work.task(session);
          if (task && task->engine == engine)
            self.option_answered(*task, {id, value, before, then}, reply, cx);
        });
      })
      .detach();
  cx.notify();
}

void TarvApp::choose_for_next(const std::string& id, const std::string& value, Cx& cx) {
  const auto option = std::ranges::find(engines.options, id, &ConfigOption::id);
  if (option == engines.options.end()) return;
  option->current_value = value;
  // Stored by id, so a second choice for the same setting replaces the first and only the last is
  // sent.
  engines.chosen[id] = value;
  if (option->category != "thought_level") window.open_menu = std::nullopt;
  cx.notify();
}

void TarvApp::refresh_models(Cx& cx) {
  constexpr double pause_ms = 60'000;
  const double now = cx.app().now();
  if (engines.models_asked && now - *engines.models_asked < pause_ms) return;
  // Noted before the request goes out, so calls made while it runs are held back too, and a fetch
  // that brings nothing is not repeated within the minute.
  engines.models_asked = now;
  ui::start_task(cx, [&app = cx.app(), weak = cx.weak()]() -> ui::Task<> {
    const auto ask = [] { return config::fetch_model_lists(); };
    const std::vector<config::ProviderModels> lists = co_await ui::run_in_background(app, ask);
    weak.update(app, [&](TarvApp& self, Cx& cx) {
      self.engines.live_models.clear();
      for (const config::ProviderModels& list : lists) {
        // The sort key starts with false for ids that end in ":free", and false sorts before true:
        // "b", "c:free", "a" become "c:free", "a", "b".
        std::vector<std::string> ids;
        for (const ModelEntry& model : list.models) ids.push_back(model.id);
        // What costs nothing first.
        std::ranges::sort(ids, {},
                          [](const std::string& id) { return std::pair(!id.ends_with(":free"), id); });
        // A provider that is off keeps an entry even without models, while another one without
        // models gets none.
        if (!ids.empty() || list.is_off) self.engines.live_models[list.provider] = std::move(ids);
      }
      cx.notify();
    });
  }).detach();
}

void TarvApp::option_answered(TaskState& task, const OptionChange& change, const EngineClient::Reply& reply,
                              Cx& cx) {
  // If "b" and then "c" are chosen in place of "a", the answer to "b" finds "c" here and changes
  // nothing. A refusal of "b" thus can't bring "a" back over the newer choice.
  const auto option = std::ranges::find(task.options, change.id, &ConfigOption::id);
  // A later choice has its own answer.
  if (option == task.options.end() || option->current_value != change.value) return;
  const bool is_open = work.open_session == task.id;
  // Copied now, because taking the reply's options may replace the vector that the iterator points
  // into.
  const std::string category = option->category;
  if (!reply) {
    option->current_value = change.before;
    if (is_open) {
      engines.options = task.options;
      window.notice = reply.error().text;
    }
    return cx.notify();
  }
  // The whole list is taken from the reply, since one choice can change what the other options
  // offer.
  take_options(task, *reply);
  if (is_open) engines.options = task.options;
  if (category != "thought_level") {
    const bool is_model = category == "model";
    remember_choice(is_model ? "last_model" : "last_cfg_" + change.id, change.value, is_model, cx);
    // Sessions made ahead have the old value.
    if (is_open && !task.fresh) discard_empty_tasks(cx);
  }
  // Reached only when the engine accepted the value and it is still the current one. A refused or
  // overtaken choice never runs it.
  if (change.then) change.then(*this, cx);
  cx.notify();
}

void TarvApp::remember_choice(std::string key, std::string value, bool is_model, Cx& cx) {
  ui::start_task(cx,
                 [&app = cx.app(), weak = cx.weak(), key = std::move(key), value = std::move(value),
                  is_model]() -> ui::Task<> {
                   const auto save = [key, value, is_model]() -> Outcome<> {
                     // The preference goes first, and an error there ends the job before the
                     // configuration is touched. Only a model id with a slash, such as
                     // "provider/model", is also selected in the configuration.
                     if (const auto stored = db::set_pref(key, value); !stored) return stored;
                     return is_model && value.contains('/') ? config::select_model(value) : Outcome<>();
                   };
                   const Outcome<> saved = co_await ui::run_in_background(app, save);
                   if (!saved)
                     weak.update(app, [&](TarvApp& self, Cx& cx) { self.show_notice(saved.error(), cx); });
                 })
      .detach();
}

// True means that the message was dealt with as a command, even if only by a notice that nothing
// matched. False leaves it to the caller.
bool TarvApp::run_settings_command(std::string_view message, Cx& cx) {
  const std::size_t space = message.find(' ');
  if (!message.starts_with('/') || space == std::string_view::npos) return false;
  // For "/model large" the space is at 6, so five characters from 1 give "model", and the trimmed
  // rest is "large". A bare "/model" has no space and was turned away above.
  const std::string_view command = message.substr(1, space - 1);
  const std::string_view typed = text::trim(message.substr(space));
  const ConfigOption* option = option_for_command(command, options_in_force());
  if (!option) return false;
  // Modes go through the plain lookup, which offers no list of near matches, so a vague word can't
  // change what the engine may do.
  const bool exact = text::isOneOf(command, {"mode", "permissions"});
  const ChoiceMatch match = exact ? ChoiceMatch{find_config_choice(option->choices, typed), {}}
                                  : match_config_choice(option->choices, typed);
  if (match.choice) {
    // Both are copied before anything is changed, because option points into the very list that
    // setting a value can alter.
    const std::string id = option->id, value = match.choice->value;
    set_composer_text("", cx);
    set_config_option(id, value, cx);
    return true;
  }
  std::string names;
  for (const std::string& name : match.several) names += (names.empty() ? "" : ", ") + name;
  show_notice(names.empty()
                  ? i18n::tr_args("No {setting} matches \"{value}\"",
                                  {{"setting", text::lowered(option->name)}, {"value", std::string(typed)}})
                  : i18n::tr_args("Several match \"{value}\": {names}",
                                  {{"value", std::string(typed)}, {"names", names}}),
              cx);
  return true;
}

}  // namespace tarv::app
