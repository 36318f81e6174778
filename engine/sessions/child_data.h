// The small JSON records about a subagent that its parent's log keeps: one when work begins, one when it
// ends.
#pragma once

#include "engine/sessions/children.h"
#include "engine/sessions/log_state.h"

namespace tarv::sessions {

// What the log says about work that began.
struct SpawnData {
  std::optional<std::string> agent;  // the subagent's name
  std::optional<std::string> profile;
  std::optional<ReportCadence> report;  // none: nobody waits for one
  std::string purpose;                  // the request in one line
  AgentMessage work;                    // without its id and text
  std::optional<StartedWith> startedWith;
  bool fingerprinted = false;  // false: a repeated request can't be recognised
};
// Nothing when the text is no such record. Parts of it that make no sense are traced and left out.
std::optional<SpawnData> readSpawnData(std::string_view data, std::string_view child);
std::optional<std::string> agentNameOf(const ChildRecord& child);
// For the node's active work. Cut, the root user's words first, until a record of the log has room for it.
std::string writeSpawnData(const SessionTreeNode& node);

// The member "started_with" of spawn data.
std::string writeConfigSources(const StartedWith& sources);

// How work ended, beside its outcome.
struct CloseRecord {
  std::optional<std::string> failure;  // at most 256 bytes
  std::optional<bool> report;          // the parent has yet to hear of it
  std::optional<Sender> by;
  std::optional<CloseCause> cause;
  std::optional<std::uint64_t> unrun;  // messages whose work never began
  bool closed = false;                 // no more work follows

  bool operator==(const CloseRecord&) const = default;
};
// `sender` gave the work, and `awaited` tells whether it wants a report: both count where the data says
// nothing.
CloseRecord readCloseData(const std::optional<std::string>& data, ChildOutcome outcome, Sender sender,
                          bool awaited);
std::string writeCloseRecord(const CloseRecord& record);
bool takesNoMoreWork(const ChildRecord& child);

// The first line that says something, at most 100 bytes of it.
struct RequestSummary {
  std::string_view text;
  bool truncated = false;
};
RequestSummary summarizeRequest(std::string_view text);
// Whether the text is one such line and no more.
bool isOwnSummary(std::string_view text);

}  // namespace tarv::sessions
