#include "engine/conversation/error_body.h"

#include "engine/base/json.h"

namespace tarv {

bool tools::isExecutionFailure(std::string_view text) {
  if (text.starts_with("Tool ")) return text.contains("failed:");
  return providers::parseErrorBody(text, "tool_execution_failed");
}

bool providers::parseErrorBody(std::string_view text, std::string_view type) {
  // Most results are no errors, and long: look before parsing.
  if (!text.contains(type)) return false;
  const auto body = json::parse(text);
  const json::Value* error = body ? body->find("error") : nullptr;
  return error && json::textMember(*error, "type") == type;
}

}  // namespace tarv
