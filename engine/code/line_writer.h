// Lines of a workspace's text in the answer of a tool: safe to show, and cut where they are too long.
#pragma once

#include <string>
#include <string_view>

namespace tarv::code_tools {

// Tabs stay; a carriage return at the end goes.
void writeSafeText(std::string& out, std::string_view line);
// `budget` counts bytes of the line. "..." ends one that was cut.
void writeClippedLine(std::string& out, std::string_view line, std::size_t budget);

}  // namespace tarv::code_tools
