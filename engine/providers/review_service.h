// The outside service that can review actions in place of a model. It is asked in a form of its own.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "engine/providers/call.h"

namespace tarv::reviewService {

// Whether the settings name this service as the reviewer model.
bool isNamed(std::string_view model);

struct Target {
  std::string url;
  std::string model;
  SecretString key;
  bool gateway = false;
  std::string team = {};  // of the gateway
};
// The service itself, where the user has a key and an address of it.
std::optional<Target> direct();
// Nothing when the gateway's address is of another form.
std::optional<Target> throughGateway(const std::optional<Credential>& credential);

// Puts the review's question about the action. The answer is one call, as a reviewer model makes it.
ModelCallOutcome ask(const Target& target, const ModelCallRequest& review, const ToolCall& action);

}  // namespace tarv::reviewService
