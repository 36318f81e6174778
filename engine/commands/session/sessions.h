// tarv sessions: the saved sessions, newest first.
#pragma once

#include "engine/base/json/json.h"
#include "engine/commands/command.h"
#include "engine/sessions/list.h"

namespace tarv {

Result<int> runSessions(const CommandCall& call);

namespace commands {

struct SessionListing {
  sessions::SessionPage page;
  bool all = false;  // of every workspace
  std::string userHome;
  std::int64_t nowMs = 0;
};
std::string sessionsText(const SessionListing& listing);
std::string sessionsJson(const sessions::SessionPage& page);

// Those that every JSON text about a session has.
void writeMembers(json::JsonWriter& out, const sessions::ListedSession& session);

std::string titleOf(const sessions::ListedSession& session);
// "~/project"
std::string shortPath(const std::string& path, const std::string& home);
// "5m ago"; a date after a week.
std::string relativeAge(std::int64_t thenMs, std::int64_t nowMs);

}  // namespace commands
}  // namespace tarv
