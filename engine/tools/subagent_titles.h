// Calls of the subagent tool in a few words.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "engine/conversation/tool.h"

namespace tarv::agentsTool {

struct CallOutcome {
  enum class State : std::uint8_t { done, working, stillRunning, sent, feedback, ended };
  enum class Delivery : std::uint8_t { queued, applied, notApplied };
  State state = State::done;
  std::string_view word;  // ended: "Failed", "Busy", "Cancelled", "Interrupted" …
  Delivery delivery = Delivery::queued;
};

struct Summary {
  std::string text;    // "reviewer still running"
  std::string detail;  // the message, shortened; may be empty
};

// `target`: what the call is about, where the caller knows better than the arguments. Nothing for calls that
// have no summary.
std::optional<Summary> summarizeCall(const ToolCall& call, const CallOutcome& outcome,
                                     std::string_view target = {});

}  // namespace tarv::agentsTool
