/*
 * Finds the sessions that are running now and shows them as text or JSON. findLiveSessions pages
 * through the stored sessions, keeps those whose probe says live, and fills in state, model and
 * agents from their logs with readLog. A log that can't be read costs a session these details, not
 * its place in the list. liveText sorts its own copy and shortens what the sessions have in
 * common, while liveJson keeps the order in which they were found.
 */
#include "engine/commands/live_sessions.h"

#include <fmt/format.h>

#include <map>

#include "engine/base/json/json.h"
#include "engine/base/system/trace.h"
#include "engine/base/text/display_text.h"
#include "engine/commands/sessions.h"
#include "engine/sessions/log_load.h"
#include "engine/sessions/session_folder.h"
#include "engine/sessions/stored_values.h"
#include "engine/terminal/table.h"

namespace tarv::commands {
namespace {

using State = LiveSession::State;

// Indexed by the number of the State, so the order must follow the enum.
constexpr std::string_view stateNames[] = {"working", "unknown", "idle"};

std::string_view nameOf(State state) {
  return stateNames[static_cast<std::size_t>(state)];
}

// Sets nothing before the log has loaded, so after an error the session keeps the values it
// started with. An open turn means working. The model stays unset if the log has no saved
// preferences or they can't be parsed.
Result<> readLog(sessions::SessionStore& store, LiveSession& live) {
  const auto folder = TRY(store.sessionFolder(live.session.id));
  if (!folder) return fail(Error::NotFound);
  const fs::File log = TRY(fs::openFile(*folder, "log.jsonl"));
  const sessions::LoadedLog loaded = TRY(sessions::loadSessionLog(log));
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
  // Goes through the sessions again, not the map, so that a tie goes to the model met first: for
  // b, a, a, b both count 2 and b stays, since a must have more to replace it. Empty when no
  // session has a known model.
  for (const LiveSession& live : found) {
    if (live.model && (!common || counts[*live.model] > counts[*common])) common = live.model;
  }
  return common;
}

std::string heading(const std::vector<LiveSession>& found, bool all) {
  std::string line = fmt::format("{} live session{}{}", found.size(), found.size() == 1 ? "" : "s",
                                 all ? " in all workspaces" : "");
  // States without a session are left out, for example "3 live sessions  ·  2 working  ·  1 idle".
  for (const State state : {State::working, State::idle, State::unknown}) {
    if (const auto count = std::ranges::count(found, state, &LiveSession::state))
      line += fmt::format("  ·  {} {}", count, nameOf(state));
  }
  return line + "\n";
}

}  // namespace

Result<std::vector<LiveSession>> findLiveSessions(sessions::SessionStore& store,
                                                  const std::optional<std::string>& workspace) {
  std::vector<LiveSession> found;
  const fs::Folder* root = TRY(store.existingRoot());
  // No session folder has been made yet, so there is nothing to list.
  if (!root) return found;
  sessions::ListQuery query{.workspace = workspace};
  do {
    sessions::SessionPage page = TRY(sessions::listSessions(store, query));
    for (sessions::ListedSession& session : page.sessions) {
      const auto liveness = sessions::probeLive(*root, session.id);
      // A session whose probe fails is passed over like one that isn't running.
      if (!liveness || !liveness->live) continue;
      // The listed session is moved from here on; read its data through live.session.
      LiveSession& live =
          found.emplace_back(LiveSession{.session = std::move(session), .pid = liveness->pid});
      if (const auto read = readLog(store, live); !read)
        log::trace("session", "live session {} not read: {}", live.session.id, errorName(read.error()));
    }
    // The page's next mark becomes the start of the following query. The loop ends with the page
    // that has none.
    query.after = std::move(page.next);
  } while (query.after);
  return found;
}

std::string liveText(std::vector<LiveSession> found, bool all, const std::string& userHome,
                     std::int64_t nowMs) {
  if (found.empty()) return fmt::format("No live sessions{}.\n", all ? "" : " in this workspace");
  // Sorts by the number of the state, which gives the order of stateNames: working, unknown, idle.
  // Being stable, it keeps the found order within a state. It also comes before commonModel, whose
  // ties depend on the order.
  std::ranges::stable_sort(found, {}, &LiveSession::state);
  const auto common = commonModel(found);
  // Sessions without a known model don't count as different, so they alone don't bring up the
  // MODEL column.
  const bool differ =
      std::ranges::any_of(found, [&](const LiveSession& live) { return live.model && live.model != common; });

  std::vector<terminal::Column> columns{{"TITLE"}, {"STATUS"}, {"UPDATED"}, {"SESSION ID"}};
  // The optional columns must be added in the same order as the cells of the rows below.
  if (all) columns.push_back({"WORKSPACE"});
  if (differ) columns.push_back({"MODEL"});
  std::vector<std::vector<std::string>> rows;
  for (const LiveSession& live : found) {
    const sessions::ListedSession& session = live.session;
    auto& row = rows.emplace_back(std::vector<std::string>{
        titleOf(session), std::string(nameOf(live.state)),
        relativeAge(static_cast<std::int64_t>(session.updatedMs), nowMs), session.id});
    if (all) row.push_back(shortPath(session.workspace, userHome));
    // Blank stands for the common model, which the line above the table names, and also for a
    // model that isn't known.
    if (differ) row.push_back(live.model == common ? "" : live.model.value_or(""));
    // Agent rows follow their session and use its first two columns for name and state. They get
    // the full number of cells, so all rows have the same width.
    addAgentRows(rows, live.agents, columns.size());
  }
  std::string out = heading(found, all);
  if (common) {
    out += fmt::format("Model {}{}\n", text::sanitized(*common),
                       differ ? ", unless the MODEL column names another" : "");
  }
  return out + "\n" + terminal::table(columns, rows) + "\n" +
         terminal::hintLine("Every field",
                            all ? "tarv sessions --live --all --json" : "tarv sessions --live --json");
}

std::string liveJson(const std::vector<LiveSession>& found) {
  std::string line;
  json::JsonWriter out(line);
  out.beginObject().member("kind", "live_sessions").member("count", std::uint64_t{found.size()});
  out.key("sessions").beginArray();
  for (const LiveSession& live : found) {
    const sessions::ListedSession& session = live.session;
    out.beginObject().member("id", session.id).member("title", titleOf(session));
    // Unlike the text, which leaves the cell blank, this writes null for a model that isn't known.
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
