// The tools of a one-shot run: which there are, what they may do, and how they are run.
#pragma once

#include <memory>

#include "engine/agent/run_settings.h"
#include "engine/agent/turn/turn_host.h"
#include "engine/commands/ask_calls.h"
#include "engine/commands/ask_options.h"
#include "engine/commands/ask_session.h"

namespace tarv {

class AskTools {
 public:
  // All lent.
  struct Setup {
    const LoadedSettings& settings;
    const AskOptions& options;
    const std::vector<std::string>& addedFolders;
    const AskSession& session;
    AskOutput& output;
    const CancelToken& cancel;
  };
  explicit AskTools(const Setup& setup);
  ~AskTools();

  // Gives the host its tool table and everything that judges, runs, names and follows calls.
  void fill(TurnHost& host);

  AskCalls& calls();
  bool mayReadInstructions(std::string_view path);

 private:
  struct State;
  std::unique_ptr<State> state_;
};

}  // namespace tarv
