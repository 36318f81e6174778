// The tool calls of one reply, from the model's wish to results that stand in the conversation.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "engine/agent/turn_host.h"
#include "engine/base/cancel.h"
#include "engine/conversation/message.h"
#include "engine/conversation/turn.h"

namespace tarv {

struct TurnOptions;

// What a turn's rounds have in common; lent.
struct ToolRoundSetup {
  TurnHost& host;
  const TurnOptions& options;
  std::uint64_t turnId;
};

struct ToolRound {
  // Of each call one result, in the order of the calls, also when it was refused or failed. After a cancel
  // only of those that had ended.
  std::vector<ToolResult> results;
  std::vector<ModelMessage> notes;      // for the model, after the results
  std::vector<std::string> wholeReads;  // ids of calls that have shown the model a whole file
  TokenUsage usage;                     // of model calls that tools made

  // Set when the turn must end here: repeated failures, a hook's wish.
  struct Stop {
    std::string reason;   // "repeated_malformed_tool_arguments"
    std::string message;  // for the user
  };
  std::optional<Stop> stop;
  bool cancelled = false;               // the user's cancel ended the round
  std::optional<std::string> openCall;  // the id of the call that ran then
};

// Lives as long as its turn: it remembers what has failed before.
class ToolRunner {
 public:
  explicit ToolRunner(const ToolRoundSetup& setup) : setup_(setup) {}

  // Puts the calls' arguments right and decides which may run. Gives the calls as the conversation and the
  // session's log are to hold them; nothing has run yet.
  Result<std::vector<ToolCall>> prepare(std::vector<ToolCall> calls, const Conversation& conversation);

  // Runs the calls that prepare() gave. An error ends the turn.
  Result<ToolRound> run(const std::vector<ToolCall>& calls, const CancelToken& cancel);

 private:
  ToolRoundSetup setup_;
};

}  // namespace tarv
