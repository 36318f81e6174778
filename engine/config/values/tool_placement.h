// When the agent gets each built-in tool: in every request, or when it looks for it.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "engine/base/error.h"

namespace tarv {

enum class ToolPlacement : std::uint8_t { onDemand, always };

// The built-in tools that can move.
inline constexpr std::array<std::string_view, 21> movableTools = {
    "glob_files",       "grep_files",   "read_file",    "write_file",    "edit_file",  "web_fetch",
    "web_search",       "shell",        "monitor",      "install_skill", "subagent",   "ask_user_question",
    "read_tool_result", "file_outline", "regex_search", "json_query",    "diff_files", "update_plan",
    "find_symbol",      "git_history",  "folder_tree"};

// What was chosen for each movable tool; nothing where the tool keeps its own place.
using ToolPlacements = std::array<std::optional<ToolPlacement>, movableTools.size()>;

struct ToolPlacementWord {
  ToolPlacement placement;
  bool older = false;  // written as "toolbox" or "direct"
};

// One --tool-placement argument.
struct ToolPlacementArgument {
  std::size_t tool;  // index in movableTools
  ToolPlacementWord word;
};

namespace toolPlacement {

std::optional<std::size_t> findTool(std::string_view name);
// "always" or "on_demand", or their older words "direct" and "toolbox", in any case.
std::optional<ToolPlacementWord> parseWord(std::string_view text);
std::string_view word(ToolPlacement placement);
// The warning about older words: "toolbox is now on_demand; ..."; empty without any.
std::string olderWordsText(std::span<const ToolPlacementArgument> arguments);

// TOOL=always or TOOL=on_demand. Errors: InvalidToolPlacementOverride, UnknownToolPlacementTool,
// InvalidToolPlacementValue.
Result<ToolPlacementArgument> parseOverride(std::string_view text);

// Where the tool stands: the choice made for it, else its own place. Tools that cannot move are always there.
ToolPlacement placementOf(const ToolPlacements& placements, std::string_view tool);

}  // namespace toolPlacement
}  // namespace tarv
