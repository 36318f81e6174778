/*
 * Replaces the older part of a conversation with one summary. compact runs a Transaction: it plans
 * where to cut, splits the frames there, has the removed ones summarized, and returns the summary
 * with the cut. A provider may make the summary itself; if it gives none, notes are asked for.
 * Room derives the size limits for these steps from the request's budget. compactedHistory then
 * builds the new history and needs the same frames that the cut was made for.
 */
#include "engine/compaction/compaction.h"

#include "engine/base/system/trace.h"
#include "engine/compaction/toolbox_menu.h"

namespace tarv::compaction {
namespace {

using sessions::HistoryPosition;

// Stands for "no limit" in request() and is also the ceiling in inWords.
constexpr std::uint64_t unlimited = ~0ull;

// Divides before it multiplies, so large values don't overflow for parts up to 100. 40 percent of
// 250 is 2 * 40 + 50 * 40 / 100 = 100.
std::uint64_t percent(std::uint64_t value, std::uint64_t part) {
  return value / 100 * part + value % 100 * part / 100;
}
// Stops at zero, where a plain unsigned subtraction would wrap around to a huge number.
std::uint64_t without(std::uint64_t value, std::uint64_t part) {
  return value - std::min(value, part);
}

// What each piece of the new conversation may take. The answers count words as we do.
class Room {
 public:
  explicit Room(const CompactionBudget& budget) : budget_(budget) {}

  // Of the turns that stay.
  std::uint64_t kept() const {
    // Suppose a trigger of 100000, 200000 usable, 10000 fixed, no overflow and no scaling. Half
    // the trigger is 50000, which 20 percent of the usable lowers to 40000. Without the fixed part
    // 30000 remain, and 40 percent of that, 12000, go to the turns that stay.
    std::uint64_t after = whole() / 2;
    if (budget_.usable) after = std::min(after, percent(*budget_.usable, 20));
    if (budget_.overflow) after = std::min(after, percent(budget_.request, 20));
    // A quarter is left even when the fixed part takes up everything, so the result doesn't fall
    // to zero just because of it.
    return percent(inWords(std::max(without(after, budget_.fixed), after / 4)), 40);
  }
  // Of the text that stands for the others.
  std::uint64_t block(std::uint64_t kept) const {
    // In the example above with 12000 kept, this gives 50000 - 10000 - 12000 = 28000. The kept
    // size is already in our count, so it is subtracted after the scaling.
    std::uint64_t half = whole() / 2;
    if (budget_.overflow) half = std::min(half, budget_.request / 2);
    return without(inWords(std::max(without(half, budget_.fixed), half / 4)), kept);
  }
  // Of a request for notes.
  std::uint64_t request() const {
    std::uint64_t limit = budget_.usable.value_or(unlimited);
    if (budget_.overflow) limit = std::min(limit, budget_.request / 4 * 3);
    // The marker for "no limit" must not be scaled, or it would turn into an ordinary large
    // number.
    return limit == unlimited ? limit : inWords(limit);
  }
  // Behind the conversation.
  std::optional<std::uint64_t> behind() const {
    // Nothing is offered unless some room is left, which also keeps the subtraction below from
    // wrapping.
    if (budget_.overflow || !budget_.usable || *budget_.usable <= budget_.request) return std::nullopt;
    return inWords(*budget_.usable - budget_.request);
  }

 private:
  std::uint64_t whole() const { return budget_.trigger.value_or(budget_.request); }
  std::uint64_t inWords(std::uint64_t tokens) const {
    // Scales by our estimate of the request over its token count: with 80000 estimated for 100000
    // tokens, 10000 become 8000. If either is zero there is no ratio, and the tokens are taken as
    // they are.
    if (budget_.estimated == 0 || budget_.request == 0) return tokens;
    // The product of two 64-bit numbers needs up to 128 bits; the result is capped before it is
    // narrowed again.
    const auto scaled = static_cast<unsigned __int128>(tokens) * budget_.estimated / budget_.request;
    return static_cast<std::uint64_t>(std::min<unsigned __int128>(scaled, unlimited));
  }

  const CompactionBudget& budget_;
};

bool removesNothing(const RetentionPlan& plan) {
  return plan.cut == HistoryPosition{};
}

struct Split {
  std::vector<ConversationFrame> removed;
  std::vector<ConversationFrame> kept;  // the running turn last
};

// Divides the conversation at the cut. Only frames with a record count as turns, so a cut at turn
// 5 of a history with 5 turns lies in the running turn. With 2 steps, it removes the whole history
// and those 2 steps, and keeps the rest of the running turn.
Result<Split> splitAt(const CompactionRequest& request, const HistoryPosition& cut) {
  const auto turns = static_cast<std::size_t>(
      std::ranges::count_if(request.history, [](const auto& frame) { return recordOf(frame) != nullptr; }));
  if (cut.turn < turns || !request.running) {
    Split split{TRY(sessions::sliceHistory(request.history, {}, cut)), {}};
    if (cut.turn < turns) split.kept = TRY(sessions::sliceHistory(request.history, cut));
    if (request.running) split.kept.push_back(*request.running);
    return split;
  }
  const std::span running(request.running, 1);
  // The running turn is sliced as a history of one frame, so its own turn number is 0.
  const HistoryPosition within{0, cut.steps, cut.steering};
  Split split{TRY(sessions::sliceHistory(request.history, {})), TRY(sessions::sliceHistory(running, within))};
  // A cut at the very start of the running turn removes nothing from it, so there is no slice to
  // add.
  if (within != HistoryPosition{})
    std::ranges::move(TRY(sessions::sliceHistory(running, {}, within)), std::back_inserter(split.removed));
  return split;
}

const CompactedSummary* latestSummary(std::span<const ConversationFrame> history) {
  const CompactedSummary* latest = nullptr;
  for (const ConversationFrame& frame : history)
    if (const auto* summary = std::get_if<CompactedSummary>(&frame)) latest = summary;
  return latest;
}

// What an earlier compaction knew; of a summary that can't be read, its text.
std::optional<State> earlierState(const CompactedSummary* summary, RecordStore* store) {
  if (!summary) return std::nullopt;
  if (auto state = parseState(summary->summary)) return state;
  // The unreadable text is kept as the earlier part. It gives no counts, so they are taken from
  // the highest records in the store; without a store they keep their defaults.
  State state{.earlier = summary->summary};
  if (store) {
    state.turnCount = highestRecord(*store, resultHandles::RecordKind::turn);
    state.toolCount = highestRecord(*store, resultHandles::RecordKind::toolCall);
    state.ledgerCount = highestRecord(*store, resultHandles::RecordKind::compaction);
  }
  return state;
}

std::optional<ToolboxMenu> menuOf(const CompactionRequest& request) {
  // A menu restored from the history comes before the one on the running turn.
  if (const auto held = restoreMenu(request.history)) return held->menu;
  return request.running ? recordOf(*request.running)->toolboxMenu : std::nullopt;
}

// Carries one compaction through its steps. It keeps references to the request and its budget, so
// it must not outlive them; compact uses it within a single call.
class Transaction {
 public:
  Transaction(const CompactionRequest& request, RecordStore* store)
      : request_(request),
        store_(store),
        room_(request.budget),
        input_{request.history, request.running, request.model, request.budget.usable},
        before_(latestSummary(request.history)) {}

  Result<Compacted> run(const AskForNotes& ask) {
    RetentionPlan plan = TRY(makePlan());
    if (request_.askProvider) {
      // The provider gets a widened plan, because framesBefore can only name a number of frames
      // when the cut lies between turns.
      const RetentionPlan whole = widenPlan(input_, plan);
      // An error from the provider ends the compaction. Only an empty answer leads on to asking
      // for notes.
      if (auto block = TRY(request_.askProvider(framesBefore(whole.cut))))
        return summarizeTurns(whole, nullptr, std::move(block));
      // The reasoning in turns that stay holds only behind what the model has seen.
      plan = planRetention(input_, 0);
    }
    return summarizeTurns(plan, &ask, {});
  }

 private:
  Result<RetentionPlan> makePlan() const {
    const CompactionBudget& budget = request_.budget;
    RetentionPlan plan = planRetention(input_, room_.kept());
    // The usual allowance can cover the whole conversation, so that nothing would be removed. When
    // compaction is required, it is planned again with nothing to be kept. If that removes nothing
    // either, the error says whether compaction was needed or just had no effect.
    if (removesNothing(plan) && budget.required()) {
      log::trace("context_compaction", "event=retention_forced_zero estimated_tokens={} kept_tokens={}",
                 budget.request, plan.budget);
      plan = planRetention(input_, 0);
    }
    if (!removesNothing(plan)) return plan;
    return fail(budget.required() ? Error::ContextCapacityExceeded : Error::NothingToCompact);
  }

  // Nothing when the cut lies within a turn.
  std::optional<std::size_t> framesBefore(const HistoryPosition& cut) const {
    if (cut.steps != 0 || cut.steering != 0) return std::nullopt;
    std::size_t frames = 0;
    // Summaries count as frames but not as turns. For a summary and two turns, a cut at turn 1
    // gives 2: the summary and the first turn. A cut behind the last turn gives all frames.
    for (std::size_t turns = 0; frames < request_.history.size(); ++frames)
      if (recordOf(request_.history[frames]) && turns++ == cut.turn) break;
    return frames;
  }

  // Without `ask` the provider has made the summary.
  Result<Compacted> summarizeTurns(const RetentionPlan& plan, const AskForNotes* ask,
                                   std::optional<ProviderBlock> block) const {
    const Split split = TRY(splitAt(request_, plan.cut));
    // Gathers both sides of the cut. lastRuns is set when the cut lies inside a turn, whose
    // beginning is then removed while the rest stays. Without ask, wanted is false, as the
    // provider's summary is already there.
    NotesInput input{
        .earlier = earlierState(before_, store_),
        .turns = readTurns(split.removed),
        .kept = readTurns(split.kept),
        .lastRuns = plan.cut.steps != 0 || plan.cut.steering != 0,
        .wanted = ask != nullptr,
        .options = {.requestLimit = room_.request(), .extraInstructions = request_.extraInstructions},
        .blockTokens = room_.block(plan.used)};
    if (request_.inConversation) input.options.conversationRoom = room_.behind();
    log::trace("context_compaction",
               "event=started model={} turns={} earlier={} kept_tokens={} kept_used={} compacted_tokens={}",
               request_.model.model, input.turns.size(), before_ != nullptr, plan.budget, plan.used,
               input.blockTokens);
    State state = TRY(summarize(input, ask ? *ask : AskForNotes(), store_));
    state.runtimeContext = request_.runtimeContext;
    state.toolboxMenu = menuOf(request_);
    // Counted here because only the split knows it, and set before the block is moved into the
    // state. The running turn is included.
    if (block) block->keptTurns = split.kept.size();
    state.provider = std::move(block);
    // The count goes on from the latest summary and starts at 1. The removed turns are whole ones;
    // a turn that was cut partway isn't counted.
    return Compacted{{.summary = writeState(state),
                      .removedTurns = plan.cut.turn,
                      .compactionCount = before_ ? before_->compactionCount + 1 : 1},
                     plan.cut};
  }

  const CompactionRequest& request_;
  RecordStore* const store_;
  const Room room_;
  const RetentionInput input_;
  const CompactedSummary* const before_;
};

}  // namespace

Result<Compacted> compact(const CompactionRequest& request, const AskForNotes& ask, RecordStore* store) {
  return Transaction(request, store).run(ask);
}

Result<std::vector<ConversationFrame>> compactedHistory(std::span<const ConversationFrame> history,
                                                        const Compacted& compacted) {
  const auto turns = static_cast<std::size_t>(
      std::ranges::count_if(history, [](const auto& frame) { return recordOf(frame) != nullptr; }));
  // The summary comes first, and frames before the cut, older summaries among them, are not
  // carried over.
  std::vector<ConversationFrame> left{compacted.summary};
  // A cut at or behind the last turn leaves nothing of the history. The running turn is not part
  // of the result, even if some of it was kept.
  if (compacted.cut.turn < turns)
    std::ranges::move(TRY(sessions::sliceHistory(history, compacted.cut)), std::back_inserter(left));
  return left;
}

}  // namespace tarv::compaction
