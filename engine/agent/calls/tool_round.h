// The tool calls of one reply, from the model's wish to results that stand in the conversation.
#pragma once

#include <optional>
#include <span>
#include <string>
#include <vector>

#include "engine/agent/calls/call_admission.h"
#include "engine/agent/calls/call_groups.h"
#include "engine/agent/calls/call_workers.h"
#include "engine/agent/calls/loop_guards.h"
#include "engine/agent/calls/planned_call.h"
#include "engine/agent/turn/turn_host.h"
#include "engine/conversation/turn.h"

namespace tarv {

struct TurnOptions;

// What a turn's rounds have in common; lent.
struct ToolRoundSetup {
  TurnHost& host;
  const TurnOptions& options;
  std::uint64_t turnId;
  const Conversation* conversation = nullptr;  // as the model reads it
  ImageSupport images = ImageSupport::unknown;
};

struct ToolRound {
  // Of each call one result, in the order of the calls, also when it was refused or failed. When an error
  // ended the round, only of those that had ended before.
  std::vector<ToolResult> results;
  std::vector<ContextNote> notes;       // for the model, after the results
  std::vector<std::string> wholeReads;  // ids of calls that have shown the model a whole file
  TokenUsage usage;                     // of model calls that tools made

  std::optional<LoopGuards::Stop> stop;  // the turn must end here
  std::optional<Error> error;            // ended the round, and the turn after it: Cancelled by the user
  std::optional<std::string> openCall;   // the id of the call that a cancel cut off
};

// Lives as long as its turn: it remembers what has failed before.
class ToolRunner {
 public:
  explicit ToolRunner(const ToolRoundSetup& setup) : setup_(setup), admission_(setup.host) {}

  // Puts the calls' arguments right. Gives the calls as the conversation and the session's log are to hold
  // them; nothing has run yet.
  std::vector<ToolCall> prepare(std::vector<ToolCall> calls, const CancelToken& cancel);

  // Runs what prepare() gave. Leaves no call open at the host.
  ToolRound run(const CancelToken& cancel);

 private:
  using Calls = std::span<const PlannedCall>;

  CallGroup nextGroup() const;
  Result<std::vector<Admission>> admit(Calls calls, const CancelToken& cancel);
  Result<> runGroup(const CallGroup& group, const CancelToken& cancel, ToolRound& round);
  ToolResult finish(const PlannedCall& call, CallOutcome& outcome) const;
  Result<> keep(const PlannedCall& call, const CallOutcome& outcome, ToolResult result, ToolRound& round);
  void closeOpenCalls(ToolRound& round);
  void hear(const HookWord& word, std::vector<ContextNote>& notes);
  void tellStart(const PlannedCall& call) const;
  void tellEnd(const PlannedCall& call, const CallOutcome& outcome, std::string_view shown = {}) const;

  ToolRoundSetup setup_;
  CallAdmission admission_;
  LoopGuards guards_;
  CallWorkers workers_;
  std::vector<PlannedCall> calls_;  // of the running round
  std::size_t ended_ = 0;           // of them, from the front
  std::vector<ContextNote> rules_;  // that the model has to read before it goes on
  std::string hookStop_;            // why a hook ends the turn after this round
};

}  // namespace tarv
