// What a call's data is like, for whoever writes a filter for it: "[3 × {id: number, kind: "a"|"b"}]".
#pragma once

#include <string>
#include <string_view>

namespace tarv::mcp_cli {

// "wrote 61 bytes of JSON: ..." or "wrote 12 bytes of text in 2 lines".
std::string describeData(std::string_view data);

}  // namespace tarv::mcp_cli
