// What a server's answer to tools/call becomes for the model.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "engine/base/error.h"
#include "engine/base/json/json.h"
#include "engine/conversation/image.h"

namespace tarv::mcp_tools {

// Puts the result in order: a payload that is too large or that no model reads becomes a note in its place.
// Images that the model can see are taken out of it. Errors: InvalidCallResult, UnsupportedResultType,
// InvalidContent, NestingTooDeep.
struct TakenResult {
  bool failed = false;  // says the tool
  std::vector<ToolImage> images;
};
Result<TakenResult> takeResult(json::Value& result);

// {"server":…,"tool":…,"result":…}, in `cap` bytes at most: a longer one becomes the beginning of its text.
std::string writeModelResult(std::string_view server, std::string_view tool, const json::Value& result,
                             std::size_t cap);

// As a person at a shell reads it; nothing when it is longer than `cap`.
std::optional<std::string> writePlainResult(const json::Value& result, std::size_t cap);

}  // namespace tarv::mcp_tools
