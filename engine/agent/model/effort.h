// How hard the model is to work: what it is told, and what the provider is asked for.
#pragma once

#include <optional>
#include <span>
#include <string_view>

#include "engine/base/provider_ref.h"
#include "engine/conversation/frame.h"

namespace tarv::model {

// One line for the model about the pace that the user asked for; empty for the ordinary one.
std::string_view effortInstruction(const ReasoningEffort& effort);

// "low" where the model offers it below the effort in use, else nothing.
std::optional<ReasoningEffort> lowerEffort(std::span<const ReasoningEffort> offered,
                                           const ReasoningEffort& current);
// For an answer that needs no thought.
std::optional<ReasoningEffort> leastEffort(std::span<const ReasoningEffort> offered);

// For models that can be told within the conversation that the effort has changed. Requests then go on asking
// for the first one, and the provider finds them in its cache.
struct SessionEffort {
  ReasoningEffort first;
  std::optional<ReasoningEffort> change;  // that comes with this turn's prompt
};
SessionEffort sessionEffort(std::span<const ConversationFrame> history,
                            std::span<const ReasoningEffort> offered, const ReasoningEffort& wanted);

}  // namespace tarv::model
