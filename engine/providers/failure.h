// What a provider's refusal means, whether it came with an HTTP status or inside a stream.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "engine/base/json/json.h"
#include "engine/conversation/message.h"
#include "engine/providers/call.h"
#include "engine/providers/reply.h"

namespace tarv::providers {

// The one place that tells a wrong key, used-up credit, a rate limit and a server's trouble apart.
// `status` is absent for an error inside a stream.
ProviderErrorKind failureKind(std::optional<int> status, std::string_view body);
// Nothing when neither a status nor a known code says it.
std::optional<ProviderErrorKind> knownFailureKind(std::optional<int> status, std::string_view body);
// The same by the error's code alone, "rate_limit_exceeded"; nothing when it is unknown.
std::optional<ProviderErrorKind> kindOfCode(std::string_view code);
// Whether the conversation no longer fits the model.
bool isContextOverflow(const ProviderFailure& failure);

// Whether the server gave up on a request that had not yet come, or wants it anew: status 408 or 425, also
// inside an answer.
bool wantsRequestAnew(const ProviderFailure& failure);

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
// Overwrites each of them with stars, also where it stands in its JSON form. Those of less than 8 bytes, such
// as the "x" that a local server takes for a key, are none.
void maskSecrets(std::string& text, const Secrets& secrets);
// The refusal as it may be kept: its words masked, and no more than 64 KiB of them.
ProviderFailure readFailure(std::optional<int> status, std::string_view body, const Secrets& secrets);

// The model takes no change of the reasoning effort inside a conversation.
bool isUnsupportedConfigurationUpdate(std::string_view body);
// The model wants a user message after a tool result: the name of that tool, else nothing.
std::optional<std::string_view> prefillRefusal(int status, std::string_view message,
                                               const Conversation& messages);

}  // namespace tarv::providers
