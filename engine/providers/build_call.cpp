/*
 * Runs one provider call between fixed checks and reports its course to an observer.
 * buildCallOutcome wraps the request's admit and onEvent, so the backend drives the Reporter just
 * by calling them. The started event comes first and ended last, whether the call gave a reply, a
 * refusal or an error.
 */
#include "engine/providers/build_call.h"

#include "engine/base/cancel.h"
#include "engine/base/system/trace.h"
#include "engine/providers/failure.h"
#include "engine/providers/request_rules.h"

namespace tarv::providers {
namespace {

bool isOutput(const StreamEvent& event) {
  if (const auto* piece = std::get_if<stream::TextPiece>(&event)) return !piece->text.empty();
  if (const auto* piece = std::get_if<stream::ReasoningPiece>(&event)) return !piece->text.empty();
  return std::holds_alternative<stream::CallStarted>(event) ||
         std::holds_alternative<stream::CallComplete>(event) ||
         std::holds_alternative<stream::ReasoningStarted>(event);
}

// Tells the observer about one call; does nothing for a call that nobody watches.
class Reporter {
 public:
  explicit Reporter(const ModelCallRequest& request) : request_(request) {
    if (request.observer) event_.call = request.observer->takeCallNumber();
    event_.request = &request;
  }

  void tell(ModelCallEvent::Kind kind) {
    event_.kind = kind;
    if (request_.observer) request_.observer->onModelCall(event_);
  }
  void tellEnd(const ModelCallOutcome& outcome, bool cancelled) {
    event_.cancelled = cancelled;
    if (!outcome) {
      event_.failure = errorName(outcome.error());
    } else if (const auto* failure = std::get_if<ProviderFailure>(&*outcome)) {
      event_.failure = errorKindName(failure->kind);
    } else {
      // Points into the caller's outcome, so it is good only during the event.
      event_.reply = &std::get<ModelReply>(*outcome);
    }
    tell(ModelCallEvent::Kind::ended);
  }

 private:
  const ModelCallRequest& request_;
  ModelCallEvent event_{};
};

}  // namespace

ModelCallOutcome buildCallOutcome(ProviderBackend& backend, ModelCallRequest request, CallFailureNote& note) {
  const auto cancelled = [&request] { return request.control.cancel.cancelled(); };
  // A call cancelled this early takes no number and raises no events.
  if (cancelled()) return fail(Error::Cancelled);
  Reporter reporter(request);
  reporter.tell(ModelCallEvent::Kind::started);

  note = {};
  bool asked = false;
  request.admit = [&, ask = std::move(request.admit)]() -> Result<> {
    // Set even when ask refuses, so a refused call can't ask again.
    if (std::exchange(asked, true)) return fail(Error::ProviderAdmissionRepeated);
    if (ask) TRY(ask());
    note.admitted = true;
    reporter.tell(ModelCallEvent::Kind::admitted);
    log::event(request.trace, "provider", "provider_admitted", "model={}", request.model.model);
    return {};
  };
  if (request.observer) {
    request.onEvent = [&reporter, told = false,
                       pass = std::move(request.onEvent)](const StreamEvent& event) mutable {
      // told keeps firstOutput to one event per call; pieces with empty text don't count.
      if (!told && isOutput(event)) {
        told = true;
        reporter.tell(ModelCallEvent::Kind::firstOutput);
      }
      if (pass) pass(event);
    };
  }

  // The lambda catches the early returns of TRY, so tellEnd runs after a failed check too. The
  // wrapped handlers refer to reporter and asked on this stack, so the backend must not use them
  // after call returns.
  ModelCallOutcome outcome = [&]() -> ModelCallOutcome {
    TRY(checkPrompt(request));
    ModelCallOutcome answer = backend.call(request, note);
    // An answer without a question asked is no answer.
    if (answer && !asked) return fail(Error::ProviderAdmissionMissing);
    return answer;
  }();
  // A cancelled token counts even when an answer came through.
  reporter.tellEnd(outcome, cancelled() || (!outcome && outcome.error() == Error::Cancelled));
  return outcome;
}

}  // namespace tarv::providers
