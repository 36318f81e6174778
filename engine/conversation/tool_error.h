// How the model reads that a tool call failed.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "engine/base/error.h"
#include "engine/base/json/json.h"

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

namespace conversation {

// {"error":{"type":"tool_execution_failed","tool_name":…,"message":…,"details":{…},"suggestion":…}}, secrets
// masked.
std::string formatToolError(const ToolErrorInfo& error);

// For a tool that ended with an engine error.
std::string failureResult(std::string_view toolName, Error error);

}  // namespace conversation

}  // namespace tarv
