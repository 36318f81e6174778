// What a run gives its subagents: a conversation for each, and a word on what they may do.
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "engine/conversation/provider.h"
#include "engine/conversation/turn_events.h"
#include "engine/conversation/usage.h"
#include "engine/mods/profiles/profile.h"
#include "engine/permissions/pending_approvals.h"
#include "engine/sessions/children.h"

namespace tarv {

// What a new subagent works with, for its whole life.
struct SubagentChoice {
  SessionBinding binding;
  std::optional<Profile> profile = {};
};

struct SubagentPlan {
  std::string id;                        // of its session
  std::string name;                      // by which its parent speaks to it
  std::optional<SubagentChoice> choice;  // of a new one; else its session knows, and the parent's log:
  std::optional<std::string> profile = {};
  std::optional<sessions::StartedWith> startedWith = {};
};

struct SubagentTurn {
  sessions::ChildOutcome outcome = sessions::ChildOutcome::ok;
  std::string text;     // its answer, as far as it came
  std::string failure;  // "provider_http_error: API request failed ..."
  std::vector<std::string> changedFiles;
  TokenUsage usage;
};

// What its parent says to a turn that runs.
struct SubagentSteering {
  std::function<Result<TakenSteering>(SteeringBoundary)> take;
  std::function<CancelToken()> arrival;  // the token is cancelled once there is something
};

class SubagentConversation {
 public:
  virtual ~SubagentConversation() = default;
  // Standing instructions from the next turn on. Not while one runs.
  virtual void instruct(std::string instructions) = 0;
  // On the subagent's own thread.
  virtual SubagentTurn runTurn(UserInput prompt, const CancelToken& cancel, SubagentSteering steering) = 0;
};

// Work that was given to a subagent, or has ended.
struct Delegation {
  std::string callId;   // of the parent; empty for messages that had to wait
  std::string childId;  // the subagent's session
  std::string workId;
  std::optional<sessions::ChildOutcome> outcome = {};  // once it has ended
};

// Called by the agent that has the subagents, while it runs a tool.
class SubagentHost {
 public:
  virtual ~SubagentHost() = default;
  // `requests` takes what the subagent may not do by itself.
  virtual std::unique_ptr<SubagentConversation> open(const SubagentPlan& plan,
                                                     PendingApprovals& requests) = 0;
  // Of a subagent's session: the choice that it keeps, and how far a piece of work has come.
  virtual Result<SessionBinding> bindingOf(const std::string& id) = 0;
  virtual SubagentTurn readTurn(const std::string& id, const std::string& workId) = 0;
  // From any thread.
  virtual void delegated(const Delegation&) {}
  // Likewise: a subagent has done all that these calls of the parent told it.
  virtual void idle(const std::vector<std::string>& /*callIds*/) {}
  // Whether the agent itself may make a call that a subagent has asked for. May ask the user.
  virtual Result<PermissionDecision> decideFor(const PendingApprovals::Entry& request) = 0;
};

}  // namespace tarv
