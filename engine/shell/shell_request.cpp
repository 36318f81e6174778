/*
 * Turns the JSON text of a call into a ShellRequest, or into nothing as soon as something doesn't
 * fit. The action is read first because it decides which fields are dropped as blank, refused or
 * required. problemOf() then judges the fields together, and can be asked again about a finished
 * request.
 */
#include "engine/shell/shell_request.h"

#include "engine/shell/shell_fields.h"

namespace tarv::shell {

namespace {

// Indexed by the value of ShellAction, so the order must stay run, interact, stop.
constexpr std::uint32_t defaultYieldMs[] = {30'000, 5'000, 0};

}  // namespace

std::string_view problemOf(const ShellRequest& request) {
  if (request.action == ShellAction::run) {
    if (request.command.empty() || request.command.size() > maxCommandBytes)
      return "command must contain 1-65536 bytes.";
    // The system would run what stands before it, and drop the rest unseen.
    if (request.command.contains('\0')) return "command must not contain NUL bytes.";
    if (request.shell && request.profile) return "Choose either profile or shell.";
    if (request.shell && !request.tty)
      return "shell applies only with tty=true; remove shell for an ordinary command, or set tty=true for an "
             "interactive terminal.";
  }
  if (request.chars.size() > maxCommandBytes) return "chars exceed 65536 bytes.";
  return {};
}

std::optional<ShellRequest> parseStrict(std::string_view text) {
  auto arguments = json::parseObject(text);
  if (!arguments) return std::nullopt;
  auto action = readAction(arguments->find("action"));
  if (!action) return std::nullopt;
  dropNulls(*arguments);
  dropBlanks(*arguments, *action);
  if (!refusedFields(*arguments, *action).empty() || !arguments->find(requiredField(*action)))
    return std::nullopt;
  if (const std::string* written = json::stringMember(*arguments, "shell")) {
    auto inner = json::parseObject(*written, 64);
    if (!inner) return std::nullopt;
    arguments->set("shell", std::move(*inner));
  }
  // The default goes in before readFields(), so it stands when the call names no time.
  ShellRequest request{.yieldMs = defaultYieldMs[static_cast<int>(*action)]};
  if (!readFields(*arguments, request) || !problemOf(request).empty()) return std::nullopt;
  // Too long a wait is shortened, not refused: 900000 becomes 300000.
  if (*action != ShellAction::stop)
    request.yieldMs = static_cast<std::uint32_t>(std::min<std::uint64_t>(request.yieldMs, maxYieldMs));
  return request;
}

}  // namespace tarv::shell
