/*
 * Keeps the record of a subagent's work in its node of the session tree. beginWork fills active
 * and sets the phase to running; endWork moves what must be remembered into the last fields and
 * clears active again. Both change only the node they are given, so the caller has to commit the
 * tree.
 */
#include "engine/agent/subagents/work.h"

#include "engine/base/system/clock.h"
#include "engine/sessions/session_folder.h"

namespace tarv {

using sessions::ChildOutcome;
using sessions::ChildPhase;
using sessions::CloseCause;
using sessions::SessionTreeNode;

sessions::StartedWith subagents::startedWith(const Profile& profile) {
  return {.from = static_cast<sessions::StartedFrom>(profile.source),  // the numbers agree
          .mod = profile.mod.empty() ? std::nullopt : std::optional(profile.mod),
          .permissionMode = profile.permissionMode,
          .tools = profile.tools,
          .mcpServers = profile.mcpServers};
}

void subagents::beginWork(SessionTreeNode& node, std::string text, const digest::Bytes32& fingerprint,
                          PermissionMode mode) {
  // persistent must be set, since the receiver is read from it.
  node.active = sessions::AgentMessage{.id = "work-" + sessions::newSessionId(),
                                       .receiver = node.persistent->agent,
                                       .text = std::move(text),
                                       .fingerprint = fingerprint,
                                       .createdAtMs = clock::nowMs(),
                                       .permissionMode = mode};
  node.phase = ChildPhase::running;
  ++node.workGeneration;
}

void subagents::endWork(SessionTreeNode& node, const SubagentTurn& turn, std::optional<CloseCause> cause) {
  // Needs an active work, and must copy from it before the reset below.
  node.lastWorkId = node.active->id;
  node.lastRequestFingerprint = node.active->fingerprint;
  node.lastOutcome = turn.outcome;
  node.lastFailure = turn.failure.empty() ? std::nullopt : std::optional(turn.failure);
  // A failure is due for a report even when the cadence is never; AgentRegistry::start clears this
  // again after a failed spawn.
  node.reportDue = node.report != ReportCadence::never || turn.outcome == ChildOutcome::failed;
  node.closeCause = cause;
  node.active.reset();
  node.phase = ChildPhase::idle;
}

}  // namespace tarv
