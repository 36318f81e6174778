/*
 * Sorts failed model calls into classes that decide about another try, and words them for the
 * user. Refusals go through classifyFailure, broken connections and streams through classifyError;
 * both may return nothing, which callers must handle as a failure without a class. refusalIn
 * brings a failure from the middle of a stream into the same ProviderFailure form as a refused
 * request, so the later steps need not tell them apart. Nothing here keeps state, but the order of
 * the tests matters, because one failure can satisfy several of them.
 */
#include "engine/agent/model/failure_class.h"

#include <fmt/format.h>

#include "engine/base/error_text.h"
#include "engine/base/secrets/redact.h"
#include "engine/base/text/display_text.h"
#include "engine/base/text/text.h"
#include "engine/base/text/utf8.h"
#include "engine/conversation/retry_notices.h"
#include "engine/providers/error_words.h"
#include "engine/providers/failure.h"

namespace tarv {
namespace {

// The cap of UINT32_MAX / 1000 = 4294967 seconds is applied before multiplying, so the product
// fits 32 bits: 5000000 seconds become 4294967000 ms instead of wrapping to a short wait. A
// missing value stays missing and does not become zero.
std::optional<std::uint32_t> milliseconds(std::optional<std::uint64_t> seconds) {
  if (!seconds) return std::nullopt;
  return static_cast<std::uint32_t>(std::min<std::uint64_t>(*seconds, UINT32_MAX / 1000) * 1000);
}

// Whole seconds, rounded down but never below one: 2999 ms are told as 2 seconds, 400 ms as 1.
std::string waited(std::uint32_t milliseconds) {
  return conversation::formatDuration(std::max(milliseconds / 1000, 1u));
}

// Whose expiry the user mends by signing in again.
bool isSignIn(std::optional<CredentialKind> kind) {
  // A missing credential compares unequal to every kind, so it gives false here.
  return kind == CredentialKind::tarvLogin || kind == CredentialKind::chatgptSubscription ||
         kind == CredentialKind::grokSubscription || kind == CredentialKind::googleSubscription;
}

}  // namespace

// Redaction comes before the cut, since a secret cut in half might no longer be recognised. If
// nothing is left, the label is empty too, not a bare class name with a colon.
std::string model::labelSaying(FailureClass kind, std::string_view said) {
  constexpr std::size_t longest = 100;
  const std::string words = text::collapseToOneLine(redact::redactSecrets(said), longest);
  return words.empty() ? "" : fmt::format("{}: {}", conversation::classLabel(kind), words);
}

// The first test that fits wins. An exhausted allowance is tested before the quota kind, so a
// failure with both becomes dailyLimit and keeps its delay, while quota carries none. Overflow is
// tested before the switch, or one that arrives as invalidRequest would end as rejected.
std::optional<RetryFailure> model::classifyFailure(const ProviderFailure& failure,
                                                   std::optional<CredentialKind> credential) {
  using Kind = ProviderErrorKind;
  if (failure.needsAnotherKey) return std::nullopt;
  const auto delay = milliseconds(failure.retryAfterSeconds);
  if (failure.allowanceExhausted) return RetryFailure{.failure = FailureClass::dailyLimit, .delay = delay};
  if (failure.kind == Kind::quotaExhausted) return RetryFailure{.failure = FailureClass::quota};
  if (providers::isContextOverflow(failure)) return RetryFailure{.failure = FailureClass::tooLong};
  // For the classes where the server's own hints matter: its words become the label, and its delay
  // and retry schedule are handed on.
  const auto passes = [&](FailureClass kind) {
    return RetryFailure{
        .failure = kind,
        .label = labelSaying(kind, providers::saidIn(providers::statusCode(failure), failure.message)),
        .delay = delay,
        .schedule = failure.retryScheduleMs};
  };
  // Goes before the switch, so the wish for a new request outweighs the kind that came with it.
  if (providers::wantsRequestAnew(failure)) return passes(FailureClass::dropped);
  switch (failure.kind) {
    case Kind::rateLimited:
      return passes(FailureClass::rateLimited);
    case Kind::serverError:
    case Kind::badGateway:
    case Kind::unavailable:
    case Kind::gatewayTimeout:
      return passes(FailureClass::server);
    // Only a login can be renewed by signing in; with a plain key or no credential there is no
    // class.
    case Kind::unauthorized:
      return isSignIn(credential) ? std::optional(RetryFailure{.failure = FailureClass::signIn})
                                  : std::nullopt;
    // Kinds not named above, such as forbidden and invalidRequest, carry neither label nor delay.
    default:
      return RetryFailure{.failure = FailureClass::rejected};
  }
}

// The transport class noted during the call takes precedence over the one derived from the error
// code.
std::optional<RetryFailure> model::classifyError(Error error, const CallFailureNote& note) {
  const auto transport = note.transport ? note.transport : providers::transportFailureClass(error);
  if (!transport) {
    // These errors mean that an answer ended too early. They count as dropped even without a
    // transport class; other errors without one give nothing.
    const bool cutOff = error == Error::HttpBodyCutOff || error == Error::HttpChunkTruncated ||
                        error == Error::HttpRequestTruncated || error == Error::EndOfStream ||
                        error == Error::IncompleteStream || error == Error::StreamClosed ||
                        error == Error::ResponsesStreamIncomplete;
    return cutOff ? std::optional(RetryFailure{.failure = FailureClass::dropped}) : std::nullopt;
  }
  switch (*transport) {
    case TransportFailureClass::unreachable:
      return RetryFailure{.failure = FailureClass::offline, .label = note.endpoint};
    case TransportFailureClass::malformed:
      return RetryFailure{.failure = FailureClass::unreadable};
    // A first-response timeout replaces the endpoint in the label: 30000 ms give "No answer
    // within" and the wording for 30 seconds.
    default:
      return RetryFailure{.failure = FailureClass::dropped,
                          .label = note.firstResponseTimeoutMs
                                       ? "No answer within " + waited(*note.firstResponseTimeoutMs)
                                       : note.endpoint};
  }
}

// A reply counts as a refusal only if its stream failure is notResendable. Other replies give
// nothing here, even incomplete ones, so nothing does not mean that the answer is whole.
std::optional<ProviderFailure> model::refusalIn(const std::variant<ModelReply, ProviderFailure>& outcome) {
  if (const auto* failure = std::get_if<ProviderFailure>(&outcome)) return *failure;
  const ModelReply& reply = std::get<ModelReply>(outcome);
  if (reply.streamFailure != StreamFailure::notResendable) return std::nullopt;
  // "context_length_exceeded: Too long"
  const std::size_t end = std::min(reply.failureDetail.find(": "), reply.failureDetail.size());
  // In the example the separator is found at 23, so the code is the first 23 characters and the
  // message starts at 25. Without a separator the whole detail is the code and the message is
  // empty; the clamps matter because substr throws for a start beyond the end.
  const std::string code = reply.failureDetail.substr(0, end);
  const std::string message = reply.failureDetail.substr(std::min(end + 2, reply.failureDetail.size()));
  // Packed as an error body so that readFailure can interpret it like one from a refused request.
  const json::Object error{{"code", code}, {"message", message}};
  ProviderFailure failure = providers::readFailure({}, json::toText(json::Object{{"error", error}}), {});
  // A code without a kind of its own is set to invalidRequest, whatever readFailure made of it.
  // classifyFailure then gives rejected, unless one of its earlier tests applies.
  if (!providers::kindOfCode(code)) failure.kind = ProviderErrorKind::invalidRequest;
  return failure;
}

std::string model::rejectionText(const ProviderFailure& failure, std::string_view model,
                                 const ModelCapabilities& capabilities) {
  const std::string_view said = text::trim(failure.message);
  const int status = providers::statusCode(failure);
  const bool denied = status == 401 || status == 403;
  std::string text = providers::describeFailure(status, utf8::prefix(said, 4096),
                                                denied ? "API access denied" : "API request failed");
  // Only limits that are known are listed; an unknown one is left out, not shown as zero.
  if (status == 413) {
    text += fmt::format("\n\nprompt_too_long=true\nmodel={}\n", model);
    if (capabilities.contextWindow)
      text += fmt::format("context_window_tokens={}\n", *capabilities.contextWindow);
    if (capabilities.maxOutputTokens)
      text += fmt::format("max_output_tokens={}\n", *capabilities.maxOutputTokens);
    text +=
        "Provider rejected the prompt as too large. Latest local tool evidence remains in session "
        "history/result handles; no local tool actions were replayed.";
  }
  return text;
}

// Tests the same conditions as classifyFailure in a compatible order: overflow first, then quota,
// but only if no allowance is exhausted. The guesses from the status and the body come after
// these.
std::string model::adviceAfter(const ProviderFailure& failure) {
  using Kind = ProviderErrorKind;
  if (failure.needsAnotherKey) return {};  // the provider's own words say it
  if (providers::isContextOverflow(failure))
    return "Start a new session, or choose a model with a larger context window.";
  if (!failure.allowanceExhausted && failure.kind == Kind::quotaExhausted)
    return "Add credit at the provider, or choose another model.";
  // Prepared here because both an exhausted allowance and the default case below use it. A wait of
  // zero reads like an unknown one.
  const std::string later = failure.retryAfterSeconds.value_or(0) > 0
                                ? fmt::format("Try again in {}, or choose another model.",
                                              conversation::formatDuration(*failure.retryAfterSeconds))
                                : "Try again in a while, or choose another model.";
  if (failure.allowanceExhausted) return later;
  const int status = providers::statusCode(failure);
  // A body that starts with '<' is markup, not an API's JSON error. From status 500 on the test is
  // skipped, so a failing gateway's error page does not put the blame on the address.
  if (status < 500 && text::trim(failure.message).starts_with('<'))
    return "A web server or a proxy answered. Check the address of the connection.";
  if (status == 404 || status < 400) return "Check the model's name and the address of the connection.";
  switch (failure.kind) {
    case Kind::unauthorized:
      return {};  // whoever knows the credential says how to renew it
    case Kind::forbidden:
      return "Choose another model, or a key that may use this one.";
    case Kind::invalidRequest:
      return "Change your message, or choose another model.";
    default:
      return later;
  }
}

// The most specific cause wins: the timeout, then the endpoint, then the general text with the
// error's message.
std::string model::brokenCallText(Error error, const CallFailureNote& note) {
  if (note.firstResponseTimeoutMs)
    return fmt::format(
        "The model gave no answer within {}. If it needs longer to begin, set timeouts.first_response_ms of "
        "its connection in settings.json.",
        waited(*note.firstResponseTimeoutMs));
  if (!note.endpoint.empty()) return note.endpoint + ". Check it, then continue with a follow-up prompt.";
  return fmt::format(
      "The model provider could not be reached or broke off: {}. Continue with a follow-up prompt if needed.",
      errorMessage(error));
}

std::string model::unreadableAnswerText(Error error) {
  return fmt::format(
      "The provider's answer could not be used: {}. Continue with a follow-up prompt, or choose another "
      "model.",
      errorMessage(error));
}

// No class is treated as server, which has no case of its own and so ends in the default, together
// with tooLong and rejected.
RecoveryCause model::recoveryCause(std::optional<FailureClass> failure) {
  switch (failure.value_or(FailureClass::server)) {
    case FailureClass::offline:
      return RecoveryCause::connectivityLost;
    case FailureClass::dropped:
      return RecoveryCause::networkInterrupted;
    case FailureClass::unreadable:
    case FailureClass::contentFilter:
      return RecoveryCause::responseInterrupted;
    case FailureClass::rateLimited:
      return RecoveryCause::rateLimited;
    case FailureClass::signIn:
    case FailureClass::refused:
      return RecoveryCause::authentication;
    case FailureClass::quota:
    case FailureClass::dailyLimit:
      return RecoveryCause::requestLimitReached;
    default:
      return RecoveryCause::providerUnavailable;
  }
}

}  // namespace tarv
