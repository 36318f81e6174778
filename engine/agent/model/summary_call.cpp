/*
 * Gets the notes of a compaction from a model, or a block that the provider itself makes of the
 * conversation. ask tries the turn's own model through askModel and then, on the gateway and for
 * notes asked apart from the conversation, one other model; askProvider makes a single call. Both
 * go through call, which enters each attempt in the turn's record. renewed_ and unreachable_
 * outlast a single ask: the credential is renewed once at most, and an own model that was out of
 * reach isn't called again by ask.
 */
#include "engine/agent/model/summary_call.h"

#include "engine/agent/model/failure_class.h"
#include "engine/agent/model/model_call.h"
#include "engine/base/system/clock.h"
#include "engine/base/text/text.h"
#include "engine/base/text/utf8.h"
#include "engine/providers/build_call.h"
#include "engine/providers/failure.h"
#include "engine/providers/gateway_replay.h"
#include "engine/providers/request_size.h"

namespace tarv {
namespace {

constexpr std::uint64_t longestReply = 8u << 20;

// Refuses a reply with tool calls, with invalid UTF-8 or with more than 8388608 bytes. A missing
// finish reason equals neither stop nor length, so it is refused too.
Result<std::string> textOf(ModelReply& reply) {
  const bool cut = reply.finish == FinishReason::length;
  if (!reply.calls.empty() || !(cut || reply.finish == FinishReason::stop) || !utf8::isValid(reply.text) ||
      reply.text.size() > longestReply) {
    log::trace("context_compaction", "summary refused finish_reason={} bytes={} calls={}",
               finishReasonName(reply.finish.value_or(FinishReason::other)), reply.text.size(),
               reply.calls.size());
    return fail(Error::ModelFailed);
  }
  // Drops the unfinished last line: "a\nbc" becomes "a\n". Without a line break npos + 1 wraps to
  // 0 and the text becomes empty, which ask takes for no answer.
  if (cut) reply.text.resize(reply.text.rfind('\n') + 1);
  return std::move(reply.text);
}

}  // namespace

Result<std::string> SummaryCaller::ask(const compaction::NotesRequest& notes) {
  const std::string& own = turn_.options.model.model;
  auto reply = unreachable_ ? fail(Error::RetryLimitExceeded) : askModel(notes, own, true);
  // Once set it stays set, since the line above then yields the same error without a call.
  unreachable_ = !reply && reply.error() == Error::RetryLimitExceeded;
  // A cancelled call counts as answered, so that no second model is asked after it. A blank reply
  // doesn't count.
  const bool answered = reply ? !text::isBlank(*reply) : reply.error() == Error::Cancelled;
  if (answered || notes.afterConversation || turn_.options.model.provider.kind != ProviderKind::gateway)
    return reply;
  const std::string other = otherModel();
  log::trace("context_compaction", "fallback model={} after={}", other,
             reply ? "empty_summary" : errorName(reply.error()));
  auto second = askModel(notes, other, false);
  // If both models fail, the first one's SummaryTooLong is kept, or the caller would only see the
  // second error. A cancellation of the second call still wins.
  const bool tooLong = !reply && reply.error() == Error::SummaryTooLong;
  return !second && second.error() != Error::Cancelled && tooLong ? reply : second;
}

// Of another vendor.
std::string SummaryCaller::otherModel() const {
  const std::string& own = turn_.options.model.model;
  const auto isListed = [&](const std::string& model) {
    const auto info = turn_.host.facts.modelInfo(model, false);
    return info && info->known;
  };
  const std::string cheap =
      text::startsWithIgnoreCase(own, "zai/") ? "deepseek/deepseek-v4.1-flash" : "zai/glm-5.3";
  // Both must be known to the host. If either isn't, an anthropic/ model falls back to the openai/
  // one and others to the anthropic/ one.
  if (isListed(own) && isListed(cheap)) return cheap;
  return own.starts_with("anthropic/") ? "openai/gpt-6-sol" : "anthropic/claude-sonnet-5";
}

// `insist`: waits and tries again.
Result<std::string> SummaryCaller::askModel(const compaction::NotesRequest& notes, const std::string& model,
                                            bool insist) {
  status_.begin();
  while (true) {
    CallFailureNote note;
    // Built anew on each pass, because makeRequest reads the turn's credential as it stands then.
    ModelCallOutcome outcome = call(makeRequest(notes, model), note);
    std::optional<RetryFailure> retry;
    Error error = Error::None;
    if (!outcome) {
      error = outcome.error();
      if (error == Error::Cancelled || error == Error::OutOfMemory) return fail(error);
      retry = model::classifyError(error, note);
    } else if (const auto failure = model::refusalIn(*outcome)) {
      if (providers::isContextOverflow(*failure)) return fail(Error::SummaryTooLong);
      // The exchange comes after the check of the kind, so other failures don't use up the one
      // renewal. It is used up even when renew_ finds no new credential.
      if (failure->kind == ProviderErrorKind::unauthorized && !std::exchange(renewed_, true) &&
          TRY(renew_(*failure)))
        continue;
      retry = model::classifyFailure(*failure,
                                     turn_.credential ? std::optional(turn_.credential->kind) : std::nullopt);
    } else {
      status_.succeeded();
      return textOf(std::get<ModelReply>(*outcome));
    }
    // Without `insist` the first failure ends it here, whatever its class, and only a renewed
    // credential gives a second call.
    if (!retry || !insist || retry->failure == FailureClass::rejected) return fail(Error::ModelFailed);
    // ask recognises this RetryLimitExceeded and sets unreachable_ by it.
    if (!TRY(status_.waitAfter(*retry, error))) {
      status_.abandon();
      return fail(Error::RetryLimitExceeded);
    }
  }
}

Result<std::optional<compaction::ProviderBlock>> SummaryCaller::askProvider(std::size_t messages) {
  ModelCallRequest request = request_;
  // The ready body belongs to the uncut request, so it has to go before messages are taken off the
  // end.
  request.readyBody.reset();
  request.purpose = CallPurpose::compaction;
  request.options.compactContext = true;
  while (request.messages.size() > messages) request.messages.pop_back();
  CallFailureNote note;
  ModelCallOutcome outcome = call(std::move(request), note);
  // Other errors and refusals aren't tried again; they end as nullopt below, as does a reply that
  // isn't a compaction item.
  if (!outcome && outcome.error() == Error::Cancelled) return fail(Error::Cancelled);
  auto* reply = outcome ? std::get_if<ModelReply>(&*outcome) : nullptr;
  const bool made = reply && reply->calls.empty() && utf8::isValid(reply->text) &&
                    (reply->finish == FinishReason::stop || reply->finish == FinishReason::other) &&
                    gateway::isCompactionItem(reply->replay);
  log::trace("context_compaction", "event=provider_block model={} made={}", turn_.options.model.model, made);
  if (!made) return std::nullopt;
  return compaction::ProviderBlock{.provider = std::string(base::providerName(turn_.options.model.provider)),
                                   .model = turn_.options.model.model,
                                   .text = std::move(reply->text),
                                   .partsJson = std::move(reply->replay),
                                   .runtimeContext = turn_.context.baseline()};
}

ModelCallRequest SummaryCaller::makeRequest(const compaction::NotesRequest& notes,
                                            const std::string& model) const {
  ModelCallRequest request = request_;
  request.readyBody.reset();
  request.purpose = CallPurpose::compaction;
  // One byte more than textOf accepts, so a text that fills this limit is refused there and not
  // taken for a whole one.
  request.answerLimit = longestReply + 1;
  request.credential = turn_.credential;
  // Keeps the request's model, instructions and tools, and cuts the messages back to as many as
  // the turn has. ask never comes here with another model, as it returns before the fallback for
  // such notes.
  if (notes.afterConversation) {  // without what only the turn's own request tells the model
    while (request.messages.size() > turn_.messages.size()) request.messages.pop_back();
  } else {
    const bool own = model == turn_.options.model.model;
    const ModelCapabilities known = own ? turn_.capabilities : turn_.options.provider->capabilities(model);
    request.model.model = model;
    request.instructions = {{.role = Role::system, .text = notes.system}};
    request.messages = {};
    request.tools.clear();
    // Asks for no reasoning where the model offers that; otherwise the effort is left unset.
    const auto none = std::ranges::find(known.efforts, std::string_view("none"), &ReasoningEffort::text);
    request.options.effort = none == known.efforts.end() ? std::nullopt : std::optional(*none);
    request.options.supportedEfforts = known.efforts;
    request.options.maxOutputTokens = requestSize::outputTokenCap(known, std::nullopt);
  }
  request.messages.push_back({.role = Role::user, .text = notes.text});
  return request;
}

ModelCallOutcome SummaryCaller::call(ModelCallRequest request, CallFailureNote& note) {
  CallEnd end{.outcome = fail(Error::Unexpected)};
  const std::int64_t startedAt = clock::nowMs();
  end.outcome = providers::buildCallOutcome(*turn_.options.provider, std::move(request), end.note);
  ModelCallRecord record = model::recordOf(turn_, end, startedAt);
  record.compaction = true;
  // Failed calls are recorded as well, but usage is added only for a ModelReply. The outcome is
  // moved out last, since the record and the usage are read from it.
  turn_.record.turn.modelCalls.push_back(std::move(record));
  if (end.outcome) {
    if (const auto* reply = std::get_if<ModelReply>(&*end.outcome)) {
      turn_.usage.add(reply->usage);
      turn_.host.recorder.addUsage(reply->usage);
    }
  }
  note = end.note;
  return std::move(end.outcome);
}

}  // namespace tarv
