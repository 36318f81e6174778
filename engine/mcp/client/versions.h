// The versions of MCP that tarv speaks, and how it names itself.
#pragma once

#include <array>
#include <string>
#include <string_view>

#include "engine/base/error.h"

namespace tarv::mcp {

namespace versions {
inline constexpr std::string_view newest = "2026-07-28";  // asked for by server/discover
// Agreed on by initialize, in order of preference.
inline constexpr std::array<std::string_view, 3> older{"2025-11-25", "2025-06-18", "2025-03-26"};
// Over standard streams nothing differs in it, and many servers speak no other.
inline constexpr std::string_view oldestOfPrograms = "2024-11-05";

// A clause about a server that could not be started or reached: "its command was not found".
std::string startFailure(Error error);
}  // namespace versions

std::string clientInfo();  // JSON text

}  // namespace tarv::mcp
