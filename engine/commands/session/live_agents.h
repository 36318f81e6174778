// The subagents of a live session, as `tarv sessions --live` shows them.
#pragma once

#include "engine/base/json/json.h"
#include "engine/sessions/log_state.h"
#include "engine/sessions/store.h"
#include "engine/terminal/table.h"

namespace tarv::commands {

struct LiveAgent {
  std::string name;
  std::string address;  // "<session>/<name>"
  std::string id;       // of its session
  bool works = false;
  std::vector<LiveAgent> agents;
};

std::vector<LiveAgent> findLiveAgents(sessions::SessionStore& store, const std::string& parent,
                                      const std::vector<sessions::ChildRecord>& children);

// A row for each, below that of their session: its name as a branch of a tree, its state, and empty cells.
void addAgentRows(std::vector<terminal::Row>& rows, const std::vector<LiveAgent>& agents, std::size_t cells,
                  const std::string& indent = {});
void writeAgents(json::JsonWriter& out, const std::vector<LiveAgent>& agents);

}  // namespace tarv::commands
