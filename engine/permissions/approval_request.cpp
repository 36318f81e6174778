#include "engine/permissions/approval_request.h"

#include <fmt/format.h>

#include "engine/base/json/json.h"
#include "engine/base/text/display_text.h"
#include "engine/base/text/text.h"
#include "engine/permissions/file_scope.h"
#include "engine/permissions/shell_commands.h"
#include "engine/shell/launch.h"
#include "engine/tools/arguments.h"
#include "engine/tools/call_titles.h"
#include "engine/tools/mutation.h"
#include "engine/tools/tool_paths.h"
#include "native/folders.h"
#include "native/paths.h"

namespace tarv::permissions {
namespace {

constexpr std::size_t maxTitleBytes = 4096, maxCommandTitleBytes = 120, maxPatternBytes = 64;

// The words that say how long a monitor runs; a command's or a reminder's.
void describeMonitor(ApprovalRequest& request, const json::Value& arguments, const std::string& command) {
  const std::string every =
      text::collapseToOneLine(text::trim(json::textMember(arguments, "every")), maxPatternBytes);
  if (command.empty()) {
    request.title = "monitor.reminder " + every;
    request.explanation =
        fmt::format("Sends this reminder every {} until it is stopped or reaches 100 events.", every);
    request.body = text::collapseToOneLine(text::trim(json::textMember(arguments, "prompt")), maxTitleBytes);
    return;
  }
  const bool scheduled = !every.empty();
  request.title = (scheduled ? "monitor.scheduled " + every + " " : "monitor.stream ") +
                  text::collapseToOneLine(command, maxTitleBytes);
  const std::string until =
      text::collapseToOneLine(text::trim(json::textMember(arguments, "until")), maxPatternBytes);
  const std::string stop = until.empty() ? "" : fmt::format("a line matches \"{}\", or until ", until);
  request.explanation =
      scheduled
          ? fmt::format("Runs every {} until {}it is stopped, ends, or reaches 100 events.", every, stop)
          : fmt::format(
                "Runs in the background as a monitor until {}it ends, is stopped, or reaches 100 events.",
                stop);
  request.body = command;
}

std::string commandBody(const shell::ShellRequest& request) {
  if (!request.profile) return "# shell.run profile=omitted (legacy)\n" + request.command;
  const auto choice = shell::defaultChoice(native::loginShell(), request.profile);
  return fmt::format("# shell.run profile={} shell={}\n{}",
                     request.profile == shell::CommandProfile::clean ? "clean" : "user",
                     choice ? paths::name(choice->path) : "", request.command);
}

}  // namespace

ApprovalRequest describeApproval(const ToolCall& call, const ToolDef* tool, const CallSubject& subject) {
  ApprovalRequest request;
  if (subject.shell && !subject.command.empty()) {
    request.title = "shell.run " + text::truncateWithEllipsis(subject.command, maxCommandTitleBytes) +
                    permissions::riskNotes("shell", subject.command);
    request.body = commandBody(*subject.shell);
    if (subject.shell->cwd) request.explanation = "In " + text::sanitized(*subject.shell->cwd);
    return request;
  }
  if (subject.shell) {
    request.title = "shell.interact " + text::sanitized(subject.shell->sessionId);
    request.explanation = "Types this into a running command.";
    request.body = subject.shell->chars;
    return request;
  }
  const tools::Arguments arguments(call.name, call.arguments);
  if (call.name == "monitor") {
    describeMonitor(request, arguments.object(), subject.command);
    return request;
  }
  if (tool && tool->kind == ToolKind::hostTool && !subject.command.empty()) {
    request.title = text::sanitized(call.name) + " " +
                    text::truncateWithEllipsis(subject.command, maxCommandTitleBytes) +
                    permissions::riskNotes("shell", subject.command);
    request.explanation = "Runs in the background, in " + text::sanitized(subject.folder);
    request.body = subject.command;
    return request;
  }
  const auto summary = tool ? tools::callTitle(tool->summaryField, arguments.object()) : std::nullopt;
  request.title = text::sanitized(call.name);
  if (summary) request.title += " " + text::collapseToOneLine(*summary, maxTitleBytes - 256);
  if (!tool) request.mcpTool = call.name;
  request.body = text::truncateWithEllipsis(call.arguments, maxTitleBytes);
  return request;
}

ApprovalRequest describeApproval(const PreparedFileMutation& prepared, std::string_view workspace) {
  return {
      .title = fmt::format("{} {}", prepared.toolName,
                           text::truncateWithEllipsis(toolPaths::displayPath(workspace, prepared.target.path),
                                                      maxTitleBytes - 256)),
      .diff = prepared.preview};
}

}  // namespace tarv::permissions
