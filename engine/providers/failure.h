// What a provider's refusal means, and the words for it.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "engine/base/json/json.h"
#include "engine/providers/call.h"

namespace tarv::providers {

ProviderErrorKind httpStatusKind(int status);
// Tells an exhausted quota from a passing rate limit.
ProviderErrorKind classifyErrorBody(ProviderErrorKind kind, std::string_view body);
// The status of the refusal, or the one that fits its kind.
int statusCode(const ProviderFailure& failure);

struct ErrorCode {
  std::string_view code;
  const json::Value* object;  // where the code was found
};
// The member's text; null when it is no string or empty.
const std::string* filledText(const json::Value& object, std::string_view name);
// Looks through "error" and "providerError" and what they wrap.
std::optional<ErrorCode> findErrorCode(const json::Value& root);

// Lost, unreachable, stalled ... nothing for an error that is not the network's.
std::optional<TransportFailureClass> transportFailureClass(Error error);

// How a call that nobody watches is to be repeated: a review asks again or gives up.
enum class RetryClass : std::uint8_t {
  offline,
  dropped,
  timedOut,
  server,
  rateLimited,
  signIn,
  rejected,
  contentFilter,
};

struct RetryDecision {
  RetryClass kind = RetryClass::rejected;
  std::optional<std::uint32_t> delayMs;
};
RetryDecision classifyHttpFailure(const ProviderFailure& failure);
RetryDecision classifyHttpStatus(int status, std::optional<std::uint64_t> retryAfterSeconds);

// What may never show up in a text that is kept: the call's credential and header values.
using Secrets = std::vector<std::string_view>;

// Overwrites each of them with stars, also where it stands in its JSON form.
void maskSecrets(std::string& text, const Secrets& secrets);
// An error body as it may be kept: bounded, compact, masked.
std::string captureErrorDetails(std::string_view body, const Secrets& secrets);

// Whether the conversation no longer fits the model.
bool isContextOverflow(const ProviderFailure& failure);
bool isQuotaBody(std::string_view body);
// The model takes no change of the reasoning effort inside a conversation.
bool isUnsupportedConfigurationUpdate(std::string_view body);
// The model wants a user message after a tool result: the name of that tool, else nothing.
std::optional<std::string_view> prefillRefusal(int status, std::string_view message,
                                               const Conversation& messages);

// One sentence for the user: "API request failed · HTTP 429 · rate_limited: Slow down". At most 1 KiB.
std::string describeFailure(int status, std::string_view body, std::string_view prefix);

}  // namespace tarv::providers
