// tarv sessions --live: the sessions that a tarv has open now.
#pragma once

#include "engine/commands/session/live_agents.h"
#include "engine/sessions/list.h"

namespace tarv::commands {

struct LiveSession {
  enum class State : std::uint8_t { working, unknown, idle };  // in the order in which they are shown

  sessions::ListedSession session;
  std::optional<std::string> model;  // that was saved with it
  std::optional<std::uint64_t> pid;
  State state = State::unknown;
  std::vector<LiveAgent> agents;
};

// Of all workspaces, or of one; the last used first.
Result<std::vector<LiveSession>> findLiveSessions(sessions::SessionStore& store,
                                                  const std::optional<std::string>& workspace);

struct LiveView {
  bool all = false;  // of every workspace
  bool colors = false;
  std::string userHome;
  std::int64_t nowMs = 0;
};
std::string liveText(std::vector<LiveSession> found, const LiveView& view);
std::string liveJson(const std::vector<LiveSession>& found);

}  // namespace tarv::commands
