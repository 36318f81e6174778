/*
 * Builds the tree of subagents that can still take work below a live session, and renders it as
 * table rows or as JSON. findLiveAgents works from the children in the parent's log and reads the
 * log of each agent it lists to find the next level. Both writers then walk the finished tree
 * recursively, without the store.
 */
#include "engine/commands/session/live_agents.h"

#include "engine/base/system/trace.h"
#include "engine/sessions/child_data.h"
#include "engine/sessions/saved_session.h"

namespace tarv::commands {
namespace {

using terminal::Style;

// Address lookup accepts as many names after the session id, so addresses built here from a plain
// id are never too deep for it.
constexpr int deepest = 4;

std::vector<LiveAgent> findAgents(sessions::SessionStore& store, const std::string& parent,
                                  const std::vector<sessions::ChildRecord>& children, int depth) {
  std::vector<LiveAgent> agents;
  for (const sessions::ChildRecord& child : children) {
    const auto name = sessions::takesNoMoreWork(child) ? std::nullopt : sessions::agentNameOf(child);
    if (!name) continue;
    // Of several agents with one name that still take work, only the one with the highest seq is
    // listed.
    const bool replaced = std::ranges::any_of(children, [&](const sessions::ChildRecord& other) {
      return other.seq > child.seq && !sessions::takesNoMoreWork(other) &&
             sessions::agentNameOf(other) == name;
    });
    if (replaced) continue;
    LiveAgent& agent = agents.emplace_back(
        LiveAgent{.name = *name, .address = parent + "/" + *name, .id = child.id, .works = child.open});
    // Agents on the fourth level are listed, but their own subagents are not looked for.
    if (depth == deepest) continue;
    if (const auto own = sessions::readSession(store, child.id)) {
      agent.agents = findAgents(store, agent.address, own->log.state.children, depth + 1);
    } else {
      // An unreadable log costs only the levels below; the agent itself stays in the list.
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

// `cells` must be at least 2, for the name and the state. With the default indent, an agent that
// is not the last gives "├─ writer" and its only subagent "│  └─ reader".
void addAgentRows(std::vector<terminal::Row>& rows, const std::vector<LiveAgent>& agents, std::size_t cells,
                  const std::string& indent) {
  for (const LiveAgent& agent : agents) {
    const bool last = &agent == &agents.back();
    terminal::Row& row = rows.emplace_back(cells);
    // The row is filled before the recursive call, which adds rows and can move the ones already
    // there.
    row[0] = {indent + (last ? "└─ " : "├─ ") + agent.name, agent.works ? Style::plain : Style::dim};
    row[1] = agent.works ? terminal::Cell("working", Style::green) : terminal::Cell("idle", Style::dim);
    addAgentRows(rows, agent.agents, cells, indent + (last ? "   " : "│  "));
  }
}

void writeAgents(json::JsonWriter& out, const std::vector<LiveAgent>& agents) {
  out.beginArray();
  for (const LiveAgent& agent : agents) {
    out.beginObject().member("name", agent.name).member("address", agent.address).member("id", agent.id);
    writeAgents(out.member("state", agent.works ? "working" : "idle").key("agents"), agent.agents);
    out.endObject();
  }
  out.endArray();
}

}  // namespace tarv::commands
