#include "engine/conversation/error_body.h"

#include "engine/base/json/json.h"

namespace tarv {

bool conversation::isExecutionFailure(std::string_view text) {
  if (text.starts_with("Tool ")) return text.contains("failed:");
  return conversation::parseErrorBody(text, "tool_execution_failed");
}

bool conversation::parseErrorBody(std::string_view text, std::string_view type) {
  // Most results are no errors, and long: look before parsing.
  if (!text.contains(type)) return false;
  const auto body = json::parse(text);
  const json::Value* error = body ? body->find("error") : nullptr;
  return error && json::textMember(*error, "type") == type;
}

}  // namespace tarv
