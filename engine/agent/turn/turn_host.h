// The way from a running turn to its surroundings, by who answers. The protocol server, `tarv ask` and the
// subagent runner each have their own.
#pragma once

#include "engine/agent/turn/turn_facts.h"
#include "engine/agent/turn/turn_recorder.h"
#include "engine/agent/turn/turn_tools.h"
#include "engine/agent/turn/turn_view.h"

namespace tarv {

class HookContext;
class RunObserver;

// All lent.
struct TurnHost {
  TurnView& view;
  TurnTools& tools;
  TurnRecorder& recorder;
  TurnFacts& facts;
  // What the user wrote while the turn ran. Empty: nobody can.
  std::function<Result<TakenSteering>(SteeringBoundary)> takeSteering;
  HookContext* hooks = nullptr;     // of the user; null: there are none
  RunObserver* observer = nullptr;  // null: nobody watches
};

}  // namespace tarv
