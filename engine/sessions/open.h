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

// What users read about a session of the previous format that is converted because they open it.
struct ConversionReport {
  std::function<void(std::string_view)> progress;  // at once, when it takes long
  std::vector<std::string> notes;                  // what could not be carried over
  std::string refusal;  // why it can't be converted, and what to do, with InvalidSessionFormat
};

// A session of the previous format is converted first. SessionNotFound, SessionBusy, NoSavedSessions,
// NoReadableSessions, NoRememberedSession, InvalidSessionFormat, UnsupportedSessionFormat,
// OneOffSessionNotResumable (a subagent's) ...
Result<std::unique_ptr<Session>> resumeSession(std::shared_ptr<SessionStore> store,
                                               const ResumeTarget& target, std::string_view workspace,
                                               const OpenOptions& options,
                                               ConversionReport* report = nullptr);

// The workspace's session with the newest message. NoSavedSessions, NoReadableSessions.
Result<ListedSession> latestSession(SessionStore& store, std::string_view workspace);

// The session of a run without a client.
struct RunSession {
  std::unique_ptr<Session> session;      // null: the run goes on without saving, and `warning` says so
  std::optional<LoadedSession> resumed;  // what it goes on with
  std::string warning;
};
Result<RunSession> openRunSession(const std::optional<std::string>& userHome, std::string_view workspace,
                                  const std::optional<ResumeTarget>& resume, const SessionSettings& settings,
                                  ConversionReport* report = nullptr);

// The shell sessions that a conversation still refers to: "shell-ab12".
std::vector<std::string> shellSessionsOf(std::span<const ConversationFrame> history);

}  // namespace tarv::sessions
