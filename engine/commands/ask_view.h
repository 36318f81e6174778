// What the user of a one-shot run sees of its turns.
#pragma once

#include "engine/agent/subagents/runtime.h"
#include "engine/agent/turn/turn_view.h"
#include "engine/commands/ask_calls.h"
#include "engine/run/run_base.h"

namespace tarv {

// Stands between a turn and the terminal: answers, notices and recovery go to the output, tool
// events to the calls, and facts for the end of the run into the result. It owns none of these, so
// all five must outlive it.
class AskView final : public TurnView {
 public:
  // All lent.
  AskView(AskOutput& output, AskCalls& calls, SeenNotices& notices, const RunBase& base, AskResult& result)
      : output_(output), calls_(calls), notices_(notices), base_(base), result_(result) {}

  void assistantOutput(const AssistantOutput& output) override { output_.answer(output); }
  void notice(std::string_view text, NoticeLevel level, bool once) override;
  void event(const AgentEvent& event) override;
  void showRecovery(const ModelRecovery& recovery) override { output_.recovery(recovery); }
  std::string providerError(int status, std::string_view said,
                            std::optional<CredentialKind> credential) override;
  void toolEvent(const ToolEvent& event) override { calls_.onEvent(event); }

 private:
  AskOutput& output_;
  AskCalls& calls_;
  // Consulted just for notices sent with `once`; others are neither checked nor marked.
  SeenNotices& notices_;
  const RunBase& base_;
  // Written by event and providerError while turns run.
  AskResult& result_;
};

}  // namespace tarv
