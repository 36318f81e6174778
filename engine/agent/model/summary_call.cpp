#include "engine/agent/model/summary_call.h"

#include "engine/agent/model/failure_class.h"
#include "engine/agent/model/model_call.h"
#include "engine/base/system/clock.h"
#include "engine/base/text/utf8.h"
#include "engine/providers/build_call.h"
#include "engine/providers/failure.h"
#include "engine/providers/request_size.h"

namespace tarv {
namespace {

constexpr std::uint64_t longestReply = 8u << 20;

Result<std::string> textOf(ModelReply& reply) {
  const bool cut = reply.finish == FinishReason::length;
  if (!reply.calls.empty() || !(cut || reply.finish == FinishReason::stop) || !utf8::isValid(reply.text) ||
      reply.text.size() > longestReply) {
    log::trace("context_compaction", "summary refused finish_reason={} bytes={} calls={}",
               finishReasonName(reply.finish.value_or(FinishReason::other)), reply.text.size(),
               reply.calls.size());
    return fail(Error::ModelFailed);
  }
  if (cut) reply.text.resize(reply.text.rfind('\n') + 1);
  return std::move(reply.text);
}

}  // namespace

Result<std::string> SummaryCaller::ask(const compaction::NotesRequest& notes) {
  status_.begin();
  while (true) {
    CallFailureNote note;
    ModelCallOutcome outcome = call(makeRequest(notes), note);
    std::optional<RetryFailure> retry;
    Error error = Error::None;
    if (!outcome) {
      error = outcome.error();
      if (error == Error::Cancelled || error == Error::OutOfMemory) return fail(error);
      retry = model::classifyError(error, note);
    } else if (const auto failure = model::refusalIn(*outcome)) {
      if (providers::isContextOverflow(*failure)) return fail(Error::SummaryTooLong);
      if (failure->kind == ProviderErrorKind::unauthorized && !std::exchange(renewed_, true) &&
          TRY(renew_(*failure)))
        continue;
      retry = model::classifyFailure(*failure,
                                     turn_.credential ? std::optional(turn_.credential->kind) : std::nullopt);
    } else {
      status_.succeeded();
      return textOf(std::get<ModelReply>(*outcome));
    }
    if (!retry || retry->failure == FailureClass::rejected) return fail(Error::ModelFailed);
    if (!TRY(status_.waitAfter(*retry, error))) {
      status_.abandon();
      return fail(Error::RetryLimitExceeded);
    }
  }
}

ModelCallRequest SummaryCaller::makeRequest(const compaction::NotesRequest& notes) const {
  ModelCallRequest request = request_;
  request.readyBody.reset();
  request.purpose = CallPurpose::compaction;
  request.answerLimit = longestReply + 1;
  request.credential = turn_.credential;
  if (!notes.afterConversation) {
    request.instructions = {{.role = Role::system, .text = notes.system}};
    request.messages = {};
    request.tools.clear();
    const auto& efforts = turn_.capabilities.efforts;
    const auto none = std::ranges::find(efforts, std::string_view("none"), &ReasoningEffort::text);
    request.options.effort = none == efforts.end() ? std::nullopt : std::optional(*none);
    request.options.maxOutputTokens = requestSize::outputTokenCap(turn_.capabilities, std::nullopt);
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
