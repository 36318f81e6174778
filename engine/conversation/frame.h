// The history of a session: one frame for each finished turn, or for the turns that a summary replaced.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <variant>
#include <vector>

#include "engine/conversation/turn.h"

namespace tarv {

struct CompactedSummary {
  std::string summary;
  std::uint64_t removedTurns = 0;
  std::uint64_t compactionCount = 0;

  bool operator==(const CompactedSummary&) const = default;
};

struct AnsweredTurn {
  UserInput user;
  std::string assistant;
  TurnRecord turn;
  Shared<ProviderReplay> replay;
  bool standalone = false;  // the answer came without a model step around it

  bool operator==(const AnsweredTurn&) const = default;
};

// A command that ran when the user cancelled the turn.
struct CancelledCommand {
  std::string callId;
  std::optional<OutputHandle> replay;
  std::string artifact;  // its saved output; may be empty

  bool operator==(const CancelledCommand&) const = default;
};

// A wait for subagents that the cancel ended.
struct CancelledWait {
  std::string callId;
  std::string subagents;  // JSON text; may be empty

  bool operator==(const CancelledWait&) const = default;
};

struct InterruptedTurn {
  UserInput user;
  std::optional<std::string> assistant;  // as far as the answer had come
  std::optional<ToolCall> call;          // that was open
  std::vector<std::string> completedTools;
  TurnRecord turn;
  std::optional<CancelledCommand> command;
  std::optional<CancelledWait> wait;
  bool questionCancelled = false;
  bool failed = false;   // else it was cancelled
  bool stopped = false;  // tarv was closed or crashed meanwhile
  bool cancelledByCompaction = false;

  bool operator==(const InterruptedTurn&) const = default;
};

using ConversationFrame = std::variant<CompactedSummary, AnsweredTurn, InterruptedTurn>;

// Of a turn, whichever way it ended; null for a summary.
const UserInput* inputOf(const ConversationFrame& frame);
UserInput* inputOf(ConversationFrame& frame);
const TurnRecord* recordOf(const ConversationFrame& frame);
// For the next image that the user attaches: greater than any that the conversation speaks of.
std::uint64_t nextImageNumber(std::span<const ConversationFrame> history);
TurnRecord* recordOf(ConversationFrame& frame);

}  // namespace tarv
