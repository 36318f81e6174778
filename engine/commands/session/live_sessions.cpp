/*
 * Finds the sessions that are running now and shows them as a table or as JSON. findLiveSessions
 * probes the listed sessions and reads the logs of the live ones for their state, model and
 * subagents. liveText sorts them and names the model shared by most once, above the table;
 * liveJson keeps the order of the list and gives each session its own model. A live session whose
 * log can't be read is still shown, with less known about it.
 */
#include "engine/commands/session/live_sessions.h"

#include <fmt/format.h>

#include <map>

#include "engine/base/json/json.h"
#include "engine/base/system/trace.h"
#include "engine/base/text/display_text.h"
#include "engine/commands/session/sessions.h"
#include "engine/sessions/saved_session.h"
#include "engine/sessions/session_folder.h"
#include "engine/sessions/stored_values.h"
#include "engine/terminal/table.h"

namespace tarv::commands {
namespace {

using State = LiveSession::State;
using terminal::Style;

// Indexed by the state's value, as are the styles below, so both must follow the order of the
// enum. liveText sorts by the same value, so working sessions come first and idle ones last.
constexpr std::string_view stateNames[] = {"working", "unknown", "idle"};

std::string_view nameOf(State state) {
  return stateNames[static_cast<std::size_t>(state)];
}

Style styleOf(State state) {
  constexpr Style styles[] = {Style::green, Style::yellow, Style::dim};
  return styles[static_cast<std::size_t>(state)];
}

// Fills in what the log tells. If the log can't be read, `live` stays as it was; if just the saved
// binding can't be parsed, only the model is missing.
Result<> readLog(sessions::SessionStore& store, LiveSession& live) {
  const sessions::LoadedLog loaded = TRY(sessions::readSession(store, live.session.id)).log;
  // A turn still open in the log is what counts as working.
  live.state = loaded.state.openTurn ? State::working : State::idle;
  live.agents = findLiveAgents(store, live.session.id, loaded.state.children);
  if (const auto& binding = loaded.state.value(sessions::SetKey::prefs)) {
    if (const auto stored = sessions::parseBinding(*binding)) live.model = stored->binding.model.model;
  }
  return {};
}

// The model that most of them work with.
std::optional<std::string> commonModel(const std::vector<LiveSession>& found) {
  std::map<std::string, std::size_t> counts;
  std::optional<std::string> common;
  for (const LiveSession& live : found) {
    if (live.model) ++counts[*live.model];
  }
  for (const LiveSession& live : found) {
    // The comparison is strict, so in a tie the model met first wins: a, b, b, a gives a. Sessions
    // without a known model have no vote, and if none has one the result is empty.
    if (live.model && (!common || counts[*live.model] > counts[*common])) common = live.model;
  }
  return common;
}

std::string heading(const std::vector<LiveSession>& found, const LiveView& view) {
  std::string line =
      terminal::styled(fmt::format("{} live session{}{}", found.size(), found.size() == 1 ? "" : "s",
                                   view.all ? " in all workspaces" : ""),
                       Style::bold, view.colors);
  for (const State state : {State::working, State::idle, State::unknown}) {
    // States that no session is in are left out, as in "3 live sessions  ·  2 working  ·  1 idle".
    if (const auto count = std::ranges::count(found, state, &LiveSession::state)) {
      line += "  ·  ";
      line += terminal::styled(fmt::format("{} {}", count, nameOf(state)), styleOf(state), view.colors);
    }
  }
  return line + "\n";
}

}  // namespace

Result<std::vector<LiveSession>> findLiveSessions(sessions::SessionStore& store,
                                                  const std::optional<std::string>& workspace) {
  std::vector<LiveSession> found;
  const fs::Folder* root = TRY(store.existingRoot());
  // Without a store folder there can be no sessions, so this is an empty result and not an error.
  if (!root) return found;
  for (sessions::ListedSession& session : TRY(sessions::listEverySession(store, workspace))) {
    const auto liveness = sessions::probeLive(*root, session.id);
    // A session that can't be probed is treated as not live and is left out.
    if (!liveness || !liveness->live) continue;
    // Moves the listed session into the result, so the code below must use live.session and no
    // longer `session`.
    LiveSession& live = found.emplace_back(LiveSession{.session = std::move(session), .pid = liveness->pid});
    if (const auto read = readLog(store, live); !read)
      log::trace("session", "live session {} not read: {}", live.session.id, errorName(read.error()));
  }
  return found;
}

std::string liveText(std::vector<LiveSession> found, const LiveView& view) {
  if (found.empty()) return fmt::format("No live sessions{}.\n", view.all ? "" : " in this workspace");
  // Stable, so sessions in the same state keep the order of the list.
  std::ranges::stable_sort(found, {}, &LiveSession::state);
  const auto common = commonModel(found);
  // The MODEL column is added only if some session has a known model other than the common one; a
  // missing model is no difference.
  const bool differ =
      std::ranges::any_of(found, [&](const LiveSession& live) { return live.model && live.model != common; });

  std::vector<terminal::Column> columns{{"TITLE"}, {"STATUS"}, {"UPDATED"}, {"SESSION ID"}};
  if (view.all) columns.push_back({"WORKSPACE"});
  if (differ) columns.push_back({"MODEL"});
  std::vector<terminal::Row> rows;
  State before = found[0].state;
  for (const LiveSession& live : found) {
    // The exchange has to run for every session, as it also remembers the state for the next one.
    // After the sorting the working ones are together at the top, so one empty line at most sets
    // them off, and none if all or none are working.
    if (std::exchange(before, live.state) == State::working && live.state != State::working)
      rows.emplace_back();  // an empty line
    const sessions::ListedSession& session = live.session;
    const std::string age = relativeAge(static_cast<std::int64_t>(session.updatedMs), view.nowMs);
    terminal::Row& row = rows.emplace_back();
    row = {titleOf(session),
           {std::string(nameOf(live.state)), styleOf(live.state)},
           {age, Style::dim},
           session.id};
    // The optional cells must be added in the same order as their columns above.
    if (view.all) row.emplace_back(shortPath(session.workspace, view.userHome), Style::dim);
    // Empty for the common model, which the line above the table names, and also if the model
    // isn't known.
    if (differ) row.emplace_back(live.model == common ? "" : live.model.value_or(""), Style::dim);
    // Adds to `rows` and can move them, so `row` must not be used after this.
    addAgentRows(rows, live.agents, columns.size());
  }
  std::string out = heading(found, view);
  if (common) {
    const std::string_view exception = differ ? ", unless the MODEL column names another" : "";
    out += terminal::styled(fmt::format("Model {}{}", text::sanitized(*common), exception), Style::dim,
                            view.colors) +
           "\n";
  }
  return out + "\n" + terminal::table(columns, std::move(rows), view.colors) + "\n" +
         terminal::hintLine("Read a session", "tarv session <session id> --tail 5") +
         terminal::hintLine("Read a subagent", "tarv session <session id>/<name> --tail 5") +
         terminal::hintLine("Every field",
                            view.all ? "tarv sessions --live --all --json" : "tarv sessions --live --json");
}

std::string liveJson(const std::vector<LiveSession>& found) {
  std::string line;
  json::JsonWriter out(line);
  out.beginObject().member("kind", "live_sessions").member("count", std::uint64_t{found.size()});
  out.key("sessions").beginArray();
  for (const LiveSession& live : found) {
    const sessions::ListedSession& session = live.session;
    out.beginObject().member("id", session.id).member("title", titleOf(session));
    // A missing model or pid is written as null, so the keys are there for each session.
    out.textOrNull("workspace_root", session.workspace).memberOrNull("saved_model", live.model);
    out.member("state", nameOf(live.state)).memberOrNull("pid", live.pid);
    out.member("created_at_ms", session.createdMs).member("updated_at_ms", session.updatedMs);
    writeAgents(out.key("agents"), live.agents);
    out.endObject();
  }
  out.endArray().endObject();
  return line += '\n';
}

}  // namespace tarv::commands
