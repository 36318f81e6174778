/*
 * Decides by name whether a session's mode lets a tool run, and words the refusal for the model.
 */
#include "engine/permissions/mode_policy.h"

#include "engine/conversation/tool_error.h"

namespace tarv {

std::span<const std::string_view> ModePolicy::readingTools() {
  // Static, because the returned span only points at the array.
  static constexpr std::string_view tools[] = {"read_file",   "glob_files",   "grep_files", "regex_search",
                                               "find_symbol", "file_outline", "json_query", "diff_files",
                                               "git_history", "folder_tree",  "update_plan"};
  return tools;
}

std::optional<std::string> ModePolicy::blockedToolResult(std::string_view mode,
                                                         std::string_view toolName) const {
  const auto found = std::ranges::find(modes, mode, &SessionMode::name);
  // A restricted mode with an empty `tools` blocks every tool. Where two modes share a name, the
  // first one decides.
  if (found == modes.end() || !found->restricted || std::ranges::find(tools, toolName) != tools.end())
    return std::nullopt;
  // The mode's own message wins over the general one.
  return conversation::formatToolError(
      {.toolName = std::string(toolName),
       .message = found->message.empty() ? "Tool blocked by the active mode policy." : found->message,
       .suggestion =
           "Do not retry the same tool call unchanged. Adjust the request or use an allowed alternative."});
}

}  // namespace tarv
