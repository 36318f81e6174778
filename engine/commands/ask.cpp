#include "engine/commands/ask.h"

#include <fmt/format.h>

#include "engine/agent/run_settings.h"
#include "engine/agent/system_prompt.h"
#include "engine/agent/turn.h"
#include "engine/agent/turn_context.h"
#include "engine/commands/ask_tools.h"
#include "engine/net/http.h"
#include "engine/providers/open_backend.h"
#include "engine/sessions/open.h"

namespace tarv {
namespace {

Result<int> ask(const CommandCall& call, RunRequest request, std::string prompt) {
  const LoadedSettings settings = TRY(settings::loadCommandSettings(request));
  if (settings.connection) net::warmUp(settings.connection->baseUrl);
  const auto provider = providers::openBackend(settings.model.provider, settings.connection);

  const SessionBinding binding{settings.model, settings.effort, settings.fastMode, settings.ultrafastMode};
  auto run = TRY(sessions::openRunSession(settings.userHome, settings.workspace, {}, {.binding = binding}));
  sessions::Session* session = run.session.get();

  TurnOptions options{.provider = provider.get(),
                      .model = settings.model,
                      .credential = settings.credential.credential,
                      .effort = settings.effort,
                      .fast = settings.fastMode,
                      .ultrafast = settings.ultrafastMode,
                      .instructions = {std::string(prompts::systemPrompt())},
                      .maxSteps = settings.maxAgentSteps,
                      .maxToolResultBytes = settings.maxToolResultBytes,
                      .sessionId = session ? session->id() : ""};

  AskTools tools(settings, options.sessionId,
                 {.write = [&](std::string_view text) { (void)call.err.write(text); }});
  TurnHost host;
  tools.fill(host, {});
  bool midLine = false;
  host.assistantOutput = [&](const AssistantOutput& output) {
    if (output.kind == AssistantOutput::Kind::source && !output.text.empty()) {
      (void)call.out.write(output.text);
      midLine = !output.text.ends_with('\n');
    } else if (output.kind == AssistantOutput::Kind::answerBreak && std::exchange(midLine, false)) {
      (void)call.out.write("\n");
    } else if (output.kind == AssistantOutput::Kind::operational ||
               output.kind == AssistantOutput::Kind::turnFailure) {
      (void)call.err.write(output.text);
    }
  };
  host.toolEvent = [&](const ToolEvent& event) {
    if (event.kind == ToolEvent::Kind::started) (void)call.err.write(event.title + "\n");
  };
  host.runtimeContext = [&]() -> Result<std::vector<std::string>> {
    return turnContext::runtimeContext({.workspace = settings.workspace,
                                        .model = binding,
                                        .permissionMode = settings.permissionMode,
                                        .interactive = false});
  };
  if (session) {
    host.saveStep = [&](const RecoveryCheckpoint& turn) { return session->saveStep(turn); };
    host.commitTurn = [&](const ConversationFrame& turn) { return session->commitTurn(turn); };
    host.addUsage = [&](const TokenUsage& usage) { (void)session->addUsage(usage); };
  }
  const TurnResult result = agent::startTurn(host, options, {.prompt = {.text = std::move(prompt)}});
  if (midLine) TRY(call.out.write("\n"));
  if (session) (void)session->close();
  return result.end == TurnEnd::completed ? commands::succeeded : commands::failed;
}

}  // namespace

Result<int> runAsk(const CommandCall& call) {
  RunRequest request;
  std::string prompt;
  cli::ArgCursor cursor(call.command.flags, call.args);
  while (true) {
    const auto arg = cursor.next();
    if (!arg) return commands::reportUsageError(call, Error::InvalidAskArgs);
    if (!*arg) break;
    if ((*arg)->positional()) {
      prompt += fmt::format("{}{}", prompt.empty() ? "" : " ", (*arg)->text);
      continue;
    }
    const auto applied = applyAgentRunFlag(request, **arg);
    if (!applied) return commands::reportUsageError(call, Error::InvalidAskArgs);
  }
  return ask(call, std::move(request), std::move(prompt));
}

}  // namespace tarv
