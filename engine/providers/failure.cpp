#include "engine/providers/failure.h"

#include "engine/base/text/text.h"

namespace tarv::providers {
namespace {

constexpr std::size_t maxDetails = 65536;
constexpr std::size_t maxSecret = 16384;
constexpr std::size_t maxErrorDepth = 64;

const json::Value* memberObject(const json::Value& object, std::string_view name) {
  const json::Value* value = object.find(name);
  return value && value->object() ? value : nullptr;
}

const std::string* codeOf(const json::Value& object) {
  if (const std::string* code = filledText(object, "code")) return code;
  // These two only say that something is an error.
  const std::string* type = filledText(object, "type");
  return type && *type != "error" && *type != "AI_APICallError" ? type : nullptr;
}

std::optional<ErrorCode> errorObjectCode(const json::Value& error) {
  if (const std::string* code = codeOf(error)) return ErrorCode{*code, &error};
  const json::Value* nested = memberObject(error, "error");
  if (const std::string* code = nested ? codeOf(*nested) : nullptr) return ErrorCode{*code, nested};
  return std::nullopt;
}

void maskOne(std::string& text, std::string_view original, std::string_view secret) {
  if (secret.empty()) return;
  for (std::size_t at = original.find(secret); at != std::string_view::npos;
       at = original.find(secret, at + 1)) {
    text.replace(at, secret.size(), secret.size(), '*');
  }
}

}  // namespace

const std::string* filledText(const json::Value& object, std::string_view name) {
  const std::string* text = json::stringMember(object, name);
  return text && !text->empty() ? text : nullptr;
}

std::string_view errorKindName(ProviderErrorKind kind) {
  constexpr std::string_view names[] = {"invalid_request",   "unauthorized",  "forbidden",
                                        "request_too_large", "rate_limited",  "quota_exhausted",
                                        "server_error",      "bad_gateway",   "unavailable",
                                        "gateway_timeout",   "provider_error"};
  return names[static_cast<std::size_t>(kind)];
}

ProviderErrorKind httpStatusKind(int status) {
  using enum ProviderErrorKind;
  switch (status) {
    case 400:
      return invalidRequest;
    case 401:
      return unauthorized;
    case 403:
      return forbidden;
    case 413:
      return requestTooLarge;
    case 429:
      return rateLimited;
    case 502:
      return badGateway;
    case 503:
      return unavailable;
    case 504:
      return gatewayTimeout;
    case 501:
    case 505:
      return providerError;
    default:
      return status >= 500 && status <= 599 ? serverError : providerError;
  }
}

std::optional<ErrorCode> findErrorCode(const json::Value& root) {
  if (const std::string* code = filledText(root, "code")) return ErrorCode{*code, &root};
  for (const std::string_view name : {"error", "providerError"}) {
    const json::Value* error = memberObject(root, name);
    if (const auto found = error ? errorObjectCode(*error) : std::nullopt) return found;
  }
  return std::nullopt;
}

ProviderErrorKind classifyErrorBody(ProviderErrorKind kind, std::string_view body) {
  if (kind != ProviderErrorKind::rateLimited) return kind;
  const auto root = json::parse(body);
  const auto found = root ? findErrorCode(*root) : std::nullopt;
  return found && found->code == "insufficient_quota" ? ProviderErrorKind::quotaExhausted : kind;
}

int statusCode(const ProviderFailure& failure) {
  constexpr int codes[] = {400, 401, 403, 413, 429, 429, 500, 502, 503, 504, 502};
  return failure.status.value_or(codes[static_cast<std::size_t>(failure.kind)]);
}

std::optional<TransportFailureClass> transportFailureClass(Error error) {
  switch (error) {
    case Error::WouldBlock:
    case Error::ReadFailed:
    case Error::WriteFailed:
    case Error::Timeout:
    case Error::ConnectionResetByPeer:
    case Error::SocketUnconnected:
    case Error::TlsInitializationFailed:
    case Error::ProxyConnectFailed:
    case Error::HttpConnectionClosing:
    case Error::LocalAddressGone:
      return TransportFailureClass::connectionLost;
    case Error::NetworkDown:
    case Error::AddressUnavailable:
    case Error::ConnectionTimedOut:
    case Error::NetworkUnreachable:
    case Error::HostUnreachable:
    case Error::ConnectionRefused:
    case Error::UnknownHostName:
    case Error::NameServerFailure:
    case Error::NoAddressReturned:
    case Error::DetectingNetworkConfigurationFailed:
    case Error::ConnectionSetupTimedOut:
      return TransportFailureClass::unreachable;
    case Error::StreamStalled:
      return TransportFailureClass::stalled;
    case Error::MalformedChatCompletionsChunk:
    case Error::MalformedInteractionsEvent:
    case Error::MalformedMessagesEvent:
    case Error::MalformedGatewaySseEvent:
    case Error::MalformedOpenAICodexSseEvent:
    case Error::MalformedXaiGrokSseEvent:
    case Error::MalformedResponsesEvent:
      return TransportFailureClass::malformed;
    case Error::Unexpected:
      return TransportFailureClass::unexpected;
    default:
      return std::nullopt;
  }
}

RetryDecision classifyHttpStatus(int status, std::optional<std::uint64_t> retryAfterSeconds) {
  const auto delayed = [&](RetryClass kind) -> RetryDecision {
    constexpr std::uint64_t most = std::numeric_limits<std::uint32_t>::max();
    const std::uint64_t seconds = retryAfterSeconds.value_or(0);
    if (seconds == 0) return {kind};
    return {kind, static_cast<std::uint32_t>(seconds > most / 1000 ? most : seconds * 1000)};
  };
  if (status == 401 || status == 403) return {RetryClass::signIn};
  if (status == 408 || status == 425) return {RetryClass::dropped};
  if (status == 429) return delayed(RetryClass::rateLimited);
  const bool server = status >= 500 && status <= 599 && status != 501 && status != 505;
  return server ? delayed(RetryClass::server) : RetryDecision{};
}

RetryDecision classifyHttpFailure(const ProviderFailure& failure) {
  const bool hopeless = failure.kind == ProviderErrorKind::quotaExhausted || failure.allowanceExhausted ||
                        failure.needsAnotherKey;
  if (hopeless || (!failure.status && failure.kind == ProviderErrorKind::providerError)) return {};
  return classifyHttpStatus(statusCode(failure), failure.retryAfterSeconds);
}

void maskSecrets(std::string& text, const Secrets& secrets) {
  if (text.empty()) return;
  std::string original = text;
  for (const std::string_view secret : secrets) {
    maskOne(text, original, secret);
    std::string escaped;
    json::writeEscapedContent(escaped, secret);
    if (escaped != secret) maskOne(text, original, escaped);
    SecretString::wipe(escaped);
  }
  SecretString::wipe(original);
}

std::string captureErrorDetails(std::string_view body, const Secrets& secrets) {
  constexpr std::string_view tooLong = "Provider error details exceeded the local limit";
  const bool longSecret = std::ranges::any_of(secrets, [](auto secret) { return secret.size() > maxSecret; });
  if (body.size() > maxDetails || longSecret) return std::string(tooLong);
  if (json::textNestsDeeperThan(body, maxErrorDepth))
    return "Provider error details exceeded the nesting limit";

  std::string details;
  if (const auto value = json::parse(body)) {
    details = json::toText(*value);
    if (details.size() > maxDetails) return std::string(tooLong);
  } else if (const auto trimmed = text::trim(body);
             !trimmed.empty() && std::string_view("\"[{").contains(trimmed[0])) {
    return "Provider error details could not be decoded";
  } else {
    details = body;
  }
  maskSecrets(details, secrets);
  return details;
}

bool isContextOverflow(const ProviderFailure& failure) {
  if (failure.kind != ProviderErrorKind::invalidRequest)
    return failure.kind == ProviderErrorKind::requestTooLarge;
  constexpr std::string_view phrases[] = {
      "context_length_exceeded", "exceeds the context window", "exceeded the context window",
      "maximum context length",  "maximum prompt length",      "input is too long",
      "prompt is too long",      "too many input tokens",      "input token count",
  };
  return std::ranges::any_of(phrases,
                             [&](auto phrase) { return text::containsIgnoreCase(failure.message, phrase); });
}

bool isQuotaBody(std::string_view body) {
  const auto root = json::parse(body);
  const json::Value* error = root ? memberObject(*root, "error") : nullptr;
  if (!error) return false;
  const std::string* code = json::stringMember(*error, "code");
  if (!code) code = json::stringMember(*error, "type");
  return code && (*code == "insufficient_quota" || *code == "credit_card_required");
}

bool isUnsupportedConfigurationUpdate(std::string_view body) {
  const auto root = json::parse(body);
  const json::Value* error = root ? memberObject(*root, "error") : nullptr;
  const std::string* type = error ? json::stringMember(*error, "type") : nullptr;
  if (!type || *type != "AI_UnsupportedFunctionalityError") return false;
  const std::string* message = json::stringMember(*error, "message");
  if (message && *message == "Configuration updates are only supported by GPT-6 and later models")
    return true;
  const json::Value* param = memberObject(*error, "param");
  const std::string* functionality = param ? json::stringMember(*param, "functionality") : nullptr;
  return functionality && *functionality == "Message-level reasoningEffortUpdate";
}

std::optional<std::string_view> prefillRefusal(int status, std::string_view message,
                                               const Conversation& messages) {
  if (status != 400 || messages.empty() || messages.back().role != Role::tool) return std::nullopt;
  if (!message.contains("does not support assistant message prefill") ||
      !message.contains("must end with a user message")) {
    return std::nullopt;
  }
  const std::string& tool = messages.back().toolName;
  return tool.empty() ? std::string_view("unknown") : tool;
}

}  // namespace tarv::providers
