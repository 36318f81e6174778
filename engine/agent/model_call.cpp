/*
 * Runs one model call and turns the events of the streaming answer into status changes and text
 * for the turn's host. callModel puts a LiveAnswer into the request, hands the request over and
 * returns the outcome as it came. The usage of a reply is added to the turn's totals and told to
 * the host; a failure or another kind of outcome adds nothing.
 */
#include "engine/agent/model_call.h"

#include "engine/providers/build_call.h"

namespace tarv::turn {
namespace {

// Passes a streamed answer on to the user.
class LiveAnswer {
 public:
  explicit LiveAnswer(const TurnHost& host) : host_(host) {}

  void operator()(const StreamEvent& event) {
    if (const auto* piece = std::get_if<stream::TextPiece>(&event)) {
      // The status goes out before the text. Pieces "Hel" and "lo" give generating, started,
      // "Hel", "lo": the second changes neither status_ nor started_.
      status(TurnStatus::generating);
      if (!std::exchange(started_, true)) show({.kind = AssistantOutput::Kind::started});
      show({.kind = AssistantOutput::Kind::source, .text = piece->text});
    } else if (const auto* thought = std::get_if<stream::ReasoningPiece>(&event)) {
      status(TurnStatus::thinking);
      if (host_.thought) host_.thought(thought->text);
    }
  }

 private:
  void show(const AssistantOutput& output) {
    if (host_.assistantOutput) host_.assistantOutput(output);
  }
  void status(TurnStatus now) {
    if (std::exchange(status_, now) != now && host_.event) host_.event(event::StatusChanged{now});
  }

  // Only a reference: the host has to outlive the request that carries this object.
  const TurnHost& host_;
  TurnStatus status_ = TurnStatus::working;
  bool started_ = false;
};

}  // namespace

ModelCallOutcome callModel(TurnState& state, ModelCallRequest request) {
  request.onEvent = LiveAnswer(state.host);
  CallFailureNote note;
  ModelCallOutcome outcome = providers::buildCallOutcome(*state.options.provider, std::move(request), note);
  if (const ModelReply* reply = outcome ? std::get_if<ModelReply>(&*outcome) : nullptr) {
    state.usage.add(reply->usage);
    if (state.host.addUsage) state.host.addUsage(reply->usage);
    if (state.host.contextUse) state.host.contextUse(reply->usage.input, reply->usage.output);
  }
  return outcome;
}

}  // namespace tarv::turn
