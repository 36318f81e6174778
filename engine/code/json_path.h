// The paths of json_query: scripts.build, items[0].name, ["key.with.dots"].
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

namespace tarv::code_tools {

// A member's name or an element's number.
using JsonStep = std::variant<std::string, std::uint64_t>;

// No steps stand for the whole document; nothing for a text that is no path.
std::optional<std::vector<JsonStep>> parseJsonPath(std::string_view path);

// Appends the step as it would be written in a path.
void writeJsonStep(std::string& out, const JsonStep& step);

}  // namespace tarv::code_tools
