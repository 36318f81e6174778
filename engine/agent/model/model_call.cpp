/*
 * Sends one request to the provider and shows its answer while it streams in. callModel connects a
 * LiveAnswer to the request's event callback; each event updates the status or the shared CallEnd,
 * and text goes to the view at once or waits there until its script is known. When the provider
 * returns, finish must run before recordOf, because whether text was shown is settled only then.
 * After that the record is stored, the hooks are told and the usage is booked.
 */
#include "engine/agent/model/model_call.h"

#include "engine/agent/calls/call_activity.h"
#include "engine/agent/model/call_status.h"
#include "engine/agent/turn/turn_hooks.h"
#include "engine/base/system/clock.h"
#include "engine/base/system/trace.h"
#include "engine/base/text/tokens.h"
#include "engine/providers/build_call.h"

namespace tarv::model {
namespace {

using Output = AssistantOutput::Kind;

constexpr std::size_t longestDoubt = 4096;  // bytes of an answer that tell its language

// Passes an answer on to the user as it streams in.
class LiveAnswer {
 public:
  // Without a language in the turn, language_ is empty and text is shown from the first piece. The
  // object keeps references to the turn, the status and the CallEnd, so all three must outlive it.
  LiveAnswer(const TurnState& turn, CallStatus& status, bool continues, CallEnd& end)
      : turn_(turn), status_(status), language_(turn.language), continues_(continues), end_(end) {}

  void take(const StreamEvent& event) {
    // The first event of whatever kind counts as the response, even if it brings no text.
    if (!std::exchange(responding_, true)) status_.responding();
    std::visit([this](const auto& piece) { on(piece); }, event);
  }

  // What was held back until its language was sure.
  void finish(bool answered) {
    end_.outputTokens = tokens_.total();
    // Short answers may never get a definite verdict; they are released here unless they are
    // definitely foreign. If the call gave no reply, the text stays held back whatever its script.
    if (language_ && answered && !isForeign()) release();
    // release clears language_, so this is true only for text that was never shown.
    end_.heldBack = language_.has_value() && !end_.text.empty();
  }

 private:
  void on(const stream::TextPiece& piece) {
    if (piece.text.empty()) return;
    report(TurnStatus::generating);
    tokens_.add(piece.text);
    // Collected even while it is not shown, because the script test, the caller's partial text and
    // the repeat check need all of it.
    end_.text += piece.text;
    if (!language_) return show(piece.text);
    // Past this size the growing text is not scanned again for each piece; it waits for finish to
    // decide.
    if (end_.text.size() > longestDoubt) return;
    const text::ScriptVerdict verdict = text::detectScript(end_.text);
    if (verdict.definite && verdict.script == *language_) release();
  }
  // Thoughts are shown without the script test, so they may appear while the answer itself is held
  // back.
  void on(const stream::ReasoningPiece& piece) {
    report(TurnStatus::thinking);
    tokens_.add(piece.text);
    if (!piece.text.empty()) turn_.host.view.thought(piece.text);
  }
  void on(const stream::ReasoningStarted&) { report(TurnStatus::thinking); }
  void on(const stream::CallStarted& call) {
    report(TurnStatus::running);
    // Some providers tell a call again once its arguments are there.
    if (std::ranges::find(end_.begunCalls, call.id, &BegunCall::id) == end_.begunCalls.end()) {
      if (shown_) turn_.host.view.assistantOutput({.kind = Output::answerBreak});
      // The list is capped at 64; later calls still reach activity_. The strings are copied
      // because the list outlives the event.
      if (end_.begunCalls.size() < 64)
        end_.begunCalls.push_back({std::string(call.id), std::string(call.name)});
    }
    activity_.tell(call.id, call.name, call.arguments);
  }
  void on(const stream::ArgumentsPiece& piece) {
    report(TurnStatus::running);
    tokens_.add(piece.text);
  }
  void on(const stream::ArgumentsSoFar& call) { activity_.tell(call.id, call.name, call.arguments); }
  // LATER: clients that show searches hear of their end here; until then it is told with the other calls.
  void on(const stream::CallComplete&) {}

  // Needs language_ to be set. An indefinite verdict does not count as foreign.
  bool isForeign() const {
    const text::ScriptVerdict verdict = text::detectScript(end_.text);
    return verdict.definite && verdict.script != *language_;
  }
  // language_ is cleared first, so the pieces that follow go straight to show. What was collected
  // goes out as one piece.
  void release() {
    language_.reset();
    if (!end_.text.empty()) show(end_.text);
  }
  // The first visible text waits for the prompt to be recorded and opens the output; later pieces
  // are only appended.
  void show(std::string_view text) {
    if (!std::exchange(shown_, true)) {
      turn_.host.recorder.awaitPrompt();
      turn_.host.view.assistantOutput({.kind = Output::started, .continues = continues_});
    }
    turn_.host.view.assistantOutput({.kind = Output::source, .text = text});
  }
  // Sends only changes of status, not one event per piece. Thinking time is added when another
  // status follows: thinking from 1000 to 4500 ms adds 3500.
  void report(TurnStatus now) {
    const auto before = std::exchange(reported_, now);
    if (before == now) return;
    const std::int64_t time = clock::monotonicMs();
    if (before == TurnStatus::thinking) end_.thinkingMs += static_cast<std::uint64_t>(time - since_);
    since_ = time;
    turn_.host.view.event(event::StatusChanged{now});
  }

  const TurnState& turn_;
  CallStatus& status_;
  std::optional<text::Script> language_;  // while the text is held back
  const bool continues_;
  CallEnd& end_;
  // Built from turn_, so it must stay declared after it: members are initialised in the order of
  // their declaration.
  CallActivity activity_{turn_.host, turn_.id};
  text::TokenCounter tokens_;
  std::optional<TurnStatus> reported_;
  std::int64_t since_ = 0;
  bool responding_ = false;
  bool shown_ = false;
};

std::optional<std::string> textOrNothing(const std::string& text) {
  return text.empty() ? std::nullopt : std::optional(text);
}

// The same usage goes to the turn's total, the recorder and the view's context display; call it
// once per reply, or the totals count it twice.
void book(TurnState& turn, const ModelReply& reply) {
  const TurnHost& host = turn.host;
  turn.usage.add(reply.usage);
  host.recorder.addUsage(reply.usage);
  host.view.contextUse(reply.usage.input, reply.usage.output);
  if (!reply.servedModel.empty()) host.view.event(event::ServedModel{reply.servedModel});
}

}  // namespace

// Must run before the record is appended to the turn. The clamp keeps a clock that was set back
// from becoming a huge unsigned duration.
ModelCallRecord recordOf(const TurnState& turn, const CallEnd& end, std::int64_t startedAt) {
  const ModelRef& model = turn.options.model;
  ModelCallRecord record{
      .atMs = startedAt,
      .elapsedMs = static_cast<std::uint64_t>(std::max<std::int64_t>(0, clock::nowMs() - startedAt)),
      .provider = std::string(base::providerName(model.provider)),
      .model = model.model,
      .showedText = end.showed(),
      .afterSteps = turn.record.turn.steps.size(),
      .afterSteering = turn.record.turn.steering.size()};
  if (!end.outcome) {
    record.outcome = end.outcome.error() == Error::Cancelled ? ModelCallRecord::Outcome::cancelled
                                                             : ModelCallRecord::Outcome::failed;
    record.failure = errorName(end.outcome.error());
  } else if (const auto* failure = std::get_if<ProviderFailure>(&*end.outcome)) {
    record.outcome = ModelCallRecord::Outcome::failed;
    record.failure = providers::errorKindName(failure->kind);
    record.retryAfterSeconds = failure->retryAfterSeconds;
  } else {
    const ModelReply& reply = std::get<ModelReply>(*end.outcome);
    // An incomplete reply is marked as failed, but its usage and identifiers are still kept below.
    if (!reply.completed) record.outcome = ModelCallRecord::Outcome::failed;
    record.servedBy = textOrNothing(reply.servedBy);
    record.servedModel = textOrNothing(reply.servedModel);
    record.generationId = textOrNothing(reply.generationId);
    if (reply.finish) record.finish = finishReasonName(*reply.finish);
    record.inputTokens = reply.usage.input;
    record.outputTokens = reply.usage.output;
  }
  return record;
}

CallEnd callModel(TurnState& turn, ModelCallRequest request, CallStatus& status, bool continues) {
  // Starts as a failure, so that an outcome never filled in cannot pass for an answer.
  CallEnd end{.outcome = fail(Error::Unexpected)};
  LiveAnswer live(turn, status, continues, end);
  turn.host.view.event(event::StatusChanged{TurnStatus::working});
  // Captures a local by reference, so no event may arrive after this function returns.
  request.onEvent = [&live](const StreamEvent& event) { live.take(event); };

  turn::tellRequestHooks(turn);
  const std::int64_t startedAt = clock::nowMs();
  end.outcome = providers::buildCallOutcome(*turn.options.provider, std::move(request), end.note);
  const ModelReply* reply = end.outcome ? std::get_if<ModelReply>(&*end.outcome) : nullptr;
  live.finish(reply != nullptr);
  // Stored before the reply hooks run, since they are given this very entry.
  turn.record.turn.modelCalls.push_back(recordOf(turn, end, startedAt));
  turn::tellReplyHooks(turn, turn.record.turn.modelCalls.back());
  turn.thinkingMs += end.thinkingMs;
  // The estimate stands in only where the provider reported no output count: a call that broke
  // after about 300 streamed tokens adds those 300, while a reply with a count is booked below
  // instead.
  if (!reply || !reply->usage.output) turn.estimatedOutput += end.outputTokens;
  if (reply) book(turn, *reply);
  return end;
}

void closeCall(const TurnState& turn, const BegunCall& call, ToolOutcome outcome, std::string why) {
  turn.host.view.toolEvent({.kind = ToolEvent::Kind::ended,
                            .turnId = turn.id,
                            .callId = call.id,
                            .toolName = call.name,
                            .outcome = outcome,
                            .text = std::move(why)});
}

}  // namespace tarv::model
