// A model's call of a tool.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "engine/conversation/image.h"

namespace tarv {

// What a provider sent as the call's id.
enum class CallIdState : std::uint8_t { valid, absent, empty, wrongType };

// Whether the arguments can be used. In a conversation, those that can not are "{}".
enum class ArgumentsState : std::uint8_t { valid, malformedJson, nonObjectJson };

struct ToolCall {
  std::string id;
  std::string name;
  std::string arguments;                      // JSON text
  std::optional<std::string> provisionalId;   // the id under which the call was first announced
  std::optional<std::string> providerResult;  // what the provider's own run of the call gave
  CallIdState idState = CallIdState::valid;
  ArgumentsState argumentsState = ArgumentsState::valid;
  bool providerExecuted = false;

  // Passes over a reply leave a call with unusable arguments as it is.
  bool usable() const { return argumentsState == ArgumentsState::valid; }
  bool operator==(const ToolCall&) const = default;
};

}  // namespace tarv
