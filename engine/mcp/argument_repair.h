// Models write numbers and lists as texts: "5", "[1,2]".
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "engine/base/json/json.h"

namespace tarv::mcp_tools {

// The arguments with such texts as the values that the tool's schema asks for; nothing when there are none.
std::optional<std::string> repairStringArguments(const json::Value& schema, std::string_view arguments);

}  // namespace tarv::mcp_tools
