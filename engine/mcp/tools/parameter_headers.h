// Arguments that a remote server wants in headers, too, so that what stands before it can route by them.
#pragma once

#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace tarv::mcp_tools {

// Name and value of each property that the schema marks with "x-mcp-header". Both texts are JSON objects.
// None when a mark makes no sense: the call goes out all the same.
std::vector<std::pair<std::string, std::string>> parameterHeaders(std::string_view schema,
                                                                  std::string_view arguments);

}  // namespace tarv::mcp_tools
