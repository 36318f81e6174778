/*
 * Decides before a request whether the conversation has to be shortened, and does it. check
 * compares the request's tokens with the budget; above the trigger, or after a refusal, it calls
 * compact, which asks the hooks, obtains a summary and has replace commit it through the recorder.
 * tried_, refused_ and forced_ limit check to one ordinary and one forced attempt until beginStep
 * resets them. compactFrom lives in the turn's memory instead, so it can hold off attempts in
 * later steps too.
 */
#include "engine/agent/model/compactor.h"

#include "engine/agent/model/provider_memory.h"
#include "engine/agent/turn/turn_history.h"
#include "engine/agent/turn/turn_hooks.h"
#include "engine/compaction/request_history.h"
#include "engine/providers/model_ids.h"

namespace tarv {
namespace {

std::uint64_t wordsIn(std::string_view body, const ModelCallRequest& request) {
  // Zero stands for a body that couldn't be measured; budgetOf tests for it before it divides.
  const auto measured = requestSize::measure(body, request);
  return measured ? measured->estimatedTokens : 0;
}

// Of what every request holds besides the conversation.
std::uint64_t fixedWords(const ProviderBackend& provider, ModelCallRequest request) {
  // Works on a copy: without the ready body and with a message of one character, what is encoded
  // is little more than the instructions and tools.
  request.readyBody.reset();
  request.messages = {};
  request.messages.push_back({.role = Role::user, .text = "."});
  const auto body = provider.encode(request);
  return body ? wordsIn(*body, request) : 0;
}

std::size_t countTurns(std::span<const ConversationFrame> frames) {
  // Frames without a turn record are summaries and don't count.
  return static_cast<std::size_t>(
      std::ranges::count_if(frames, [](const auto& frame) { return recordOf(frame); }));
}

// How many messages of the conversation stand for its first frames; nothing when some were left out.
std::optional<std::size_t> countMessages(const TurnState& turn, std::size_t frames) {
  Conversation older;
  compaction::appendFrameMessages(older, turn.history.first(frames));
  const std::size_t count = older.size();
  // If the frames make 12 messages, message 12 has to be the prompt that opens the next turn, or
  // the conversation has to end there. Otherwise the two don't line up and the count can't be
  // used.
  const bool fits = count < turn.messages.size() ? turn.messages[count].origin == MessageOrigin::turnPrompt
                                                 : count == turn.messages.size();
  return fits ? std::optional(count) : std::nullopt;
}

}  // namespace

Result<Compactor::Next> Compactor::check(const ModelCallRequest& request, const RequestBody& body) {
  const ContextBudget budget =
      requestSize::contextBudget(turn_.capabilities, turn_.options.autoCompactPercent);
  const std::uint64_t tokens = body.tokens();
  std::uint64_t& from = turn_.memory.compactFrom;
  const bool tooLong = refused_ || (budget.inputBudget && tokens > *budget.inputBudget);
  if (!tooLong && (!budget.compactionTrigger || tokens < *budget.compactionTrigger)) {
    // Below the trigger again, so an earlier hold-off no longer applies.
    from = 0;
    return Next::send;
  }
  // Between the trigger and the limit, an earlier attempt that brought too little is respected
  // until the request has grown to `from`. A request that is too long doesn't wait for that.
  if (!tooLong && !tried_ && tokens < from) return Next::send;
  // After a refusal only a forced attempt counts as tried, so an ordinary one earlier in the step
  // doesn't stop a second.
  const bool triedBefore = refused_ ? forced_ : tried_;
  tried_ = true;
  forced_ |= refused_;
  if (!triedBefore) {
    log::event(turn_.trace(), "context_compaction", "decision",
               "overflow={} request_bytes={} estimated_tokens={} usable_tokens={} compact_at_tokens={}",
               refused_, body.bytes(), tokens, budget.inputBudget.value_or(0),
               budget.compactionTrigger.value_or(0));
    const Result<> compacted = compact(request, body);
    if (compacted) {
      // The request made again is judged by its size alone. tried_ stays set, so the next check
      // can't summarise once more unless the provider refuses.
      refused_ = false;
      return Next::makeAgain;
    }
    const Error error = compacted.error();
    log::event(turn_.trace(), "context_compaction", "not_compacted", "error={}", errorName(error));
    // These two end the check. After other errors the request may still go out if it isn't too
    // long.
    if (error == Error::Cancelled || error == Error::SessionPersistenceUncertain) return fail(error);
    // The latest answer has yet to be worked with: after the next one there may be more to sum up.
    if (error == Error::NothingToCompact) return Next::send;
  }
  // An answer may still fit beside it.
  if (refused_ || tokens > turn_.capabilities.contextWindow.value_or(tokens)) return Next::tooLong;
  // Little can go by now: the next time is when half of what is left was used up.
  from = tokens + (std::max(budget.inputBudget.value_or(tokens), tokens) - tokens) / 2;
  // With 80000 tokens and an input budget of 100000, `from` is now 90000. Without a budget, or at
  // or above it, `from` is the present size.
  return Next::send;
}

bool Compactor::onRefusal() {
  // Stays set until a compaction asked for by check succeeds or the next step begins.
  refused_ = true;
  return !forced_;
}

compaction::CompactionBudget Compactor::budgetOf(const ModelCallRequest& request,
                                                 const RequestBody& body) const {
  const ContextBudget budget =
      requestSize::contextBudget(turn_.capabilities, turn_.options.autoCompactPercent);
  compaction::CompactionBudget tokens{.usable = budget.inputBudget,
                                      .trigger = budget.compactionTrigger,
                                      .request = body.tokens(),
                                      .overflow = refused_};
  // The request must carry its ready body here. `estimated` is our own measure of it, while
  // `request` is the count that check goes by, and the two may differ. The fixed part is measured
  // our way and then scaled: 2000 fixed of 50000 estimated, with a request of 60000, gives 2400.
  tokens.estimated = wordsIn(*request.readyBody, request);
  if (tokens.estimated != 0)
    tokens.fixed = fixedWords(*turn_.options.provider, request) * tokens.request / tokens.estimated;
  return tokens;
}

Result<> Compactor::compact(const ModelCallRequest& request, const RequestBody& body) {
  std::string wishes = TRY(turn::askCompactionHooks(turn_));
  std::optional<ConversationFrame> running;
  // Only a running turn has steps that aren't in the history yet. `running` has to outlive the
  // compaction, which gets a pointer to it.
  if (turn_.runs()) {
    TRY(turn_.host.recorder.saveStep(turn_.record));
    running = TRY(turn::runningFrame(turn_));
  }
  SummaryCaller caller(turn_, request, renew_);
  const auto ask = [&](const compaction::NotesRequest& notes) { return caller.ask(notes); };
  compaction::CompactionRequest wanted{.history = turn_.history,
                                       .running = running ? &*running : nullptr,
                                       .model = turn_.options.model,
                                       .budget = budgetOf(request, body),
                                       .inConversation = true,
                                       .extraInstructions = std::move(wishes),
                                       .runtimeContext = turn_.context.baseline()};
  // The provider is asked for a summary of its own only behind the gateway, for models with a
  // compaction style, and not when it has just refused this conversation as too long.
  if (turn_.options.model.provider.kind == ProviderKind::gateway && !refused_ &&
      modelIds::compactionStyle(turn_.options.model.model))
    wanted.askProvider =
        [&](std::optional<std::size_t> frames) -> Result<std::optional<compaction::ProviderBlock>> {
      // No number of frames means the whole conversation. Where messages and frames don't line up,
      // the provider isn't asked.
      const auto messages = frames ? countMessages(turn_, *frames) : turn_.messages.size();
      return messages ? caller.askProvider(*messages) : std::nullopt;
    };
  const compaction::Compacted compacted =
      TRY(compaction::compact(wanted, ask, turn_.host.recorder.records()));
  // The hooks hear of the summary only after it is committed.
  TRY(replace(compacted));
  turn::tellCompactionHooks(turn_, compacted.summary);
  return {};
}

// From here on the summary stands for what was removed: on the disk first, then for the model.
Result<> Compactor::replace(const compaction::Compacted& compacted) {
  // Has to be worked out before the history is replaced. With three turns in it, numbered 0 to 2,
  // a cut in turn 3 lies in the running one.
  const bool cutsRunning = compacted.cut.turn == countTurns(turn_.history);
  turn_.history = TRY(turn_.host.recorder.compact(compacted));
  if (cutsRunning) {
    // Added up, because the same turn may be cut more than once.
    turn_.compacted.steps += compacted.cut.steps;
    turn_.compacted.steering += compacted.cut.steering;
  }
  log::event(turn_.trace(), "context_compaction", "committed",
             "removed_turns={} compaction_count={} summary_bytes={}", compacted.summary.removedTurns,
             compacted.summary.compactionCount, compacted.summary.summary.size());
  return turn_.runs() ? turn::rereadConversation(turn_) : Result<>();
}

}  // namespace tarv
