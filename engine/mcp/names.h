// Finds the MCP server or tool that somebody means by a name typed from memory.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace tarv::mcp_tools {

// How well a query fits a name; 0: not at all.
std::uint32_t matchScore(std::string_view name, std::string_view query);

struct NameMatch {
  std::string name;                  // the one that is meant; empty when that is not clear
  std::vector<std::string> closest;  // then up to four to choose from
};
NameMatch findName(const std::vector<std::string>& names, std::string_view query);

}  // namespace tarv::mcp_tools
