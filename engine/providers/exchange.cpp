#include "engine/providers/exchange.h"

#include <fmt/format.h>

#include "engine/base/cancel.h"
#include "engine/base/error_text.h"
#include "engine/base/system/trace.h"
#include "engine/base/text/text.h"

namespace tarv::providers {
namespace {

constexpr std::size_t maxErrorBody = 65536;
constexpr net::Milliseconds errorBodyLimit{30000};

Result<> checkScheme(std::string_view url) {
  const bool web = text::startsWithIgnoreCase(url, "https://") || text::startsWithIgnoreCase(url, "http://");
  return web ? Result<>() : fail(Error::UnsupportedUriScheme);
}

ModelCallOutcome readRefusal(net::Exchange& exchange, const ModelCallRequest& request,
                             const Secrets& secrets) {
  const net::Instant limit = std::chrono::steady_clock::now() + errorBodyLimit;
  exchange.setDeadline(std::min(limit, request.control.deadline.value_or(limit)), std::nullopt);
  auto body = exchange.readAll(maxErrorBody);
  if (!body && body.error() != Error::StreamTooLong) return fail(body.error());
  ProviderFailure failure;
  failure.status = exchange.head().status;
  failure.retryAfterSeconds = exchange.head().retryAfter();
  failure.message =
      body ? captureErrorDetails(*body, secrets) : "Provider error response exceeded the local limit";
  failure.kind = classifyErrorBody(httpStatusKind(*failure.status), failure.message);
  if (body) SecretString::wipe(*body);
  return failure;
}

// The type of an answer that was no stream at all: a web page, or JSON in one piece. Asking again would not
// help.
std::optional<std::string_view> otherAnswer(const net::ResponseHead& head, Error error) {
  const std::string* type = head.find("Content-Type");
  if (!type || (error != Error::IncompleteStream && error != Error::ResponsesStreamIncomplete)) return {};
  const std::string_view name = text::trim(std::string_view(*type).substr(0, type->find(';')));
  // Some servers call their streams JSON too, but those have no length.
  const bool whole = text::equalsIgnoreCase(name, "application/json") && head.find("Content-Length");
  return whole || text::equalsIgnoreCase(name, "text/html") ? std::optional(name) : std::nullopt;
}

// No replay, and no error told inside the stream, may carry a secret of the call.
void maskOutcome(std::variant<ModelReply, ProviderFailure>& outcome, Secrets secrets) {
  if (auto* reply = std::get_if<ModelReply>(&outcome)) {
    // Short header values stand in signed reasoning by chance, and a changed one is refused from then on.
    std::erase_if(secrets, [](std::string_view secret) { return secret.size() < 16; });
    maskSecrets(reply->replay, secrets);
  } else {
    auto& message = std::get<ProviderFailure>(outcome).message;
    message = captureErrorDetails(message, secrets);
  }
}

std::string_view limitName(net::Stage stage) {
  return stage == net::Stage::connecting ? "connect_ms"
         : stage == net::Stage::waiting  ? "first_response_ms"
                                         : "stall_ms";
}

}  // namespace

Result<> askAdmission(const ModelCallRequest& request) {
  return request.admit ? request.admit() : fail(Error::ProviderAdmissionMissing);
}

ModelCallOutcome streamingExchange(const StreamTarget& target, std::string_view body, StreamDecoder decode,
                                   const ModelCallRequest& request, CallFailureNote& note) {
  note.transport.reset();  // of an earlier attempt
  TRY(checkScheme(target.url));
  Secrets secrets;
  net::Request http{.method = "POST", .url = target.url};
  if (target.credential) {
    http.headers.emplace_back("Authorization", net::bearer(*target.credential));
    secrets.push_back(target.credential->view());
  }
  http.headers.emplace_back("Content-Type", std::string_view("application/json"));
  http.headers.emplace_back("accept", std::string_view("text/event-stream"));
  for (const net::Header& header : target.headers) {
    http.headers.push_back(header);
    secrets.push_back(header.value.view());
  }
  http.body = body;
  http.cancel = request.control.cancel;
  http.deadline = request.control.deadline;
  http.connectLimit = target.connectLimit;
  http.firstResponseLimit = target.firstResponseLimit;
  http.stallLimit = target.stallLimit;

  net::Exchange exchange;
  const auto run = [&]() -> ModelCallOutcome {
    TRY(exchange.send(http));
    if (exchange.head().status != 200) return readRefusal(exchange, request, secrets);
    ModelCallOutcome answer = decode(exchange, request, secrets);
    const auto type = answer ? std::nullopt : otherAnswer(exchange.head(), answer.error());
    if (!type) return answer;
    return ProviderFailure{.kind = ProviderErrorKind::invalidRequest,
                           .status = exchange.head().status,
                           .message = fmt::format("The server sent {} in place of a model's stream", *type)};
  };
  ModelCallOutcome outcome = run();
  note.requestSent = note.requestSent || exchange.requestSent();
  if (request.control.cancel.cancelled()) return fail(Error::Cancelled);
  if (outcome) {
    maskOutcome(*outcome, secrets);
    exchange.drain();
    return outcome;
  }
  const Error error = outcome.error();
  note.transport = transportFailureClass(error);
  if (http.deadline && std::chrono::steady_clock::now() >= *http.deadline) return fail(Error::Timeout);
  if (error == Error::Timeout || error == Error::StreamStalled) {
    log::trace("gateway", "event=provider_limit_reached provider={} limit=timeouts.{} error={}", target.name,
               limitName(exchange.stage()), errorName(error));
    if (exchange.stage() == net::Stage::waiting && target.firstResponseLimit) {
      note.firstResponseTimeoutMs = static_cast<std::uint32_t>(target.firstResponseLimit->count());
    }
  }
  return outcome;
}

}  // namespace tarv::providers
