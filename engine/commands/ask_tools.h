// The tools of a one-shot run, and what they may do.
#pragma once

#include <memory>

#include "engine/agent/run_settings.h"
#include "engine/agent/turn_host.h"
#include "engine/tools/local_run.h"

namespace tarv {

class AskTools {
 public:
  AskTools(const LoadedSettings& settings, const std::string& sessionId, LocalOutput output);
  ~AskTools();

  // Gives the host its tool table and everything that runs, judges and names calls.
  void fill(TurnHost& host, const CancelToken& cancel);

 private:
  Result<ToolRunResult> execute(const ToolCall& call, const CancelToken& cancel);

  struct State;
  std::unique_ptr<State> state_;
};

}  // namespace tarv
