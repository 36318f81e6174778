// How a model call ends: with a reply, or with the provider's refusal.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "engine/conversation/tool.h"
#include "engine/conversation/usage.h"

namespace tarv {

enum class ServiceTier : std::uint8_t { standard, flex, priority, ultrafast };

// What went wrong inside an answer that had begun with status 200.
enum class StreamFailure : std::uint8_t { timeout, notResendable, rateLimited, unclassified, errorFinish };

// What does not fit together in the calls that the provider ran itself.
enum class CallProblem : std::uint8_t {
  absentId,
  emptyId,
  wrongTypeId,
  unmatched,
  ambiguous,
  missingResult,
  incompleteInput,
  invalidInput,
  conflictingName,
  invalidExecutedMark,
  notProviderExecuted,
  invalidPreliminaryMark,
  repeatedResult,
};

struct ModelReply {
  std::string text;
  std::vector<ToolCall> calls;
  std::string replay;  // what the provider wants back with this answer: ProviderReplay::parts; may be empty
  TokenUsage usage;
  std::optional<FinishReason> finish;
  std::string rawFinish;   // the provider's own word, at most 48 bytes
  bool completed = false;  // the stream reached its normal end; every decoder sets it

  std::string generationId;
  std::string servedBy;     // the upstream provider
  std::string servedModel;  // only when it is not the requested one
  std::optional<ServiceTier> tier;

  std::optional<StreamFailure> streamFailure;
  std::string failureDetail;  // the provider's words, secrets masked
  std::optional<CallProblem> callProblem;
  bool identityChanged = false;      // a later event named another generation or model
  bool recoveredAfterRetry = false;  // an earlier attempt of the same call had failed
};

// Why a provider refused a call.
enum class ProviderErrorKind : std::uint8_t {
  invalidRequest,
  unauthorized,
  forbidden,
  requestTooLarge,
  rateLimited,
  quotaExhausted,
  serverError,
  badGateway,
  unavailable,
  gatewayTimeout,
  providerError,
};

struct ProviderFailure {
  ProviderErrorKind kind = ProviderErrorKind::providerError;
  std::optional<int> status;  // HTTP; absent when the stream reported the failure
  std::string message;        // secrets masked
  std::string appMessage;     // the same advice for the desktop, when it differs
  // Of a rejected request, for the trace: what the provider's validation said, and the request's shape.
  std::string validationSummary;
  std::string requestSummary;
  std::optional<std::uint64_t> retryAfterSeconds;
  std::vector<std::uint32_t> retryScheduleMs;  // the waits that this provider asks for
  bool allowanceExhausted = false;             // the plan is used up until it resets
  bool needsAnotherKey = false;    // no retry helps: the user must change the key or the subscription
  bool credentialRefused = false;  // the credential was dropped; a new attempt gets a fresh one
};

namespace providers {
// "invalid_request"
std::string_view errorKindName(ProviderErrorKind kind);
}  // namespace providers

}  // namespace tarv
