// What a failed model call means for its turn: whether asking again can help, and what the user reads.
#pragma once

#include <optional>
#include <string>

#include "engine/config/connections/model_entry.h"
#include "engine/conversation/retry.h"
#include "engine/providers/call.h"

namespace tarv {

namespace model {

// Whoever waits wants to know what the server said: "Gateway error: Busy". Empty when it said nothing.
std::string labelSaying(FailureClass kind, std::string_view said);

// Nothing when only another key or another request helps.
std::optional<RetryFailure> classifyFailure(const ProviderFailure& failure,
                                            std::optional<CredentialKind> credential);
// Of a call that broke: nothing when the fault is not the network's.
std::optional<RetryFailure> classifyError(Error error, const CallFailureNote& note);

}  // namespace model

namespace model {

// What the provider refused, with a status or in the middle of an answer; nothing for an answer.
std::optional<ProviderFailure> refusalIn(const std::variant<ModelReply, ProviderFailure>& outcome);

// Sentences that end a turn.
std::string rejectionText(const ProviderFailure& failure, std::string_view model,
                          const ModelCapabilities& capabilities);
// What the user can do after a refusal; may be empty.
std::string adviceAfter(const ProviderFailure& failure);
std::string brokenCallText(Error error, const CallFailureNote& note);
std::string unreadableAnswerText(Error error);

RecoveryCause recoveryCause(std::optional<FailureClass> failure);

}  // namespace model
}  // namespace tarv
