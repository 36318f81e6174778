/*
 * Posts one model call and turns the response into a reply, a provider's failure or an error.
 * streamingExchange builds the request and gathers the secrets on the way, then gives a 200 to
 * readAnswer and other statuses to readRefusal. readAnswer lets the decoder read through
 * AnswerBody, which makes a plain JSON answer look like a stream, and looks again at what the
 * decoder could not take as a reply. The secrets are views into the target, which must therefore
 * outlive the call.
 */
#include "engine/providers/exchange.h"

#include "engine/base/cancel.h"
#include "engine/base/error_text.h"
#include "engine/base/system/trace.h"
#include "engine/base/text/text.h"
#include "engine/providers/error_words.h"

namespace tarv::providers {
namespace {

constexpr std::size_t maxErrorBody = 1 << 20;
constexpr std::size_t maxWholeAnswer = 15 << 20;
constexpr net::Milliseconds errorBodyLimit{30000};

Result<> checkScheme(std::string_view url) {
  const bool web = text::startsWithIgnoreCase(url, "https://") || text::startsWithIgnoreCase(url, "http://");
  return web ? Result<>() : fail(Error::UnsupportedUriScheme);
}

// Some servers repeat the whole request in what they say; the cause stands at the beginning.
ModelCallOutcome readRefusal(net::Exchange& exchange, const ModelCallRequest& request,
                             const Secrets& secrets) {
  const net::Instant limit = std::chrono::steady_clock::now() + errorBodyLimit;
  // The refusal gets 30 seconds of its own, or less if the deadline of the call comes first.
  exchange.setDeadline(std::min(limit, request.control.deadline.value_or(limit)), std::nullopt);
  std::string body;
  // The size is checked before a read, so the last piece may carry the body past 1 MiB.
  while (body.size() < maxErrorBody) {
    const auto piece = exchange.read();
    // A connection that breaks midway still leaves words worth reading; the read error is returned
    // only when nothing came.
    if (!piece && body.empty()) return fail(piece.error());
    if (!piece || piece->empty()) break;
    body += *piece;
  }
  ProviderFailure failure = readFailure(exchange.head().status, body, secrets);
  failure.retryAfterSeconds = exchange.head().retryAfter();
  // The server may have repeated a credential, and this copy is unmasked.
  SecretString::wipe(body);
  return failure;
}

// The body of a good answer. Servers that don't stream send it as one JSON text, which reads here like a
// stream of one event.
class AnswerBody final : public net::ByteSource {
 public:
  explicit AnswerBody(net::Exchange& exchange) : exchange_(exchange) {}

  Result<std::string_view> read() override {
    // The whole answer was handed out in one piece; an empty piece now tells the end.
    if (ended_) return std::string_view();
    const std::string_view piece = TRY(exchange_.read());
    // Leading blank pieces don't decide the form; the first piece with content does, once for the
    // whole body.
    if (begun_ || text::isBlank(piece)) return piece;
    begun_ = true;
    // A line of an event stream starts with a field name or a colon, so a bracket here means plain
    // JSON.
    if (!std::string_view("{[").contains(text::trim(piece).front())) return piece;
    event_ = "data: ";
    event_ += piece;
    event_ += TRY(exchange_.readAll(maxWholeAnswer));
    // Set only after readAll has succeeded, so that wholeAnswer never shows half a body.
    ended_ = true;
    // A line break would end the data line. In JSON raw breaks can stand only between tokens,
    // where a space means the same.
    std::ranges::replace_if(
        event_, [](char c) { return c == '\n' || c == '\r'; }, ' ');
    event_ += "\n\n";
    return event_;
  }
  void noteProgress() override { exchange_.noteProgress(); }

  // Empty for a real stream.
  std::string_view wholeAnswer() const {
    // Takes off the six bytes of "data: " that read put in front.
    return ended_ ? text::trim(std::string_view(event_).substr(6)) : std::string_view();
  }

 private:
  net::Exchange& exchange_;
  std::string event_;
  bool begun_ = false;
  bool ended_ = false;
};

ModelCallOutcome readAnswer(net::Exchange& exchange, StreamDecoder decode, const ModelCallRequest& request,
                            const Secrets& secrets) {
  AnswerBody body(exchange);
  ModelCallOutcome answer = decode(body, request, secrets);
  // A reply stands, and so does whatever came out of a cancelled call; the rest may be explained
  // better by the body.
  if ((answer && std::holds_alternative<ModelReply>(*answer)) || request.control.cancel.cancelled())
    return answer;
  const std::string_view whole = body.wholeAnswer();
  const std::string* type = exchange.head().find("Content-Type");
  const bool page = !answer && type && text::startsWithIgnoreCase(*type, "text/html");
  // For a real stream that is no web page there is no whole text to read, so the decoder's own
  // result is kept.
  if (!page && whole.empty()) return answer;
  ProviderFailure failure = readFailure(exchange.head().status, whole, secrets);
  if (page) failure.message = "The server sent a web page in place of a model's answer";
  // Asking again would not help, unless the words say otherwise.
  const ErrorWords words = readErrorWords(whole);
  // serverError is also what failureKind falls back to for a body it can't place, so here it says
  // little unless a label or a status backs it.
  if (words.label.empty() && !words.status && failure.kind == ProviderErrorKind::serverError)
    failure.kind = ProviderErrorKind::invalidRequest;
  return failure;
}

// Reasoning goes back as it came: a changed one is refused from then on. But no key of ours may stand in it.
void maskReplay(ModelReply& reply, Secrets secrets) {
  // The list is a copy, so the caller's stays complete. Short values could match reasoning by
  // chance: those of 8 to 15 bytes are masked in failures but left alone here.
  std::erase_if(secrets, [](std::string_view secret) { return secret.size() < 16; });
  maskSecrets(reply.replay, secrets);
}

std::string_view limitName(net::Stage stage) {
  return stage == net::Stage::connecting ? "connect_ms"
         : stage == net::Stage::waiting  ? "first_response_ms"
                                         : "stall_ms";
}

}  // namespace

Result<> askAdmission(const ModelCallRequest& request) {
  // A request without an admission callback is refused, not let through.
  return request.admit ? request.admit() : fail(Error::ProviderAdmissionMissing);
}

ModelCallOutcome streamingExchange(const StreamTarget& target, std::string_view body, StreamDecoder decode,
                                   const ModelCallRequest& request, CallFailureNote& note) {
  note.transport.reset();  // of an earlier attempt
  TRY(checkScheme(target.url));
  Secrets secrets;
  net::Request http{.method = "POST", .url = target.url};
  if (target.credential) {
    if (target.credentialIsApiKey)
      http.headers.emplace_back("x-api-key", target.credential->view());
    else
      http.headers.emplace_back("Authorization", net::bearer(*target.credential));
    // The bare credential is listed, so it is found with or without "Bearer " in front.
    secrets.push_back(target.credential->view());
  }
  http.headers.emplace_back("Content-Type", std::string_view("application/json"));
  http.headers.emplace_back("accept", std::string_view("text/event-stream"));
  for (const net::Header& header : target.headers) {
    http.headers.push_back(header);
    if (target.headersAreSecret) secrets.push_back(header.value.view());
  }
  http.body = body;
  http.cancel = request.control.cancel;
  http.deadline = request.control.deadline;
  http.connectLimit = target.connectLimit;
  http.firstResponseLimit = target.firstResponseLimit;
  http.stallLimit = target.stallLimit;

  net::Exchange exchange;
  // As a lambda, so that a TRY inside ends only the run, and the notes below are still written for
  // a failed attempt. The exchange lives outside because its state is asked for afterwards.
  const auto run = [&]() -> ModelCallOutcome {
    const auto start = std::chrono::steady_clock::now();
    TRY(exchange.send(http));
    log::trace(
        "gateway", "event=after_receive_head provider={} status={} ms={} reused={}", target.name,
        exchange.head().status,
        std::chrono::duration_cast<net::Milliseconds>(std::chrono::steady_clock::now() - start).count(),
        exchange.connectionReused());
    return exchange.head().status == 200 ? readAnswer(exchange, decode, request, secrets)
                                         : readRefusal(exchange, request, secrets);
  };
  ModelCallOutcome outcome = run();
  // Unlike transport, this is not reset: once one attempt has sent the request, it stays true for
  // the call.
  note.requestSent = note.requestSent || exchange.requestSent();
  if (request.control.cancel.cancelled()) return fail(Error::Cancelled);
  // A provider's refusal is a value too and leaves here; only errors of transport or decoding go
  // further.
  if (outcome) {
    if (auto* reply = std::get_if<ModelReply>(&*outcome)) maskReplay(*reply, secrets);
    exchange.drain();
    return outcome;
  }
  const Error error = outcome.error();
  note.transport = transportFailureClass(error);
  // Past the caller's own deadline, whatever error came up is told as Timeout. What remains below
  // are the limits set for the provider.
  if (http.deadline && std::chrono::steady_clock::now() >= *http.deadline) return fail(Error::Timeout);
  if (error == Error::Timeout || error == Error::StreamStalled) {
    log::trace("gateway", "event=provider_limit_reached provider={} limit=timeouts.{} error={}", target.name,
               limitName(exchange.stage()), errorName(error));
    // The configured limit is noted only if it ran out while waiting for the first response.
    if (exchange.stage() == net::Stage::waiting && target.firstResponseLimit) {
      note.firstResponseTimeoutMs = static_cast<std::uint32_t>(target.firstResponseLimit->count());
    }
  }
  return outcome;
}

}  // namespace tarv::providers
