// What becomes of an answer: most can be used; the others are asked for again, or end the turn.
#include <fmt/format.h>

#include "engine/agent/model/failure_class.h"
#include "engine/agent/model/model_caller.h"
#include "engine/base/system/trace.h"
#include "engine/base/text/text.h"
#include "engine/base/text/utf8.h"
#include "engine/tools/call_titles.h"

namespace tarv {
namespace {

constexpr std::string_view unreadableCall = "MALFORMED_FUNCTION_CALL";

// The causes that a reply names win over its class: kind decides only if neither the filter nor
// one of the two stream failures applies.
RetryFailure failureOf(const ModelReply& reply, ReplyClass kind) {
  if (reply.finish == FinishReason::contentFilter) return {.failure = FailureClass::contentFilter};
  if (reply.streamFailure == StreamFailure::rateLimited) return {.failure = FailureClass::rateLimited};
  if (reply.streamFailure == StreamFailure::timeout) return {.failure = FailureClass::dropped};
  return {.failure = kind == ReplyClass::incomplete ? FailureClass::dropped : FailureClass::server};
}

RetryFailure labelledFailureOf(const ModelReply& reply, ReplyClass kind) {
  RetryFailure failure = failureOf(reply, kind);
  std::string_view said = reply.failureDetail;  // "overloaded: Try later"
  if (const std::size_t code = said.find(": "); code != std::string_view::npos) said.remove_prefix(code + 2);
  failure.label = model::labelSaying(failure.failure, said);
  return failure;
}

}  // namespace

Ending model::blockedAnswer() {
  Ending ending = Ending::failed(
      "content_filter",
      "The provider's content filter blocked the answer. Rephrase your message and send it again.",
      Error::ModelError);
  ending.stop = StopReason::refusal;
  return ending;
}

// `usable` tells two meanings of an empty result apart: with true the reply is taken, with false
// the model is asked again. For a broken or blocked reply it stays as the caller set it. An
// inconsistent reply goes on, too: calls that came with the finish reason stop are kept, while
// toolCalls without a call ends the turn in checkCalls.
Result<ModelCaller::MaybeEnding> ModelCaller::onReply(ModelReply& reply, bool foreign, bool& usable) {
  const ReplyClass kind = model::classifyReplyEnd(reply);
  if (kind == ReplyClass::incomplete || kind == ReplyClass::blocked) return onBadReply(reply, kind);
  usable = true;
  MaybeEnding ending = foreign ? TRY(onForeignReply(reply, usable)) : std::nullopt;
  if (usable && !ending) ending = TRY(checkCalls(reply));
  usable = usable && !ending;
  return ending;
}

// An answer that the provider broke off or blocked.
Result<ModelCaller::MaybeEnding> ModelCaller::onBadReply(const ModelReply& reply, ReplyClass kind) {
  // Goes before the general handling: the model has to hear that its call was bad, which a mere
  // repetition of the request wouldn't tell it.
  if (reply.completed && reply.finish == FinishReason::providerError && reply.rawFinish == unreadableCall)
    return onUnreadableCall(reply);

  const bool cut = kind == ReplyClass::incomplete;
  Ending ending =
      reply.finish == FinishReason::contentFilter
          ? model::blockedAnswer()
          : Ending::failed(
                cut ? "stream_interrupted" : "provider_error",
                fmt::format("The model's answer broke off{}{}. Continue with a follow-up prompt if needed.",
                            reply.failureDetail.empty() ? "" : ": ", reply.failureDetail),
                cut ? Error::StreamInterrupted : Error::ModelError);
  const RetryFailure failure = labelledFailureOf(reply, kind);
  if (failure.failure == FailureClass::server && saysTheSame(reply.text, 2)) {
    status_.gaveUp(failure.failure);
    return ending;
  }
  return waitOrEnd(failure, *ending.error, std::move(ending));
}

Result<ModelCaller::MaybeEnding> ModelCaller::onUnreadableCall(const ModelReply& reply) {
  const std::string tool = reply.calls.empty() ? "" : tools::callTarget(reply.calls.front().name);
  // The first two unreadable calls are explained to the model, the second time with the advice to
  // make smaller ones; the third ends the turn.
  const bool last = ++unreadableCalls_ >= 3;
  log::event(turn_.trace(), "agent", last ? "malformed_tool_call_failed" : "malformed_tool_call_feedback",
             "count={} tool_call_count={}", unreadableCalls_, reply.calls.size());
  if (last) {
    status_.succeeded();
    return Ending{.reason = "malformed_tool_call",
                  .message =
                      "The model's tool call could not be read 3 times in a row (provider reason: "
                      "MALFORMED_FUNCTION_CALL). Continue with a follow-up prompt if needed."};
  }
  turn::sayOperational(turn_,
                       "The model's tool call could not be read (provider reason: MALFORMED_FUNCTION_CALL). "
                       "Asking it to try again.");
  turn::tellModel(
      turn_, unreadableCalls_ > 1
                 ? fmt::format("Your tool call{} could not be read again ({}), and tarv did not run it. Long "
                               "or deeply nested arguments often cause this: make smaller calls with short "
                               "arguments, such as writing a large file in several steps, or answer in text.",
                               tool, unreadableCall)
                 : fmt::format("Your last tool call{} could not be read: the provider reported {}, and tarv "
                               "did not run it. Call the tool again with arguments that are valid JSON and "
                               "match its schema, or answer in text.",
                               tool, unreadableCall));
  return std::nullopt;
}

// Whether the model has read texts in another language: its answer may have to quote them.
bool ModelCaller::readsForeignTexts() const {
  // One foreign message is enough. Earlier answers of the model count, user messages and uncertain
  // verdicts don't, and what lies beyond the prefix isn't looked at.
  const auto isForeign = [this](const ModelMessage& message) {
    const text::ScriptVerdict verdict = text::detectScript(utf8::prefix(message.text, 4096));
    return message.role != Role::user && verdict.definite && verdict.script != turn_.language;
  };
  return std::ranges::any_of(turn_.instructions, isForeign) || std::ranges::any_of(turn_.messages, isForeign);
}

// The user has seen nothing of such an answer. Its tool calls are as good as any.
Result<ModelCaller::MaybeEnding> ModelCaller::onForeignReply(ModelReply& reply, bool& usable) {
  // The text was held back because of its language, so it has to be shown here, or the user would
  // miss it.
  if (readsForeignTexts()) {
    turn::showAnswer(turn_, reply.text);
    return std::nullopt;
  }
  log::event(turn_.trace(), "agent", "response_language_mismatch", "retried={}", languageRetried_);
  // With calls the work can go on: only the text is dropped, and the replay is fitted to the calls
  // alone. `usable` stays true, so onReply still sends them through checkCalls.
  if (!reply.calls.empty()) {
    TRY(model::fitReplay(turn_, reply, false));
    reply.text.clear();
    return std::nullopt;
  }
  usable = false;
  // The first time, the result is empty with `usable` false, and languageRetry makes
  // assembleRequest add its correction to the request. With the flag already set, the turn ends
  // instead.
  if (std::exchange(languageRetried_, true)) {
    return Ending::failed(
        "response_language_mismatch",
        "The model answered in a different language.\n└ Retry, or name the language in your message.",
        Error::ResponseLanguageMismatch);
  }
  tuning_.languageRetry = true;
  return std::nullopt;
}

// Some servers count the calls of each answer from the start: there a call under a known id is a new one. It
// shows in the ids that had to be replaced, or in a call that comes again although it was dropped.
bool ModelCaller::numbersCallsAnew() const {
  // The flag lasts no longer than this object; replaced ids in the messages are evidence even
  // before a call was dropped.
  return repeatsDropped_ || std::ranges::any_of(turn_.messages, [](const ModelMessage& message) {
           return std::ranges::any_of(message.calls,
                                      [](const ToolCall& call) { return call.id.starts_with("tarv_call_"); });
         });
}

// Calls that can't be told apart are not run. Some providers repeat calls that were answered long ago.
Result<ModelCaller::MaybeEnding> ModelCaller::checkCalls(ModelReply& reply) {
  // Has to come first: what follows looks calls up by id, which means nothing while ids may be
  // absent or double. One bad call rejects the whole list.
  if (const auto problem = model::checkCallList(reply)) {
    log::event(turn_.trace(), "agent", "authoritative_tool_admission_rejected", "problem={}",
               problem->detail);
    return Ending::failed(
        std::string(problem->ending),
        "The model's tool calls could not be used. Continue with a follow-up prompt if needed.",
        problem->error);
  }
  // Asked before repeats are taken out, so that a list emptied below isn't mistaken for an
  // announcement without calls.
  if (reply.finish == FinishReason::toolCalls && reply.calls.empty()) {
    return Ending::failed(
        "invalid_tool_finish",
        "The model announced a tool call but made none. Continue with a follow-up prompt if needed.",
        Error::ModelError);
  }
  const auto answered = [&](const ToolCall& call) {
    return std::ranges::any_of(turn_.messages, [&](const ModelMessage& message) {
      return message.role == Role::tool && message.callId == call.id;
    });
  };
  // On such a server a known id belongs to a fresh call that has to run. With 12 messages, call_1
  // becomes tarv_again_12_call_1 and the old id goes to provisionalId; calls with unknown ids keep
  // theirs. The new id isn't that of the old answer, so the drop below spares the call.
  if (numbersCallsAnew() && std::ranges::any_of(reply.calls, answered)) {
    for (ToolCall& call : reply.calls) {
      if (answered(call))
        call.provisionalId =
            std::exchange(call.id, fmt::format("tarv_again_{}_{}", turn_.messages.size(), call.id));
    }
    reply.replay.clear();  // it names the old ids
  }
  // The first repeat is dropped and sets repeatsDropped_. If an answered id comes once more,
  // numbersCallsAnew says yes, and the call is renamed and kept instead.
  if (const std::size_t dropped = std::erase_if(reply.calls, answered)) {
    repeatsDropped_ = true;
    log::event(turn_.trace(), "agent", "provider_tool_recovery_duplicate_suppressed", "calls={}", dropped);
    TRY(model::fitReplay(turn_, reply, true));
    // The finish reason toolCalls would no longer fit the empty list. Text that is left makes it a
    // normal stop, a blank one makes it other.
    if (reply.calls.empty())
      reply.finish = text::trim(reply.text).empty() ? FinishReason::other : FinishReason::stop;
  }
  return std::nullopt;
}

void ModelCaller::noteServedTier(const ModelReply& reply) {
  if (!turn_.options.ultrafast) return;
  // The tier's value is the index into this list, so the order has to follow ServiceTier.
  constexpr std::string_view names[] = {"standard", "flex", "priority", "ultrafast"};
  log::event(turn_.trace(), "agent", "ultrafast_served_tier", "tier={}",
             reply.tier ? names[static_cast<std::size_t>(*reply.tier)] : "unconfirmed");
  // A reply that names no tier counts as unconfirmed and leads to the notice, too. The log entry
  // is written each time, the notice given once.
  if (reply.tier == ServiceTier::ultrafast) return;
  if (std::exchange(slowerTierTold_, true)) return;
  turn::sayOperational(turn_,
                       "Ultrafast was requested, but Gateway did not confirm it was served; this response "
                       "may have used a standard or lower tier.");
}

}  // namespace tarv
