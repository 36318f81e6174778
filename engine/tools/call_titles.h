// Tool calls in a few words: titles for people, and small questions that others ask of a call's arguments.
#pragma once

#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "engine/conversation/tool.h"
#include "engine/conversation/tool_def.h"

namespace tarv::tools {

// "Reading src/main.cpp". `subject` stands for what the arguments name, where the caller knows better.
std::string describeCall(std::span<const ToolDef> tools, const ToolCall& call, std::string_view workspace,
                         std::optional<std::string_view> subject = std::nullopt);

// The argument that says what the call is about, as the model wrote it.
std::optional<std::string> callSummary(SummaryField field, const json::Value& arguments);
// The same made fit to be shown: searches in words, addresses without their secrets.
std::optional<std::string> callTitle(SummaryField field, const json::Value& arguments);
// The query, and the domains that it is limited to.
std::string describeWebSearch(const json::Value& arguments);

// " to read_file", for a sentence that the model reads as ours; empty for what is no tool's name.
std::string callTarget(std::string_view toolName);
// "read_file", or "web search" for one that a provider runs by itself.
std::string shownName(std::string_view toolName);

// "Using x", "Used x", "Couldn't use x".
std::string activityLabel(std::string_view name);  // while it runs
std::string activityLabel(std::string_view name,
                          std::string_view outcome);  // after it; "" when all went well

// A shell command for display: on one line, the workspace as ".".
std::string normalizeWorkingDirPrefix(std::string_view command, std::string_view workspace);
// What a past call was about, to name its result by: "npm test", "src/main.cpp". May be empty.
std::string callLabel(std::span<const ToolDef> tools, const ToolCall& call, std::string_view workspace);

// The command of a monitor; nothing for a reminder. The word "null" counts as absent.
std::optional<std::string> monitorCommand(const json::Value& arguments);

// The name under which permission rules know a tool: "read", "edit", "bash" …
std::string_view activityKindForTool(std::string_view name);
inline bool isFileMutationTool(std::string_view name) {
  return name == "write_file" || name == "edit_file";
}
// Searches that a provider runs by itself. No run has tools of these names.
inline bool isHostedSearch(std::string_view name) {
  return name == "exa_search" || name == "perplexity_search" || name == "parallel_search";
}

}  // namespace tarv::tools
