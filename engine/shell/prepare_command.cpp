#include "engine/shell/prepare_command.h"

#include "native/folders.h"

namespace tarv::shell {

Result<StartRequest> prepareCommand(const ToolContext& context, const std::string& command,
                                    std::string folder, std::optional<CommandProfile> profile) {
  const auto& unasked = context.unasked;
  const bool clean =
      (unasked && unasked->cleanShell) || (context.shellSessions && context.shellSessions->startupEnds());
  ShellChoice choice = TRY(defaultChoice(native::loginShell(), clean ? CommandProfile::clean : profile));
  const std::string& text = unasked ? unasked->text : command;
  StartRequest request{.command = command};
  request.arguments = TRY(commandLine(choice, folder, text));
  if (runsStartupFiles(choice)) {
    choice.profile = CommandProfile::clean;
    request.cleanArguments = TRY(commandLine(choice, folder, text));
  }
  request.folder = std::move(folder);
  request.environment = commandEnvironment({.session = context.sessionId, .agent = context.agentName});
  const auto access = context.commandAccess ? context.commandAccess() : nullptr;
  if (access) request.environment.insert(access->begin(), access->end());
  request.access = access;
  request.timeoutMs = context.limits.commandMs;
  return request;
}

}  // namespace tarv::shell
