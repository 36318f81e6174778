// A tool call on its way from the model's reply to its result: what the phases of a tool round hand on.
#pragma once

#include <string>

#include "engine/agent/context/project_instructions.h"
#include "engine/conversation/tool_def.h"
#include "engine/conversation/tool_output.h"
#include "engine/conversation/turn_events.h"

namespace tarv {

// What hooks add to a call.
struct HookWord {
  std::string context;  // for the model; may be empty
  std::string stop;     // the turn ends: why, for the user; may be empty
};

struct CallOutcome {
  ToolRunResult run;
  ToolOutcome end = ToolOutcome::completed;
  bool cutOff = false;         // cancelled, and nothing is known of it: it has no result
  std::optional<Error> fatal;  // ends the turn
  std::string label;           // what the user is told of the end: "Denied", "Cancelled"; may be empty
  HookWord hookWord = {};      // after the call

  static CallOutcome notRun(std::string text, ToolOutcome end = ToolOutcome::failed, std::string label = {}) {
    return {.run = {.output = ToolOutput::failure(std::move(text)), .ran = false},
            .end = end,
            .label = std::move(label)};
  }
};

struct PlannedCall {
  ToolCall call;                      // as the conversation holds it
  ToolCall runs;                      // what it comes to: the tool behind a toolbox call
  const ToolDef* tool = nullptr;      // of `runs`; null when this run has no such tool
  std::string title;                  // for the user: "Reading src/main.cpp"
  std::vector<CallTarget> targets;    // as they were when the reply came
  std::optional<CallOutcome> answer;  // of a call that can't run as it is
  HookWord hookWord = {};             // before the call
};

}  // namespace tarv
