#include "engine/tools/call_titles.h"

#include <fmt/format.h>

#include "engine/base/secrets/redact.h"
#include "engine/base/text/display_text.h"
#include "engine/base/text/text.h"
#include "engine/base/text/text_width.h"
#include "engine/base/text/utf8.h"
#include "engine/conversation/tool_arguments.h"
#include "engine/tools/subagent_titles.h"
#include "native/paths.h"

namespace tarv::tools {
namespace {

constexpr std::string_view memberNames[] = {
    "",       "name",  "path",   "pattern",  "url",        "command", "description", "source", "resource",
    "action", "query", "server", "selector", "session_id", "open",    "run",         "search"};

constexpr std::size_t longestLabel = 120;

// A skill is known by its folder.
std::string skillName(const std::string& value) {
  if (!value.starts_with("skill:") && !paths::isAbsolute(value)) return value;
  constexpr std::string_view file = "/SKILL.md";
  std::string_view name = value;
  while (name.ends_with('/')) name.remove_suffix(1);
  if (name.ends_with(file)) name.remove_suffix(file.size());
  const std::size_t slash = name.rfind('/');
  name = slash == name.npos ? "" : name.substr(slash + 1);
  return name.empty() ? value : std::string(name);
}

std::string searchTitle(const json::Value& arguments) {
  const std::string_view server = text::trim(json::textMember(arguments, "server"));
  const std::string_view query = text::trim(json::textMember(arguments, "search"));
  std::string title = server.empty() ? "skills and tools" : std::string(server) + "'s tools";
  if (!query.empty()) title.append(" for ").append(query);
  return title;
}

// At most `columns` wide, the last three dots when something is missing.
std::string cutToWidth(std::string_view text, std::size_t columns) {
  if (text::displayWidth(text) <= columns) return std::string(text);
  return std::string(text::prefixOfWidth(text, columns - 3)) + "...";
}

// Whether the call starts a command, by its arguments alone.
bool callStartsCommand(std::span<const ToolDef> tools, std::string_view name, const json::Value& arguments) {
  if (name == "run_command") return true;
  const ToolDef* tool = ToolDef::find(tools, name);
  if (!tool) return false;
  if (tool->kind == ToolKind::plainCommand) return true;
  const std::string* action = json::stringMember(arguments, "action");
  if (tool->commandAction.empty() || !action || *action != tool->commandAction) return false;
  return name != "monitor" || monitorCommand(arguments);
}

// As it is shown; empty for a call that starts none.
std::string startedCommand(std::span<const ToolDef> tools, const ToolCall& call, const json::Value& arguments,
                           std::string_view workspace) {
  const std::string* command = json::stringMember(arguments, "command");
  if (!command || !callStartsCommand(tools, call.name, arguments)) return {};
  return redact::shortened(normalizeWorkingDirPrefix(*command, workspace), longestLabel);
}

}  // namespace

std::optional<std::string> callSummary(SummaryField field, const json::Value& arguments) {
  const std::string* value = json::stringMember(arguments, memberNames[static_cast<std::size_t>(field)]);
  if (field == SummaryField::none || !value) return std::nullopt;
  if (field != SummaryField::open) return *value;
  if (text::trim(*value).empty()) return std::nullopt;
  return skillName(*value);
}

std::optional<std::string> callTitle(SummaryField field, const json::Value& arguments) {
  if (field == SummaryField::search || field == SummaryField::server) return searchTitle(arguments);
  auto summary = callSummary(field, arguments);
  if (summary && field == SummaryField::url) return redact::allocRedacted(*summary);
  return summary;
}

std::string describeWebSearch(const json::Value& arguments) {
  const std::string* query = json::stringMember(arguments, "query");
  std::string text = cutToWidth(query ? *query : "web", 120);
  for (const std::string_view label : {"allowed", "blocked"}) {
    const json::Value* list = arguments.find(std::string(label) + "_domains");
    const json::Array* domains = list ? list->array() : nullptr;
    if (!domains || domains->empty()) continue;
    constexpr std::size_t most = 3;
    text.append(" | ").append(label).append(": ");
    for (std::size_t i = 0; i < std::min(domains->size(), most); ++i) {
      const std::string* domain = (*domains)[i].string();
      text.append(i ? ", " : "").append(domain ? cutToWidth(*domain, 48) : "?");
    }
    if (domains->size() > most) text += fmt::format(" +{}", domains->size() - most);
  }
  return text;
}

std::string activityLabel(std::string_view name) {
  return fmt::format("Using {}", name);
}

std::string activityLabel(std::string_view name, std::string_view outcome) {
  if (outcome.empty()) return fmt::format("Used {}", name);
  if (outcome == "Failed") return fmt::format("Couldn't use {}", name);
  if (outcome == "Cancelled") return fmt::format("Cancelled using {}", name);
  if (outcome.ends_with(':')) return fmt::format("{} {}", outcome, name);
  return fmt::format("Didn't use {} · {}{}", name, text::toLower(outcome[0]), outcome.substr(1));
}

std::string describeCall(std::span<const ToolDef> tools, const ToolCall& call, std::string_view workspace,
                         std::optional<std::string_view> subject) {
  const ToolDef* tool = ToolDef::find(tools, call.name);
  const auto arguments = conversation::readArguments(call.arguments);
  if (!tool) {
    const bool search = isHostedSearch(call.name);
    if (search && arguments) return "Searching " + text::sanitized(describeWebSearch(*arguments));
    if (search) return "Searching web";
    if (call.name.starts_with("mcp_")) return activityLabel(text::sanitized(call.name));
    return "Trying a tool tarv doesn't have: " + text::sanitized(call.name);
  }
  if (!arguments) return fmt::format("Trying {} with arguments tarv can't read", text::sanitized(call.name));
  if (tool->kind == ToolKind::subagent) {
    const auto summary = agentsTool::summarizeCall(call, {.state = agentsTool::CallOutcome::State::working});
    if (summary)
      return text::sanitized(summary->text + (summary->detail.empty() ? "" : " ") + summary->detail);
  }
  if (tool->describe) {
    if (const auto labels = tool->describe(*arguments)) {
      const std::string command = startedCommand(tools, call, *arguments, workspace);
      std::string_view about = subject.value_or(command.empty() ? labels->subject : command);
      if (about.empty()) about = tool->subjectLabel;
      return about.empty() ? labels->present : labels->present + " " + text::sanitized(about);
    }
  }
  std::string about(subject.value_or(""));
  if (about.empty() && tool->webSearch) about = describeWebSearch(*arguments);
  if (about.empty()) about = callTitle(tool->summaryField, *arguments).value_or("");
  if (text::isBlank(about)) about = tool->subjectLabel;
  return fmt::format("{}{}{}", tool->present, about.empty() ? "" : " ", text::collapseToOneLine(about, 4096));
}

std::string callTarget(std::string_view toolName) {
  const auto inName = [](char c) { return text::isWordChar(c) || c == '-' || c == '.'; };
  const bool isName = toolName.size() <= 128 && std::ranges::all_of(toolName, inName);
  return toolName.empty() || !isName ? "" : fmt::format(" to {}", toolName);
}

std::string shownName(std::string_view toolName) {
  return isHostedSearch(toolName) ? "web search" : text::truncateWithEllipsis(toolName, longestLabel);
}

std::string normalizeWorkingDirPrefix(std::string_view command, std::string_view workspace) {
  constexpr std::string_view here = "cd . &&";
  if (command.starts_with(here)) {
    const std::string_view rest = command.substr(here.size());
    const std::size_t start = rest.find_first_not_of(" \t\n");
    if (start != rest.npos && start > 0) command = rest.substr(start);
  }
  while (workspace.ends_with('/')) workspace.remove_suffix(1);
  const auto inName = [](char c) { return text::isWordChar(c) || c == '-' || c == '.' || c == '~'; };

  std::string shown;
  bool gap = false;
  for (std::size_t i = 0; i < command.size();) {
    const char c = command[i];
    if (c == '\r' || c == '\n' || (gap && (c == ' ' || c == '\t'))) {
      gap = true;
      ++i;
      continue;
    }
    if (std::exchange(gap, false) && !shown.empty()) shown += ' ';
    const std::size_t end = i + workspace.size();
    const bool alone = (i == 0 || (!inName(command[i - 1]) && command[i - 1] != '/')) &&
                       (end >= command.size() || !inName(command[end]));
    if (workspace.size() > 1 && alone && command.substr(i).starts_with(workspace)) {
      shown += '.';
      i = end;
    } else {
      shown += c;
      ++i;
    }
  }
  return shown;
}

std::string callLabel(std::span<const ToolDef> tools, const ToolCall& call, std::string_view workspace) {
  const auto arguments = conversation::readArguments(call.arguments);
  std::string label;
  if (const ToolDef* tool = ToolDef::find(tools, call.name); !tool) {
    if (!isHostedSearch(call.name)) label = call.name;
  } else if (arguments) {
    label = startedCommand(tools, call, *arguments, workspace);
    if (tool->summaryField == SummaryField::path || tool->summaryField == SummaryField::url)
      label = callTitle(tool->summaryField, *arguments).value_or("");
  }
  return redact::shortened(label, longestLabel);
}

std::optional<std::string> monitorCommand(const json::Value& arguments) {
  const std::string* command = json::stringMember(arguments, "command");
  if (!command) return std::nullopt;
  const std::string_view trimmed = text::trim(*command);
  if (trimmed.empty() || text::equalsIgnoreCase(trimmed, "null")) return std::nullopt;
  return *command;
}

std::string_view activityKindForTool(std::string_view name) {
  static constexpr std::pair<std::string_view, std::string_view> kinds[] = {
      {"read_file", "read"},  {"write_file", "edit"},  {"edit_file", "edit"}, {"glob_files", "glob"},
      {"grep_files", "grep"}, {"run_command", "bash"}, {"skill", "skill"},    {"install_skill", "skill"},
  };
  const auto found = std::ranges::find(kinds, name, [](const auto& kind) { return kind.first; });
  return found == std::end(kinds) ? name : found->second;
}

}  // namespace tarv::tools
