#include "engine/acp/serve/run_turn.h"

#include "engine/acp/serve/session_tools.h"
#include "engine/acp/updates/session_info.h"
#include "engine/run/run_turns.h"

namespace tarv::acp {
namespace {

SessionTools& toolsOf(AcpServer& server, AcpSession& session) {
  if (!session.tools) session.tools = std::make_unique<SessionTools>(server, session);
  return static_cast<SessionTools&>(*session.tools);  // nobody else makes them
}

// Goes on with the turn that a crash or a closed window cut off.
std::expected<void, RpcError> resumeCutOff(AcpSession& session, TurnRequest& first) {
  const auto& cutOff = session.stored.cutOff;
  if (!cutOff) return refuse(rpc::invalidParams, "No interrupted turn to resume");
  first.resume = true;
  first.retries = cutOff->retries;
  first.crashes = static_cast<std::uint8_t>(std::min(cutOff->crashes, 255u));
  session.store->continueInterrupted(cutOff->crashes);
  return {};
}

// Of most failures the user has read in the conversation; clients act on these.
bool isRefusal(const TurnResult& turn) {
  return turn.message.empty() || turn.error == Error::CrashLoop ||
         turn.error == Error::ModelImageCapabilityUnavailable;
}

}  // namespace

std::expected<PromptOutcome, RpcError> runTurns(PromptContext& context, ParsedPrompt prompt) {
  AcpSession& session = context.session;
  SessionTools& tools = toolsOf(context.server, session);
  TurnUpdates updates(context, tools.all());
  const SessionTools::Prompt running(tools, context, updates);
  AgentRuntime runtime(context.cancel);

  TurnRequest first{.signals = nullptr, .restarted = std::exchange(session.restarted, false)};
  if (prompt.continueRecovery) TRY(resumeCutOff(session, first));
  startTitle(context, prompt.text);
  first.prompt = {.text = std::move(prompt.text),
                  .images = std::move(prompt.images),
                  .workId = std::move(prompt.inputId)};
  session.stored.cutOff.reset();
  const PromptRun run{
      .base = session,
      .tools = tools,
      .view = updates,
      .session = session.store.get(),
      .history = session.stored.history,
      .memory = session.memory,
      .cancel = context.cancel,
      .sessionInstructions = session.clientInstructions,
      .clientInstructions = context.server.client.instructions,
      .interactive = true,
      .takeSteering = [&](SteeringBoundary boundary) { return updates.takeSteering(boundary); }};
  const TurnResult turn = answerPrompt(run, runtime, std::move(first));

  PromptOutcome outcome{
      .stop = updates.stopReason(), .usage = turn.usage, .absorbed = updates.takeAbsorbed()};
  session.usage.add(turn.usage);
  if (context.cancel.cancelled())
    outcome.stop = StopReason::cancelled;
  else if (turn.error && isRefusal(turn))
    outcome.error = *turn.error;
  (void)tellTitleAndUsage(context);
  return outcome;
}

}  // namespace tarv::acp
