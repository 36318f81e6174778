/*
 * Reads the error parts of a gateway stream and decides what they mean for the reply.
 * classifyStreamError sorts a part into a class, rankOf weighs classes against each other, and
 * streamFailure joins the class with the finish reason and the timeout flag into a verdict.
 * failureDetail stands apart from that path and only makes a readable line out of the same part.
 */
#include "engine/providers/gateway_errors.h"

#include "engine/base/text/text.h"
#include "engine/base/text/utf8.h"

namespace tarv::gateway {
namespace {

constexpr std::size_t maxDetail = 600;
constexpr std::size_t maxDetailDepth = 32;

// "overloaded: busy", or what else the object says in words.
std::string wordsOf(const json::Value& error, bool typeIsCode) {
  // The type serves as a code only where the caller allows it: failureDetail does not for the part
  // itself, wordsOfMember does for the error objects within.
  const std::string* code = providers::filledText(error, "code");
  if (!code && typeIsCode) code = providers::filledText(error, "type");
  // A code that is just "error" says nothing, so a message beside it is shown as "provider_error:
  // ..." instead.
  if (code && *code == "error") code = nullptr;
  const std::string* message = providers::filledText(error, "message");
  if (code && message) return *code + ": " + *message;
  // Reached when code or message is missing. A code without a message gives way to the other
  // texts: code "overloaded" with detail "busy" yields "provider_error: busy".
  for (const std::string_view name : {"message", "detail", "details", "reason"}) {
    if (const std::string* text = providers::filledText(error, name)) return "provider_error: " + *text;
  }
  return code ? *code : std::string();
}

std::string wordsOfMember(const json::Value& part, std::string_view name) {
  const json::Value* error = part.find(name);
  if (!error) return {};
  if (const std::string* text = error->string()) {
    const std::string_view trimmed = text::trim(*text);
    return trimmed.empty() ? std::string() : "provider_error: " + std::string(trimmed);
  }
  if (!error->object()) return {};
  const json::Value* nested = error->find("error");
  // An error wrapped in another is preferred unless the outer one has a code of its own. If the
  // inner one yields no words, the outer one is read after all.
  std::string words = nested && nested->object() && !providers::filledText(*error, "code")
                          ? wordsOf(*nested, true)
                          : std::string();
  if (words.empty()) words = wordsOf(*error, true);
  if (!words.empty()) return words;
  // The last resort is the object's raw JSON; one nested too deeply is not written out.
  return json::valueNestsDeeperThan(*error, maxDetailDepth - 1) ? "provider_error" : json::toText(*error);
}

}  // namespace

StreamErrorClass classifyStreamError(const json::Value& part) {
  const auto found = providers::findErrorCode(part);
  const std::string_view code = found ? found->code : std::string_view();
  if (code == "invalid_request_error") {
    const std::string* message = json::stringMember(*found->object, "message");
    const json::Value* param = found->object->find("param");
    const json::Value* status = param ? param->find("statusCode") : nullptr;
    const bool blocked = message && message->contains("Output blocked by content filtering policy");
    // A block counts when no status is given or the status is 400; with another status the part
    // goes on to the general rules.
    if (blocked && (!status || status->integer() == 400)) return StreamErrorClass::contentFilter;
  }
  if (code == "gateway_stream_timeout") return StreamErrorClass::streamTimeout;
  using enum ProviderErrorKind;
  // Looks at the JSON text of the whole part, not just at the code found above.
  const auto kind = providers::knownFailureKind({}, json::toText(part));
  if (!kind) return StreamErrorClass::unclassified;
  if (kind == rateLimited) return StreamErrorClass::rateLimited;
  // Relies on the order of ProviderErrorKind: whatever is declared from serverError to
  // gatewayTimeout counts as transient.
  const bool passes = *kind >= serverError && *kind <= gatewayTimeout;
  return passes ? StreamErrorClass::transient : StreamErrorClass::notRetryable;
}

// The declaration order of StreamErrorClass is the rank: unclassified 0, transient 1,
// streamTimeout 2, and the last three share 3. Reordering the enum changes which error counts.
int rankOf(StreamErrorClass error) {
  return std::min(static_cast<int>(error), 3);
}

std::optional<StreamFailure> streamFailure(std::optional<FinishReason> finish,
                                           std::optional<StreamErrorClass> error, bool timedOut) {
  const auto timeout = timedOut ? std::optional(StreamFailure::timeout) : std::nullopt;
  // A filtered answer is a finished answer, whatever error or timeout came with it.
  if (finish == FinishReason::contentFilter) return std::nullopt;
  if (finish && finish != FinishReason::providerError) {
    // The model finished properly, so errors other than timeouts are disregarded.
    return error == StreamErrorClass::streamTimeout ? StreamFailure::timeout : timeout;
  }
  // From here the finish is either missing or providerError. Without an error, only the latter is
  // a failure by itself.
  if (!error) return timeout || !finish ? timeout : StreamFailure::errorFinish;
  switch (*error) {
    case StreamErrorClass::streamTimeout:
      return StreamFailure::timeout;
    case StreamErrorClass::rateLimited:
      return StreamFailure::rateLimited;
    case StreamErrorClass::notRetryable:
      return StreamFailure::notResendable;
    case StreamErrorClass::contentFilter:
      return std::nullopt;
    case StreamErrorClass::transient:
      return timeout;
    default:
      // An unclassified error needs a providerError finish to count; with no finish at all only
      // the timeout matters.
      return timeout || !finish ? timeout : StreamFailure::unclassified;
  }
}

std::string failureDetail(const json::Value& part, const providers::Secrets& secrets) {
  // The part itself, its error and its providerError are tried in turn, and the first with any
  // words wins.
  std::string detail = wordsOf(part, false);
  if (detail.empty()) detail = wordsOfMember(part, "error");
  if (detail.empty()) detail = wordsOfMember(part, "providerError");
  // Masked before it is cut: half a secret would be one still.
  providers::maskSecrets(detail, secrets);
  detail = text::trim(detail);
  // Cuts between characters, so the result can be a few bytes shorter than the limit but stays
  // valid UTF-8.
  detail.resize(utf8::prefixLenAtBoundary(detail, maxDetail));
  return detail;
}

}  // namespace tarv::gateway
