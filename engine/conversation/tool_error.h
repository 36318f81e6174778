// How the model, and where it must be another text the user, reads that a tool call failed.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "engine/base/error.h"
#include "engine/base/json.h"

namespace tarv {

struct ToolErrorDetail {
  std::string key;
  json::Value value;        // a text, a number or a boolean
  bool safeAsItIs = false;  // a text without secrets, such as an address that was masked before
};

struct ToolErrorInfo {
  std::string toolName;
  std::string message;  // what failed, one sentence
  std::vector<ToolErrorDetail> details = {};
  std::optional<std::string> suggestion = {};  // what the model could do instead
};

// One message that names something from outside, in the model's form and in the user's.
struct TwoFormText {
  std::string text;
  std::string displayText;  // empty: the same text

  // `before` + the name + `after`.
  static TwoFormText around(std::string_view before, std::string_view name, std::string_view after);
};

namespace tools {

// {"error":{"type":"tool_execution_failed","tool_name":…,"message":…,"details":{…},"suggestion":…}}, secrets
// masked.
std::string formatToolError(const ToolErrorInfo& error);

// For a tool that ended with an engine error.
std::string failureResult(std::string_view toolName, Error error);

// Whether a stored result's text says that the tool failed.
bool isExecutionFailure(std::string_view text);

}  // namespace tools

namespace providers {
// Whether the text is a JSON error of that type: {"error":{"type":"tool_permission_denied",…}}
bool parseErrorBody(std::string_view text, std::string_view type);
}  // namespace providers

}  // namespace tarv
