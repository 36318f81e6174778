// The user's hooks in a run: whose turns they hear of, and when.
#pragma once

#include "engine/hooks/hook_context.h"
#include "engine/run/run_turns.h"

namespace tarv {

// Of one turn; its tools ask them, too. Begins the session where this is its first turn.
class TurnHooks {
 public:
  TurnHooks(const PromptRun& run, std::uint64_t turnId);
  ~TurnHooks();
  TurnHooks(const TurnHooks&) = delete;
  TurnHooks& operator=(const TurnHooks&) = delete;

  HookContext* get() const { return context_.get(); }  // null where the user has none

 private:
  RunTools& tools_;
  std::shared_ptr<hooks::Registry> registry_;
  std::unique_ptr<HookContext> context_;
};

}  // namespace tarv
