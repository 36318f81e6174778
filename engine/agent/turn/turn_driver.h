// The turn loop: asks the model, runs the tools that it calls, and asks again until there is an answer.
#pragma once

#include "engine/agent/calls/tool_round.h"
#include "engine/agent/model/cut_reply.h"
#include "engine/agent/model/model_caller.h"

namespace tarv {

class TurnDriver {
 public:
  explicit TurnDriver(TurnState& turn);

  // Goes from the prompt to whatever ends the turn. The caller finishes it.
  Ending run();

 private:
  using MaybeEnding = std::optional<Ending>;  // nothing: the turn goes on

  Result<MaybeEnding> beginStep();
  MaybeEnding takeUpInterrupted(bool steered);
  Result<MaybeEnding> runStep();
  Result<MaybeEnding> runTools(ModelReply reply, std::string promptAfterwards = {});
  Result<MaybeEnding> takeFinalAnswer(ModelReply reply);
  Result<MaybeEnding> takeEmptyReply(const ModelReply& reply);
  Result<MaybeEnding> takeCutReply(Answer answer);
  Result<MaybeEnding> stopUnlessSteered(Ending ending);
  Result<MaybeEnding> onCancel();
  void forgetOpenCalls(const ToolRound& round);
  void tellCutOff(const ToolCall& call);

  TurnState& turn_;
  ModelCaller model_;
  ToolRunner tools_;
  CutRecovery cuts_;

  bool answered_ = false;         // the model, in the step at hand
  std::string_view instruction_;  // on a call that was open before a restart
  std::string carriedText_;       // of cut answers that the next one goes on from
  unsigned stopsPutOff_ = 0;      // by hooks that wanted more work
  unsigned silentSteps_ = 0;      // tool steps in a row that said nothing to the user
  bool nudged_ = false;  // the last reply was empty, and the model was told
};

}  // namespace tarv
