/*
 * Runs one agent turn or one compaction on the session and turns its end into a `PromptOutcome`.
 * Both ways take the session's lasting tools, make updates and perhaps an event stream for this
 * prompt alone, and tie them together in a `PromptRun` for the engine. That run borrows the
 * locals, so they have to outlive the engine call. Usage is added to the session afterwards.
 * Cancellation is looked at before the engine's error, so a run that was cancelled and also failed
 * is answered as cancelled.
 */
#include "engine/acp/serve/run_turn.h"

#include "engine/acp/serve/session_tools.h"
#include "engine/acp/updates/session_info.h"
#include "engine/base/error_text.h"
#include "engine/run/run_turns.h"

namespace tarv::acp {
namespace {

// Made at the first need and kept in the session, as commands may run on after their prompt has
// ended.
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
  // Clipped to fit the field: 300 becomes 255, where a bare cast would wrap to 44. The store gets
  // the full count.
  first.crashes = static_cast<std::uint8_t>(std::min(cutOff->crashes, 255u));
  session.store->continueInterrupted(cutOff->crashes);
  return {};
}

// Null where the client has not asked for it.
std::shared_ptr<EventStream> streamOf(PromptContext& context, const std::string& turnId) {
  // The session is its own root here. Texts are captured only at the `texts` level; `names` gives
  // a stream without them.
  const AcpSession& session = context.session;
  if (session.streams == EventStreaming::off) return nullptr;
  return std::make_shared<EventStream>(
      context.server.output, EventStream::Run{.sessionId = session.id(),
                                              .rootSessionId = session.id(),
                                              .turnId = turnId,
                                              .captures = session.streams == EventStreaming::texts});
}

// What turns and compaction have in common. The callers add the observer, and only a turn adds
// `takeSteering`, so a compaction takes none in.
PromptRun runOf(PromptContext& context, SessionTools& tools, TurnUpdates& updates) {
  AcpSession& session = context.session;
  return {.base = session,
          .tools = tools,
          .view = updates,
          .session = session.store.get(),
          .history = session.stored.history,
          .memory = session.memory,
          .warmer = &session.warmer,
          .cancel = context.cancel,
          .sessionInstructions = session.clientInstructions,
          .clientInstructions = context.server.client.instructions,
          .interactive = true};
}

// Invalid request means that there was nothing to do or that a hook forbade it; the other cases
// are internal errors. The storage errors share one text, because after any of them it is unclear
// what was saved.
RpcError compactRefusal(Error error) {
  switch (error) {
    case Error::NothingToCompact:
      return {rpc::invalidRequest, "No context to compact."};
    case Error::Cancelled:
      return {rpc::internalError, "Compaction cancelled. Try /compact again when ready."};
    case Error::ContextCapacityExceeded:
      return {rpc::internalError,
              "Context is too large to compact. Choose a model with a larger context window."};
    case Error::ContextCompactionUnavailable:
    case Error::CompactionAuthenticationRejected:
      return {rpc::internalError, "Compaction was not started. Check authentication and try /compact again."};
    case Error::CompactionBlockedByHook:
      return {rpc::invalidRequest, "A hook blocked this compaction."};
    case Error::FileTooBig:
    case Error::NoSpaceLeft:
    case Error::AccessDenied:
    case Error::ReadOnlyFileSystem:
    case Error::Io:
    case Error::SessionPersistenceUncertain:
      return {rpc::internalError,
              "Compaction could not confirm saved context. Reopen the session before retrying."};
    default:
      return {rpc::internalError, "Compaction failed. Try /compact again."};
  }
}

// Of most failures the user has read in the conversation; clients act on these.
bool isRefusal(const TurnResult& turn) {
  // An error with a message normally counts as a finished turn and is answered with its stop
  // reason. An empty message, a crash loop or a missing image capability makes the answer an error
  // instead.
  return turn.message.empty() || turn.error == Error::CrashLoop ||
         turn.error == Error::ModelImageCapabilityUnavailable;
}

// A turn that failed without a word of its own could not be kept.
RpcError refusalOf(Error error) {
  switch (error) {
    case Error::FileTooBig:
    case Error::NoSpaceLeft:
    case Error::AccessDenied:
    case Error::ReadOnlyFileSystem:
      return {rpc::internalError, "Session could not be saved: " + errorMessage(error)};
    default:
      return error;
  }
}

}  // namespace

std::expected<PromptOutcome, RpcError> runTurns(PromptContext& context, ParsedPrompt prompt) {
  AcpSession& session = context.session;
  SessionTools& tools = toolsOf(context.server, session);
  TurnUpdates updates(context, tools.all());
  const std::shared_ptr<EventStream> events = streamOf(context, prompt.turnId);
  // Registers the updates and events with the tools until the function returns. Declared after
  // both, so that it is destroyed first and the tools never point at updates that are gone.
  const SessionTools::Prompt running(tools, context, updates, events);
  AgentRuntime runtime(context.cancel);

  // The exchange clears the flag, so only the first turn after a restart carries it.
  TurnRequest first{.signals = nullptr, .restarted = std::exchange(session.restarted, false)};
  // Has to read `cutOff` before it is reset below. A refusal leaves before the turn is announced.
  if (prompt.continueRecovery) TRY(resumeCutOff(session, first));
  if (events) events->turnStarted(first.resume, prompt.text);
  startTitle(context, prompt.text, events.get());
  // Moves the text away, so the event and the title, which read it, come first.
  first.prompt = {.text = std::move(prompt.text),
                  .images = std::move(prompt.images),
                  .workId = std::move(prompt.inputId)};
  // A new prompt gives up the interrupted turn as well: after this there is nothing left to
  // resume.
  session.stored.cutOff.reset();
  PromptRun run = runOf(context, tools, updates);
  run.takeSteering = [&](SteeringBoundary boundary) { return updates.takeSteering(boundary); };
  run.observer = events.get();
  const TurnResult turn = answerPrompt(run, runtime, std::move(first));
  if (events) events->turnEnded(turn);

  PromptOutcome outcome{
      .stop = updates.stopReason(), .usage = turn.usage, .absorbed = updates.takeAbsorbed()};
  session.usage.add(turn.usage);
  // An error that is no refusal leaves the outcome without one, and the stop reason from the
  // updates stands.
  if (context.cancel.cancelled())
    outcome.stop = StopReason::cancelled;
  else if (turn.error && isRefusal(turn))
    outcome.error = refusalOf(*turn.error);
  (void)tellTitleAndUsage(context);
  return outcome;
}

PromptOutcome runCompact(PromptContext& context) {
  // A cancel that came before the start leaves no trace: no tools are made and no events sent.
  if (context.cancel.cancelled()) return {.stop = StopReason::cancelled};
  AcpSession& session = context.session;
  if (session.stored.history.empty()) return {.error = compactRefusal(Error::NothingToCompact)};
  SessionTools& tools = toolsOf(context.server, session);
  TurnUpdates updates(context, tools.all());
  const std::shared_ptr<EventStream> events = streamOf(context, "");
  PromptRun run = runOf(context, tools, updates);
  run.observer = events.get();
  if (events) events->turnStarted(false, "/compact");
  const auto usage = compactNow(run);
  // Each start gets exactly one end, also when the compaction failed or was cancelled.
  if (events && usage) events->turnEnded({});
  if (events && !usage) events->turnEnded({.end = TurnEnd::failed, .error = usage.error()});
  if (!usage && context.cancel.cancelled()) return {.stop = StopReason::cancelled};
  if (!usage) return {.error = compactRefusal(usage.error())};
  session.usage.add(*usage);
  // The old count was that of the context before it was compacted.
  session.contextTokens = 0;
  (void)tellTitleAndUsage(context);
  return {.usage = *usage};
}

}  // namespace tarv::acp
