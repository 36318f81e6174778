// One run of `tarv ask`, from its options to its result: settings, session, the turn, and what became of it.
#pragma once

#include "engine/agent/subagents/runtime.h"
#include "engine/agent/turn/turn.h"
#include "engine/commands/ask_session.h"
#include "engine/commands/ask_tools.h"
#include "engine/run/run_base.h"

namespace tarv {

class AskRun {
 public:
  AskRun(const AskOptions& options, const GlobalFlags& flags, AskOutput& output, const CancelToken& cancel)
      : options_(options), flags_(flags), output_(output), cancel_(cancel), session_(output) {}

  // The result as far as it got stands in `result`, also after an error. An error that names itself there has
  // been told to the user.
  Result<> run(AskResult& result);

  // The user wants the run to end: any thread.
  void noteCancel() { session_.noteCancel(); }

 private:
  Result<> attachImages(AskResult& result);
  Result<> loadSettings(AskResult& result);
  Result<> tellNotices();
  void tellSettings(const std::vector<SettingsNotice>& notices);
  Result<> checkModel(AskResult& result);
  Result<> keepBinding();
  TurnResult runTurns(AskTools& tools, AskResult& result);
  Result<> finish(AskResult& result, AskTools& tools, TurnResult turn);

  const AskOptions& options_;
  const GlobalFlags& flags_;
  AskOutput& output_;
  const CancelToken cancel_;
  AgentRuntime runtime_{cancel_};

  std::vector<ImageEntry> images_;
  RunBase base_;
  AskSession session_;
};

}  // namespace tarv
