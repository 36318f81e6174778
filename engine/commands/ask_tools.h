// The tools of a one-shot run: which there are, what they may do, and how they are run.
#pragma once

#include <memory>

#include "engine/agent/run_settings.h"
#include "engine/agent/turn_host.h"
#include "engine/commands/ask_calls.h"
#include "engine/commands/ask_options.h"

namespace tarv {

class AskTools {
 public:
  // All lent: they must outlive the tools.
  AskTools(const LoadedSettings& settings, const AskOptions& options,
           const std::vector<std::string>& addedFolders, AskOutput& output, const CancelToken& cancel);
  ~AskTools();

  // Gives the host its tool table and everything that judges, runs, names and follows calls.
  void fill(TurnHost& host);
  // They may keep things with the session.
  void useSession(const std::string& id);

  AskCalls& calls();
  bool mayReadInstructions(std::string_view path);

 private:
  struct State;
  std::unique_ptr<State> state_;
};

}  // namespace tarv
