// Finds the session that a user names and opens it, or makes the session of a new run.
#pragma once

#include "engine/sessions/list.h"
#include "engine/sessions/session.h"

namespace tarv::sessions {

struct ResumeTarget {
  enum class Kind : std::uint8_t {
    id,
    latest,         // of the workspace
    continueLatest  // the workspace's session that this kind of host had open last
  };
  Kind kind = Kind::latest;
  std::string id;
};

// SessionNotFound, SessionBusy, NoSavedSessions, NoReadableSessions, NoRememberedSession,
// InvalidSessionFormat, UnsupportedSessionFormat (also for sessions of the older store),
// OneOffSessionNotResumable (a subagent's) ...
Result<std::unique_ptr<Session>> resumeSession(std::shared_ptr<SessionStore> store,
                                               const ResumeTarget& target, std::string_view workspace,
                                               const OpenOptions& options);

// The workspace's session with the newest message. NoSavedSessions, NoReadableSessions.
Result<ListedSession> latestSession(SessionStore& store, std::string_view workspace);

// The session of a run without a client.
struct RunSession {
  std::unique_ptr<Session> session;      // null: the run goes on without saving, and `warning` says so
  std::optional<LoadedSession> resumed;  // what it goes on with
  std::string warning;
};
Result<RunSession> openRunSession(const std::optional<std::string>& userHome, std::string_view workspace,
                                  const std::optional<ResumeTarget>& resume, const SessionSettings& settings);

// The shell sessions that a conversation still refers to: "shell-ab12".
std::vector<std::string> shellSessionsOf(std::span<const ConversationFrame> history);

}  // namespace tarv::sessions
