/*
 * Sorts what a provider or the network says went wrong and decides whether asking again makes
 * sense. readFailure gets a kind from status and body, then keeps the body as a masked and
 * shortened message. classifyHttpFailure turns such a failure into a retry decision, while
 * isContextOverflow searches the stored message again for its cause. Errors that never became a
 * provider's answer take another path, through transportFailureClass. Two tables here are indexed
 * by ProviderErrorKind and must follow the order of its values.
 */
#include "engine/providers/failure.h"

#include "engine/base/text/text.h"
#include "engine/base/text/utf8.h"
#include "engine/providers/error_words.h"

namespace tarv::providers {
namespace {

constexpr std::size_t maxDetails = 65536;
constexpr std::size_t shortestSecret = 8;

const json::Value* memberObject(const json::Value& object, std::string_view name) {
  const json::Value* value = object.find(name);
  return value && value->object() ? value : nullptr;
}

const std::string* codeOf(const json::Value& object) {
  // A filled "code" wins over "type", which often names only a broad class.
  if (const std::string* code = filledText(object, "code")) return code;
  // These two only say that something is an error.
  const std::string* type = filledText(object, "type");
  return type && *type != "error" && *type != "AI_APICallError" ? type : nullptr;
}

std::optional<ErrorCode> errorObjectCode(const json::Value& error) {
  // The error's own code goes before that of an error nested in it. The result points into the
  // parsed tree, which must stay alive as long as it is used.
  if (const std::string* code = codeOf(error)) return ErrorCode{*code, &error};
  const json::Value* nested = memberObject(error, "error");
  if (const std::string* code = nested ? codeOf(*nested) : nullptr) return ErrorCode{*code, nested};
  return std::nullopt;
}

void maskOne(std::string& text, std::string_view original, std::string_view secret) {
  // Short strings turn up in ordinary text by chance, and an empty one would match everywhere.
  if (secret.size() < shortestSecret) return;
  // Searches the original while it changes the text; the stars keep the length, so positions agree
  // in both. The step of one finds overlaps: "abababab" stands in "ababababab" at 0 and at 2, and
  // all ten bytes are covered. A search in the changed text would miss the second match and leave
  // "ab".
  for (std::size_t at = original.find(secret); at != std::string_view::npos;
       at = original.find(secret, at + 1)) {
    text.replace(at, secret.size(), secret.size(), '*');
  }
}

bool holdsAny(std::string_view text, std::span<const std::string_view> phrases) {
  return std::ranges::any_of(phrases, [&](auto phrase) { return text::containsIgnoreCase(text, phrase); });
}

// Waiting helps with none of these, whatever the status says.
bool isUsedUp(const ErrorWords& words) {
  // The characters behind the zero matter: "limit: 0," doesn't match "limit: 0.5".
  constexpr std::string_view phrases[] = {
      "credit balance is too low",
      "insufficient balance",
      "insufficient credit",
      "free-models-per-day",
      "limit: 0,",  // Google: the free plan has no such model
      "limit: 0\n",
  };
  return kindOfCode(words.label) == ProviderErrorKind::quotaExhausted ||
         kindOfCode(words.type) == ProviderErrorKind::quotaExhausted || holdsAny(words.message, phrases);
}

bool isWrongKey(const ErrorWords& words) {
  constexpr std::string_view phrases[] = {"api key not valid", "invalid api key", "incorrect api key"};
  return kindOfCode(words.label) == ProviderErrorKind::unauthorized || holdsAny(words.message, phrases);
}

// The maker's gateway tells how each provider behind it has answered.
bool isTooLargeBehindGateway(std::string_view body) {
  // A plain search first, so that other bodies are not parsed for this.
  if (!body.contains("providerAttempts")) return false;
  const auto root = json::parse(body);
  const json::Value* routing = root ? &*root : nullptr;
  for (const std::string_view name : {"providerMetadata", "gateway", "routing", "modelAttempts"}) {
    // Once a step is missing, the pointer stays null to the end of the walk.
    routing = routing ? routing->find(name) : nullptr;
  }
  const auto elements = [](const json::Value* value) {
    // Stands in for a missing or wrong value, so that both loops below simply run zero times.
    static const json::Array none;
    return value && value->array() ? value->array() : &none;
  };
  for (const json::Value& model : *elements(routing)) {
    for (const json::Value& provider : *elements(model.find("providerAttempts"))) {
      const json::Value* code = provider.find("statusCode");
      // One provider that found the request too large is enough, whatever the others said.
      if (code && code->integer() == 413) return true;
    }
  }
  return false;
}

}  // namespace

const std::string* filledText(const json::Value& object, std::string_view name) {
  const std::string* text = json::stringMember(object, name);
  return text && !text->empty() ? text : nullptr;
}

std::string_view errorKindName(ProviderErrorKind kind) {
  // Indexed by the kind's number: a new kind needs its name at the same place here and its status
  // in statusCode.
  constexpr std::string_view names[] = {"invalid_request",   "unauthorized",  "forbidden",
                                        "request_too_large", "rate_limited",  "quota_exhausted",
                                        "server_error",      "bad_gateway",   "unavailable",
                                        "gateway_timeout",   "provider_error"};
  return names[static_cast<std::size_t>(kind)];
}

namespace {
ProviderErrorKind httpStatusKind(int status) {
  using enum ProviderErrorKind;
  switch (status) {
    case 400:
      return invalidRequest;
    case 401:
      return unauthorized;
    case 402:
      return quotaExhausted;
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
    // Set apart from the other 5xx codes: a server that lacks the method or the HTTP version will
    // not have it a moment later. classifyHttpStatus leaves out the same two.
    case 501:
    case 505:
      return providerError;
    default:
      return status >= 500 && status <= 599 ? serverError : providerError;
  }
}
}  // namespace

std::optional<ProviderErrorKind> kindOfCode(std::string_view code) {
  using enum ProviderErrorKind;
  constexpr std::pair<std::string_view, ProviderErrorKind> codes[] = {
      {"invalid_request_error", invalidRequest},
      {"invalid_prompt", invalidRequest},
      {"context_length_exceeded", invalidRequest},
      {"exceed_context_size_error", invalidRequest},
      {"model_not_found", invalidRequest},
      {"RestrictedProvidersError", invalidRequest},
      {"no_providers_available", invalidRequest},
      {"authentication_error", unauthorized},
      {"invalid_api_key", unauthorized},
      {"api_key_required", unauthorized},
      {"permission_error", forbidden},
      {"request_too_large", requestTooLarge},
      {"rate_limit_exceeded", rateLimited},
      {"rate_limit_error", rateLimited},
      {"rate_limited", rateLimited},
      {"too_many_requests", rateLimited},
      {"RESOURCE_EXHAUSTED", rateLimited},
      {"insufficient_quota", quotaExhausted},
      {"insufficient_balance", quotaExhausted},
      {"credit_card_required", quotaExhausted},
      {"server_error", serverError},
      {"internal_server_error", serverError},
      {"api_error", serverError},
      {"provider_error", serverError},
      {"overloaded", serverError},
      {"overloaded_error", serverError},
      {"provider_down", unavailable},
      {"provider_unavailable", unavailable},
      {"no_available_providers", unavailable},
      {"service_unavailable", unavailable},
      {"bad_gateway", badGateway},
      {"timeout_error", gatewayTimeout},
      {"gateway_timeout", gatewayTimeout},
      {"gateway_stream_terminated", gatewayTimeout},
  };
  // The match is exact, case included. An unknown code gives nothing, so that callers can go on to
  // other signs.
  const auto found = std::ranges::find(codes, code, &std::pair<std::string_view, ProviderErrorKind>::first);
  return found == std::end(codes) ? std::nullopt : std::optional(found->second);
}

ProviderErrorKind failureKind(std::optional<int> status, std::string_view body) {
  // An error nobody can place counts as the server's.
  return knownFailureKind(status, body).value_or(ProviderErrorKind::serverError);
}

std::optional<ProviderErrorKind> knownFailureKind(std::optional<int> status, std::string_view body) {
  ErrorWords words = readErrorWords(body);
  // Without a message of its own the whole body is searched for the phrases below.
  if (words.message.empty()) words.message = body;
  // Goes before the status: a 429 with "insufficient_quota" would otherwise be rateLimited, and
  // waiting would look useful.
  if (isUsedUp(words)) return ProviderErrorKind::quotaExhausted;
  // Some servers send an error with status 200, and the real one in its words.
  if (!status || *status < 300) status = words.status;
  // Google refuses a wrong key with status 400.
  if ((!status || *status == 400) && isWrongKey(words)) return ProviderErrorKind::unauthorized;
  // The gateway says 400 for the whole, so the attempts inside must be read before the status
  // settles it as invalidRequest.
  if (status == 400 && isTooLargeBehindGateway(body)) return ProviderErrorKind::requestTooLarge;
  // A failing status outranks the codes. They decide only when neither the response nor its words
  // gave one, as for "overloaded_error" inside a 200: serverError.
  if (status && *status >= 300) return httpStatusKind(*status);
  const auto byCode = kindOfCode(words.label);
  return byCode ? byCode : kindOfCode(words.type);
}

std::optional<ErrorCode> findErrorCode(const json::Value& root) {
  // At the root only "code" counts, not "type"; inside the two error objects codeOf accepts both.
  if (const std::string* code = filledText(root, "code")) return ErrorCode{*code, &root};
  for (const std::string_view name : {"error", "providerError"}) {
    const json::Value* error = memberObject(root, name);
    if (const auto found = error ? errorObjectCode(*error) : std::nullopt) return found;
  }
  return std::nullopt;
}

bool wantsRequestAnew(const ProviderFailure& failure) {
  const bool refused = failure.status && *failure.status >= 300;
  // A status below 300 says nothing about the failure, so the one told in the message is used in
  // its place.
  const auto status = refused ? failure.status : readErrorWords(failure.message).status;
  return status == 408 || status == 425;
}

int statusCode(const ProviderFailure& failure) {
  // In the order of the kinds, as in errorKindName. 429 stands twice, for rateLimited and
  // quotaExhausted, and the last 502 is for providerError. A status that was really received goes
  // first, even a 200.
  constexpr int codes[] = {400, 401, 403, 413, 429, 429, 500, 502, 503, 504, 502};
  return failure.status.value_or(codes[static_cast<std::size_t>(failure.kind)]);
}

std::optional<TransportFailureClass> transportFailureClass(Error error) {
  // Splits by how far the call got: connectionLost when a connection failed in use or while being
  // set up, unreachable when the other side could not be found or reached.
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
    // Only the malformed errors of the wire forms are listed. A decoder that keeps the SyntaxError
    // default of StreamRules gets no class here.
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
      // Not a transport failure, as far as this table knows.
      return std::nullopt;
  }
}

RetryDecision classifyHttpStatus(int status, std::optional<std::uint64_t> retryAfterSeconds) {
  const auto delayed = [&](RetryClass kind) -> RetryDecision {
    constexpr std::uint64_t most = std::numeric_limits<std::uint32_t>::max();
    const std::uint64_t seconds = retryAfterSeconds.value_or(0);
    // A zero is treated like a missing header: the kind goes out without a delay of its own.
    if (seconds == 0) return {kind};
    // Milliseconds must fit 32 bits. 2 seconds give 2000; 4294967 still fit as 4294967000, and
    // from 4294968 on the largest value is used. The test comes before the product, so a huge
    // header can't overflow it.
    return {kind, static_cast<std::uint32_t>(seconds > most / 1000 ? most : seconds * 1000)};
  };
  if (status == 401 || status == 403) return {RetryClass::signIn};
  if (status == 408 || status == 425) return {RetryClass::dropped};
  if (status == 429) return delayed(RetryClass::rateLimited);
  const bool server = status >= 500 && status <= 599 && status != 501 && status != 505;
  return server ? delayed(RetryClass::server) : RetryDecision{};
}

RetryDecision classifyHttpFailure(const ProviderFailure& failure) {
  // A used-up quota would look like an ordinary 429 by its number, so these signs are checked
  // before the status.
  const bool hopeless = failure.kind == ProviderErrorKind::quotaExhausted || failure.allowanceExhausted ||
                        failure.needsAnotherKey;
  // Asked before the status is classified, because a 408 or 425 may stand only in the message of a
  // failure with status 200.
  if (!hopeless && wantsRequestAnew(failure)) return {RetryClass::dropped};
  // Without a status, providerError would become 502 in statusCode and be tried again as a server
  // error.
  if (hopeless || (!failure.status && failure.kind == ProviderErrorKind::providerError)) return {};
  return classifyHttpStatus(statusCode(failure), failure.retryAfterSeconds);
}

void maskSecrets(std::string& text, const Secrets& secrets) {
  if (text.empty()) return;
  // Each secret is searched in this untouched copy, so one that overlaps another is still found
  // after the other was masked.
  std::string original = text;
  for (const std::string_view secret : secrets) {
    maskOne(text, original, secret);
    std::string escaped;
    // In JSON text a secret may stand escaped: ab"cdefgh appears as ab\"cdefgh. Both forms are
    // masked, the second only if it differs.
    json::writeEscapedContent(escaped, secret);
    if (escaped != secret) maskOne(text, original, escaped);
    // The escaped form and the copy of the text hold secrets too, so they are wiped before their
    // memory is freed.
    SecretString::wipe(escaped);
  }
  SecretString::wipe(original);
}

ProviderFailure readFailure(std::optional<int> status, std::string_view body, const Secrets& secrets) {
  // The kind is read from the raw body, before masking or cutting could hide a word it depends on.
  ProviderFailure failure{.kind = failureKind(status, body), .status = status};
  const auto value = json::parse(body);
  failure.message = value ? json::toText(*value) : std::string(body);
  // Masked before it is cut: half a secret would be one still.
  maskSecrets(failure.message, secrets);
  // At most 65536 bytes, and less if the limit falls inside a character.
  failure.message.resize(utf8::prefix(failure.message, maxDetails).size());
  return failure;
}

bool isContextOverflow(const ProviderFailure& failure) {
  using enum ProviderErrorKind;
  if (failure.kind == requestTooLarge) return true;
  // OpenAI's answer to one request that is more than a minute's allowance.
  if (failure.kind == rateLimited) return text::containsIgnoreCase(failure.message, "request too large");
  // These kinds already name another cause, so a message that happens to speak of tokens doesn't
  // count.
  if (failure.kind == unauthorized || failure.kind == forbidden || failure.kind == quotaExhausted)
    return false;
  // Codes stand among the phrases because the message holds the whole body, not only its sentence.
  constexpr std::string_view phrases[] = {
      "context_length_exceeded",
      "exceed_context_size_error",
      "exceeds the context window",
      "exceeded the context window",
      "maximum context length",
      "maximum prompt length",
      "input is too long",
      "prompt is too long",
      "too many input tokens",
      "input token count",
      "exceeds the available context size",
      "exceed context limit",
      "exceeds the maximum allowed length",
      "exceeds the maximum number of tokens allowed",
      "longer than the model's context length",
      "greater than the context length",
  };
  return holdsAny(failure.message, phrases);
}

bool isUnsupportedConfigurationUpdate(std::string_view body) {
  const auto root = json::parse(body);
  const json::Value* error = root ? memberObject(*root, "error") : nullptr;
  const std::string* type = error ? json::stringMember(*error, "type") : nullptr;
  if (!type || *type != "AI_UnsupportedFunctionalityError") return false;
  const std::string* message = json::stringMember(*error, "message");
  // Either sign is enough, the exact sentence or the named functionality below. Both are compared
  // in full, so a reworded error is not recognised.
  if (message && *message == "Configuration updates are only supported by GPT-6 and later models")
    return true;
  const json::Value* param = memberObject(*error, "param");
  const std::string* functionality = param ? json::stringMember(*param, "functionality") : nullptr;
  return functionality && *functionality == "Message-level reasoningEffortUpdate";
}

std::optional<std::string_view> prefillRefusal(int status, std::string_view message,
                                               const Conversation& messages) {
  // Only a conversation that ends in a tool's result is meant; the same words after another role
  // give nothing.
  if (status != 400 || messages.empty() || messages.back().role != Role::tool) return std::nullopt;
  // Both parts must be there, since one alone could belong to another complaint.
  if (!message.contains("does not support assistant message prefill") ||
      !message.contains("must end with a user message")) {
    return std::nullopt;
  }
  const std::string& tool = messages.back().toolName;
  // The name is a view into the conversation and must not outlive it. A result without a tool name
  // still gives a value, so the caller can tell it from no refusal.
  return tool.empty() ? std::string_view("unknown") : tool;
}

}  // namespace tarv::providers
