/*
 * Passes on what happens in a running turn to the client: answer text, thoughts, notices, recovery
 * state and context use. It also hands queued steering messages to the turn, and at the end
 * settles the stop reason and closes the calls still open. Most sends drop their result, so a
 * client that does not listen does not break the turn.
 */
#include "engine/acp/updates/turn_updates.h"

#include "engine/acp/updates/known_tools.h"
#include "engine/acp/updates/session_info.h"
#include "engine/acp/updates/update_texts.h"
#include "engine/agent/run_support.h"
#include "engine/base/text/text.h"

namespace tarv {
namespace {

// The id as JSON text, which keeps a number and a string apart: 7 stays 7, while the string 7 gets
// its quotes. An id that is neither becomes null.
std::string idText(const RpcId& id) {
  std::string text;
  json::JsonWriter out(text);
  if (const auto* number = std::get_if<std::int64_t>(&id)) {
    out.value(*number);
  } else if (const auto* name = std::get_if<std::string>(&id)) {
    out.value(*name);
  } else {
    out.null();
  }
  return text;
}

}  // namespace

// The text and the calls both send through client_. The hook holds the server by reference, so the
// server must outlive this object.
TurnUpdates::TurnUpdates(PromptContext& prompt, std::span<const ToolDef> tools)
    : prompt_(prompt),
      client_(prompt.server),
      text_(client_, prompt.server.client.notices),
      calls_({.updates = client_,
              .tools = acp::toolSetup(prompt.server, tools),
              .clientAppends = prompt.server.client.appendsOutput,
              .beforeAnnouncement = [&server = prompt.server] { acp::takeReadyTitle(server); }}) {}

void TurnUpdates::assistantOutput(const AssistantOutput& output) {
  using Kind = AssistantOutput::Kind;
  // There is no default case, so a compiler can warn when a new kind is not handled here.
  switch (output.kind) {
    case Kind::started:
      return text_.newAnswer();
    case Kind::source:
      return text_.answer(output.text);
    case Kind::restarted:
    case Kind::operational:
      if (!text::isBlank(output.text)) text_.tell(NoticeLevel::info, output.text);
      return;
    case Kind::turnFailure:
    case Kind::savedReply:
      return text_.say(output.text);
    // Nothing is sent for these two kinds.
    case Kind::rendered:
    case Kind::answerBreak:
      return;
  }
}

void TurnUpdates::thought(std::string_view text) {
  if (!text.empty()) (void)client_.send(acp::updates::thought(text));
}

void TurnUpdates::notice(std::string_view text, NoticeLevel level, bool once) {
  // The session's memory is asked just for notices meant to show once; others neither consult it
  // nor leave a mark in it. It belongs to the session, so it reaches beyond this turn.
  if (!once || prompt_.session.notices.markNoticeSeen(text)) text_.tell(level, text);
}

void TurnUpdates::event(const AgentEvent& event) {
  // The null state takes back what showRecovery has shown. Other events are ignored here.
  if (std::holds_alternative<event::RecoveryCleared>(event))
    (void)client_.send(acp::updates::recovery(nullptr));
}

void TurnUpdates::showRecovery(const ModelRecovery& state) {
  (void)client_.send(acp::updates::recovery(&state));
}

std::string TurnUpdates::providerError(int status, std::string_view said,
                                       std::optional<CredentialKind> credential) {
  const auto& connection = prompt_.session.settings.connection;
  return run::refusalText(status, said, credential, connection ? &*connection : nullptr);
}

void TurnUpdates::contextUse(std::optional<std::uint64_t> input, std::optional<std::uint64_t> output) {
  // Compares before adding, since an unsigned sum would wrap round to a small number. With an
  // output of 10, an input of UINT64_MAX - 9 is turned away. In each of these cases the last known
  // count stays and nothing is sent.
  if (!input || !output || *input > UINT64_MAX - *output) return;
  prompt_.session.contextTokens = *input + *output;
  (void)acp::sendUsage(prompt_.server);
}

Result<TakenSteering> TurnUpdates::takeSteering(SteeringBoundary boundary) {
  // Returns before the queue is touched, so the waiting messages stay in it.
  if (boundary == SteeringBoundary::cancelled) return TakenSteering{SteeringDecision::interrupt, {}, {}};
  TakenSteering taken;
  for (QueuedSteering& said : prompt_.server.steering.take()) {
    // Must be built before the moves below, which empty the request, the text and the input id it
    // reads.
    const std::string update =
        acp::updates::steering(acp::newMessageId(), said.text, idText(said.request), said.inputId);
    absorbed_.push_back(std::move(said.request));
    taken.items.push_back(
        {.text = std::move(said.text), .workId = std::move(said.inputId), .inputSeq = said.inputSeq});
    (void)client_.send(update);  // a client that is gone ends the prompt by other ways
  }
  // With an empty queue the decision keeps its default.
  if (!taken.items.empty()) taken.decision = SteeringDecision::continueTurn;
  return taken;
}

void TurnUpdates::turnFinished(std::uint64_t, TurnEnd end, std::optional<StopReason> stop) {
  // Set anew at each end, and true just when the caller itself names endTurn, not when endTurn is
  // derived from a completed turn below.
  stopFixed_ = stop == StopReason::endTurn;
  if (stop) {
    // A given reason wins. Without one, a completed turn ends as endTurn and an interrupted one
    // leaves stop_ as it was; any other end becomes a refusal.
    stop_ = *stop;
  } else if (end != TurnEnd::interrupted) {
    stop_ = end == TurnEnd::completed ? StopReason::endTurn : StopReason::refusal;
  }
  // Indexed by the numeric value of TurnEnd, so the order and number of the texts must follow that
  // enum.
  constexpr std::string_view reasons[] = {"Tool completion was not reported", "Cancelled", "Tool failed",
                                          "Tool state preserved for recovery"};
  // A cancelled prompt outranks the way the turn ended, so open calls then read "Cancelled".
  calls_.closeOpen(prompt_.cancel.cancelled() ? "Cancelled" : reasons[static_cast<std::size_t>(end)]);
}

// For a single notice without a TurnUpdates at hand: the client and the sink live just for this
// call.
void acp::sendAgentText(AcpServer& server, NoticeLevel level, std::string_view text) {
  ClientUpdates client(server);
  AgentTextSink(client, server.client.notices).tell(level, text);
}

}  // namespace tarv
