/*
 * Takes an engine from process start to a session that can be prompted. connect_engine starts the
 * process away from the main thread and sends "initialize"; open_session and move_session both go
 * through it, then ask for "session/new" or "session/resume". The first of these steps to fail
 * ends the chain, and its text comes back as a SessionFailure. Settings are applied afterwards,
 * one request at a time, and a setting the engine refuses does not fail the session.
 */
#include "src/app/sessions.h"

#include "engine/base/files/files.h"
#include "engine/base/text/text.h"
#include "native/paths.h"
#include "src/client/initialize.h"
#include "src/state/match.h"
#include "src/store/db.h"
#include "src/text/i18n.h"

namespace tarv::app {

namespace {

// JSON-RPC's code for an invalid request. As the answer to "initialize" it sets needs_provider;
// other codes leave that false.
constexpr std::int64_t invalid_request = -32600;
constexpr std::size_t largest_toon = 64 << 10;

// Which remembered choices differ from what the session has, the model first: other options depend on it.
std::vector<std::pair<std::string, std::string>> choices_to_restore(
    const std::vector<ConfigOption>& options) {
  std::vector<std::pair<std::string, std::string>> out;
  for (const ConfigOption& option : options) {
    // The thinking level is not restored from here; open_session takes it from the folder's
    // tarv.toon.
    if (option.category == "thought_level") continue;
    const bool is_model = option.category == "model";
    // The model is remembered under one key whatever its option is called, the others by id: an
    // option "mode" is looked up as "last_cfg_mode".
    const auto value = db::preferences().text(is_model ? "last_model" : "last_cfg_" + option.id);
    // Skips what was never remembered, what is set already, and a value that the engine does not
    // offer.
    if (!value || *value == option.current_value || !option.choice(*value)) continue;
    // With options x, model, y, the result is model, x, y.
    out.insert(is_model ? out.begin() : out.end(), {option.id, *value});
  }
  return out;
}

std::optional<std::string> folder_effort(const std::string& folder) {
  if (text::isBlank(folder)) return std::nullopt;
  const auto toon = fs::readFile(fs::here, paths::join({folder, "tarv.toon"}), {.limit = largest_toon});
  return toon ? effort_of(*toon) : std::nullopt;
}

// `session` is a reference that must outlive the whole wait, so callers await this at once. After
// an error reply the session keeps its old options.
ui::Task<> set_option(ui::App& app, NewSession& session, std::string id, std::string value) {
  json::Value params(json::Object{{"sessionId", session.id}, {"configId", id}, {"value", value}});
  const EngineClient::Reply reply =
      co_await call(app, session.engine, "session/set_config_option", std::move(params));
  if (!reply) co_return;
  // A list in the reply replaces all options, since one choice can change what the others offer.
  // Without a list only the changed option's value is written. Pointers into session.options do
  // not survive this call.
  auto options = parse_config_options(reply->find("configOptions"));
  if (!options.empty()) {
    session.options = std::move(options);
  } else if (const auto option = std::ranges::find(session.options, id, &ConfigOption::id);
             option != session.options.end()) {
    option->current_value = value;
  }
}

}  // namespace

// Reads line by line and lets the last "effort" with a value win. `Effort: "high"` gives high;
// lines without a colon, lines that start with '#' and empty values change nothing.
std::optional<std::string> effort_of(std::string_view toon) {
  std::optional<std::string> effort;
  while (!toon.empty()) {
    const std::string_view line = text::trim(text::next(toon, '\n'));
    const std::size_t colon = line.find(':');
    if (line.starts_with('#') || colon == std::string_view::npos) continue;
    std::string_view value = text::trim(line.substr(colon + 1));
    // A single quote mark is its own front and back, so the size check keeps it from counting as a
    // pair. `'high'` has six characters, and substr(1, 4) leaves high.
    const bool quoted =
        value.size() > 1 && value.front() == value.back() && (value.front() == '"' || value.front() == '\'');
    if (quoted) value = value.substr(1, value.size() - 2);
    if (!value.empty() && text::equalsIgnoreCase(text::trim(line.substr(0, colon)), "effort")) effort = value;
  }
  return effort;
}

ui::Task<Session<Engine>> connect_engine(ui::App& app, StartEngine start, EngineEvents events,
                                         std::string folder) {
  struct Started {
    std::expected<Engine, std::string> engine;
    json::Value initialize;
  };
  // Holds copies, because it runs on another thread. The parameters for "initialize" are made
  // there too.
  const auto begin = [start, events, folder] { return Started{start(events), initialize_params(folder)}; };
  Started started = co_await ui::run_in_background(app, begin);
  if (!started.engine) co_return std::unexpected(SessionFailure{started.engine.error()});
  const EngineClient::Reply reply =
      co_await call(app, *started.engine, "initialize", std::move(started.initialize));
  if (!reply)
    co_return std::unexpected(SessionFailure{reply.error().text, reply.error().code == invalid_request});
  co_return std::move(*started.engine);
}

ui::Task<Session<NewSession>> open_session(ui::App& app, StartEngine start, EngineEvents events,
                                           std::string folder) {
  Session<Engine> engine = co_await connect_engine(app, std::move(start), std::move(events), folder);
  if (!engine) co_return std::unexpected(engine.error());
  json::Value params(json::Object{{"cwd", folder}, {"mcpServers", json::Array()}, {"_meta", session_meta()}});
  const EngineClient::Reply reply = co_await call(app, *engine, "session/new", std::move(params));
  if (!reply) co_return std::unexpected(SessionFailure{reply.error().text});
  NewSession session{std::string(json::textMember(*reply, "sessionId")), *engine,
                     parse_config_options(reply->find("configOptions"))};
  // A reply without a session id is a failure as well: later requests would have nothing to name.
  if (session.id.empty()) co_return std::unexpected(SessionFailure{i18n::tr("Could not open a new task")});

  // A list of its own, not references into session.options, which set_option may replace during
  // the loop.
  const auto choices = choices_to_restore(session.options);
  for (const auto& [id, value] : choices) co_await set_option(app, session, id, value);
  const auto read_effort = [folder] { return folder_effort(folder); };
  const std::optional<std::string> effort = co_await ui::run_in_background(app, read_effort);
  // Looked up only after the choices are restored, as the pointer would dangle once set_option
  // replaced the options.
  const ConfigOption* level = option_of(session.options, "thought_level");
  if (effort && level) {
    const ConfigChoice* wanted = match_config_choice(level->choices, *effort).choice;
    if (wanted && wanted->value != level->current_value)
      co_await set_option(app, session, std::string(level->id), std::string(wanted->value));
  }
  co_return session;
}

ui::Task<Session<NewSession>> move_session(ui::App& app, StartEngine start, EngineEvents events, Engine from,
                                           std::string id, std::string folder) {
  // The new engine is connected before the old one is told to close. If it does not start, `from`
  // has not been asked for anything and still has the session.
  Session<Engine> engine = co_await connect_engine(app, std::move(start), std::move(events), folder);
  if (!engine) co_return std::unexpected(engine.error());
  // One engine at a time may write to it. The first one opens it again if it must.
  json::Value closed(json::Object{{"sessionId", id}});
  (void)co_await call(app, std::move(from), "session/close", std::move(closed));
  json::Value params(json::Object{
      {"sessionId", id}, {"cwd", folder}, {"mcpServers", json::Array()}, {"_meta", session_meta()}});
  const EngineClient::Reply reply = co_await call(app, *engine, "session/resume", std::move(params));
  if (!reply) co_return std::unexpected(SessionFailure{reply.error().text});
  // The id stays the same; only the engine and its options are new. Remembered choices are not
  // applied here, unlike in open_session.
  co_return NewSession{id, *engine, parse_config_options(reply->find("configOptions"))};
}

}  // namespace tarv::app
