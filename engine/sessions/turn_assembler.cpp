/*
 * Builds a turn from items that arrive one by one. After begin(), text, calls and results gather
 * in an open step, which moves into the turn's record when its last call is answered. Steering,
 * notes and model calls lie in lists of their own and keep their place by the number of steps
 * before them. finish() and interrupt() hand the turn over and reset the assembler for the next
 * one.
 */
#include "engine/sessions/turn_assembler.h"

#include <algorithm>

#include "engine/conversation/prompt_tags.h"

namespace tarv::sessions {
namespace {

Result<> accept(bool place) {
  return place ? Result<>() : fail(Error::InvalidConversationFrame);
}

}  // namespace

ToolResult partlyRunResult(const ToolCall& call) {
  ToolResult result{
      .callId = call.id, .toolName = call.name, .output = std::string(resumeNote::partlyRun), .failed = true};
  result.outputBytes = result.storedBytes = result.output.size();
  return result;
}

void TurnAssembler::addPartlyRun(std::vector<ToolCall> calls, std::optional<std::string> text) {
  // Text that is still open becomes a step of its own first, or the new text would replace it.
  dropOrCloseReply();
  reply_ = std::move(text);
  for (ToolCall& call : calls) {
    // Made before the call is moved away, as it needs the call's id and name.
    results_.push_back(partlyRunResult(call));
    calls_.push_back(std::move(call));
  }
  closeStep();
}

// Model calls don't count as content, so the turn's beginning can still be set after one was
// recorded.
bool TurnAssembler::hasContent() const {
  return !turn_.steps.empty() || reply_ || !calls_.empty() || !results_.empty() || !turn_.steering.empty() ||
         !turn_.contextNotes.empty();
}

void TurnAssembler::closeStep() {
  turn_.steps.push_back({std::move(reply_), std::move(calls_), std::move(results_), std::move(replay_)});
  // An optional that was moved from still holds a value; without the reset the next step would
  // start with an empty reply.
  reply_.reset();
  replay_.reset();
  calls_.clear();
  results_.clear();
}

// Text without calls becomes a step of its own. An empty reply without a replay leaves no trace.
void TurnAssembler::dropOrCloseReply() {
  if (replyHolds())
    closeStep();
  else
    reply_.reset();
}

Result<> TurnAssembler::begin(UserInput user) {
  TRY(accept(!open_));
  user_ = std::move(user);
  open_ = true;
  return {};
}

Result<> TurnAssembler::addAssistant(items::AssistantItem item) {
  TRY(accept(open_ && calls_.empty()));
  dropOrCloseReply();
  reply_ = std::move(item.text);
  replay_ = std::move(item.replay);
  if (item.standalone) closeStep();
  return {};
}

Result<> TurnAssembler::addCall(ToolCall call) {
  // All calls of a step come before its first result, and an id may stand only once among them.
  TRY(accept(open_ && results_.empty() && std::ranges::find(calls_, call.id, &ToolCall::id) == calls_.end()));
  calls_.push_back(std::move(call));
  return {};
}

Result<> TurnAssembler::addResult(ToolResult result) {
  auto call = std::ranges::find(calls_, result.callId, &ToolCall::id);
  TRY(accept(open_ && call != calls_.end() && call->name == result.toolName &&
             std::ranges::find(results_, result.callId, &ToolResult::callId) == results_.end()));
  results_.push_back(std::move(result));
  // Each result has passed as the only one for its call, so equal counts mean that all are
  // answered. Results may come in any order: for calls a and b, first b, then a closes the step.
  if (results_.size() == calls_.size()) closeStep();
  return {};
}

Result<> TurnAssembler::addSteering(std::string text, Sender sender) {
  TRY(accept(open_ && calls_.empty()));
  // A steering entry takes over only the text before it. A reply with a replay is closed as a step
  // instead, so that the replay is kept.
  if (replay_) closeStep();
  turn_.steering.push_back({.text = std::move(text),
                            .assistantPrefix = std::exchange(reply_, std::nullopt),
                            .afterSteps = turn_.steps.size(),
                            .sender = sender});
  return {};
}

Result<> TurnAssembler::addNote(ContextNote note) {
  TRY(accept(open_ && calls_.empty()));
  dropOrCloseReply();
  note.afterSteps = turn_.steps.size();
  turn_.contextNotes.push_back(std::move(note));
  return {};
}

void TurnAssembler::addModelCall(ModelCallRecord call) {
  if (!open_) return;
  call.afterSteps = turn_.steps.size();
  call.afterSteering = turn_.steering.size();
  turn_.modelCalls.push_back(std::move(call));
}

Result<> TurnAssembler::setEffort(ReasoningEffort effort, std::optional<ReasoningEffort> update) {
  // The effort must be the first part of the beginning. The other three may follow in any order,
  // each once.
  TRY(accept(open_ && !hasContent() && !turn_.effort && !turn_.runtimeContext && !turn_.toolboxMenu &&
             !turn_.toolboxNoted));
  turn_.effort = std::move(effort);
  turn_.effortUpdate = std::move(update);
  return {};
}

Result<> TurnAssembler::setRuntimeContext(std::vector<std::string> messages) {
  TRY(accept(open_ && !hasContent() && !turn_.runtimeContext && !messages.empty()));
  turn_.runtimeContext = std::move(messages);
  return {};
}

Result<> TurnAssembler::setToolboxMenu(ToolboxMenu menu) {
  TRY(accept(open_ && !hasContent() && !turn_.toolboxMenu));
  turn_.toolboxMenu = std::move(menu);
  return {};
}

Result<> TurnAssembler::setToolboxNoted(ToolboxNoted noted) {
  TRY(accept(open_ && !hasContent() && !turn_.toolboxNoted));
  turn_.toolboxNoted = noted;
  return {};
}

void TurnAssembler::noteResend(std::uint64_t nextTry, std::optional<std::string> cause) {
  // Compactions are passed over: the resend belongs to the turn's latest own call, and only if
  // that failed and names no next try yet.
  auto last = std::find_if(turn_.modelCalls.rbegin(), turn_.modelCalls.rend(),
                           [](const ModelCallRecord& call) { return !call.compaction; });
  if (last == turn_.modelCalls.rend() || last->outcome != ModelCallRecord::Outcome::failed || last->nextTry)
    return;
  last->nextTry = nextTry;
  last->retryCause = std::move(cause);
}

// Looks in the open step first, then from the newest step back, so the latest result wins if an id
// was used again. Don't keep the pointer while items are added, since results may move.
ToolResult* TurnAssembler::findResult(std::string_view callId) {
  auto in = [&](std::vector<ToolResult>& results) -> ToolResult* {
    auto found = std::ranges::find(results, callId, &ToolResult::callId);
    return found == results.end() ? nullptr : &*found;
  };
  if (ToolResult* result = in(results_)) return result;
  for (auto step = turn_.steps.rbegin(); step != turn_.steps.rend(); ++step)
    if (ToolResult* result = in(step->results)) return result;
  return nullptr;
}

TurnRecord TurnAssembler::take(items::EndItem end) {
  turn_.files = std::move(end.files);
  turn_.summary = std::move(end.summary);
  return std::move(turn_);
}

// Results that did arrive stay in front and the made ones follow, so their order can differ from
// that of the calls.
void TurnAssembler::closeDamagedStep() {
  if (calls_.empty()) return;
  for (const ToolCall& call : calls_) {
    if (std::ranges::find(results_, call.id, &ToolResult::callId) == results_.end())
      results_.push_back(partlyRunResult(call));
  }
  closeStep();
}

// The last open text becomes the answer and not a step. Without one the answer is empty.
Result<AnsweredTurn> TurnAssembler::finish(items::EndItem end) {
  TRY(accept(open_ && calls_.empty()));
  AnsweredTurn answered{.user = std::move(user_),
                        .assistant = std::move(reply_).value_or(""),
                        .turn = take(std::move(end)),
                        .replay = std::move(replay_)};
  reset();
  return answered;
}

Result<InterruptedTurn> TurnAssembler::interrupt(items::EndItem end, bool told) {
  TRY(accept(open_));
  auto answered = [&](const ToolCall& call) {
    return std::ranges::find(results_, call.id, &ToolResult::callId) != results_.end();
  };
  // A single open call is handed over as the interrupted one, with its text as the partial answer
  // unless one is set already.
  if (calls_.size() == 1 && results_.empty()) {
    interruption_.call = std::move(calls_[0]);
    if (!interruption_.assistant && reply_ && !reply_->empty()) interruption_.assistant = std::move(reply_);
  } else if (!calls_.empty() && told && !results_.empty()) {
    // An unanswered call always exists here, because the last result would have closed the step.
    // With calls a, b and c and a result for a, b becomes the interrupted call, c is dropped and
    // the step keeps a. The copy must be made before the erase.
    if (!interruption_.failed) interruption_.call = *std::ranges::find_if_not(calls_, answered);
    std::erase_if(calls_, std::not_fn(answered));
    // The replay came with all the calls, and the step now has fewer.
    replay_.reset();
    closeStep();
  } else if (!calls_.empty()) {
    // Reached when nobody saw the end, or when several calls have no result at all: each open one
    // counts as partly run.
    for (const ToolCall& call : calls_)
      if (!answered(call)) results_.push_back(partlyRunResult(call));
    closeStep();
  } else {
    dropOrCloseReply();
  }
  InterruptedTurn interrupted = std::move(interruption_);
  interrupted.user = std::move(user_);
  interrupted.turn = take(std::move(end));
  reset();
  return interrupted;
}

}  // namespace tarv::sessions
