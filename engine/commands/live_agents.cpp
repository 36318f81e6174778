/*
 * Finds the subagents of a session that haven't been closed, and renders them as table rows or
 * JSON. findAgents filters the child records of one log, then opens the log of each child it kept
 * and does the same there, which yields a tree of LiveAgent. addAgentRows and writeAgents walk
 * that tree in the same way.
 */
#include "engine/commands/live_agents.h"

#include "engine/base/system/trace.h"
#include "engine/sessions/child_data.h"
#include "engine/sessions/log_load.h"

namespace tarv::commands {
namespace {

// The session's own children are depth 1. Agents at depth 4 are still listed, but their logs
// aren't opened, which bounds the recursion.
constexpr int deepest = 4;

// A child that finished is not closed by that alone: its close data must say so. Finished but not
// closed is what shows as idle.
bool isClosed(const sessions::ChildRecord& child) {
  return !child.open &&
         sessions::readCloseData(child.finishData, child.outcome.value_or(sessions::ChildOutcome::ok),
                                 Sender::parent, false)
             .closed;
}

// Empty when the spawn data is missing, can't be read or names no agent. findAgents leaves such
// children out, as they would have no address.
std::optional<std::string> nameOf(const sessions::ChildRecord& child) {
  const auto data = child.spawnData ? sessions::readSpawnData(*child.spawnData, child.id) : std::nullopt;
  return data ? data->agent : std::nullopt;
}

Result<std::vector<sessions::ChildRecord>> childrenOf(sessions::SessionStore& store, const std::string& id) {
  const auto folder = TRY(store.sessionFolder(id));
  if (!folder) return fail(Error::NotFound);
  const fs::File log = TRY(fs::openFile(*folder, "log.jsonl"));
  return std::move(TRY(sessions::loadSessionLog(log)).state.children);
}

std::vector<LiveAgent> findAgents(sessions::SessionStore& store, const std::string& parent,
                                  const std::vector<sessions::ChildRecord>& children, int depth) {
  std::vector<LiveAgent> agents;
  for (const sessions::ChildRecord& child : children) {
    const auto name = isClosed(child) ? std::nullopt : nameOf(child);
    if (!name) continue;
    // A name belongs to the latest child that isn't closed. With "scout" at seq 3 and again at seq
    // 7, only 7 is listed; once 7 is closed, 3 shows again.
    const bool replaced = std::ranges::any_of(children, [&](const sessions::ChildRecord& other) {
      return other.seq > child.seq && !isClosed(other) && nameOf(other) == name;
    });
    if (replaced) continue;
    LiveAgent& agent = agents.emplace_back(
        LiveAgent{.name = *name, .address = parent + "/" + *name, .id = child.id, .works = child.open});
    if (depth == deepest) continue;
    // An agent whose log can't be read stays in the list without agents of its own, and the reason
    // goes to the trace.
    if (const auto own = childrenOf(store, child.id)) {
      agent.agents = findAgents(store, agent.address, *own, depth + 1);
    } else {
      log::trace("session", "subagent {} not read: {}", child.id, errorName(own.error()));
    }
  }
  return agents;
}

}  // namespace

std::vector<LiveAgent> findLiveAgents(sessions::SessionStore& store, const std::string& parent,
                                      const std::vector<sessions::ChildRecord>& children) {
  return findAgents(store, parent, children, 1);
}

void addAgentRows(std::vector<std::vector<std::string>>& rows, const std::vector<LiveAgent>& agents,
                  std::size_t cells, const std::string& indent) {
  for (const LiveAgent& agent : agents) {
    const bool last = &agent == &agents.back();
    // Needs at least two cells; the rest stay empty. Fill the row before the call below, which
    // appends to rows and can leave this reference dangling.
    auto& row = rows.emplace_back(cells);
    row[0] = indent + (last ? "└─ " : "├─ ") + agent.name;
    row[1] = agent.works ? "working" : "idle";
    addAgentRows(rows, agent.agents, cells, indent + (last ? "   " : "│  "));
  }
}

void writeAgents(json::JsonWriter& out, const std::vector<LiveAgent>& agents) {
  out.beginArray();
  for (const LiveAgent& agent : agents) {
    out.beginObject().member("name", agent.name).member("address", agent.address).member("id", agent.id);
    // Each level opens and closes its own array, so the caller has to write the key first. An
    // agent without children gets an empty array.
    writeAgents(out.member("state", agent.works ? "working" : "idle").key("agents"), agent.agents);
    out.endObject();
  }
  out.endArray();
}

}  // namespace tarv::commands
