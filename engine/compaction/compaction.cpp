#include "engine/compaction/compaction.h"

#include "engine/base/system/trace.h"
#include "engine/compaction/toolbox_menu.h"

namespace tarv::compaction {
namespace {

using sessions::HistoryPosition;

constexpr std::uint64_t unlimited = ~0ull;

std::uint64_t percent(std::uint64_t value, std::uint64_t part) {
  return value / 100 * part + value % 100 * part / 100;
}
std::uint64_t without(std::uint64_t value, std::uint64_t part) {
  return value - std::min(value, part);
}

// What each piece of the new conversation may take. The answers count words as we do.
class Room {
 public:
  explicit Room(const CompactionBudget& budget) : budget_(budget) {}

  // Of the turns that stay.
  std::uint64_t kept() const {
    std::uint64_t after = whole() / 2;
    if (budget_.usable) after = std::min(after, percent(*budget_.usable, 20));
    if (budget_.overflow) after = std::min(after, percent(budget_.request, 20));
    return percent(inWords(std::max(without(after, budget_.fixed), after / 4)), 40);
  }
  // Of the text that stands for the others.
  std::uint64_t block(std::uint64_t kept) const {
    std::uint64_t half = whole() / 2;
    if (budget_.overflow) half = std::min(half, budget_.request / 2);
    return without(inWords(std::max(without(half, budget_.fixed), half / 4)), kept);
  }
  // Of a request for notes.
  std::uint64_t request() const {
    std::uint64_t limit = budget_.usable.value_or(unlimited);
    if (budget_.overflow) limit = std::min(limit, budget_.request / 4 * 3);
    return limit == unlimited ? limit : inWords(limit);
  }
  // Behind the conversation.
  std::optional<std::uint64_t> behind() const {
    if (budget_.overflow || !budget_.usable || *budget_.usable <= budget_.request) return std::nullopt;
    return inWords(*budget_.usable - budget_.request);
  }

 private:
  std::uint64_t whole() const { return budget_.trigger.value_or(budget_.request); }
  std::uint64_t inWords(std::uint64_t tokens) const {
    if (budget_.estimated == 0 || budget_.request == 0) return tokens;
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
  const HistoryPosition within{0, cut.steps, cut.steering};
  Split split{TRY(sessions::sliceHistory(request.history, {})), TRY(sessions::sliceHistory(running, within))};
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
  State state{.earlier = summary->summary};
  if (store) {
    state.turnCount = highestRecord(*store, resultHandles::RecordKind::turn);
    state.toolCount = highestRecord(*store, resultHandles::RecordKind::toolCall);
    state.ledgerCount = highestRecord(*store, resultHandles::RecordKind::compaction);
  }
  return state;
}

std::optional<ToolboxMenu> menuOf(const CompactionRequest& request) {
  if (const auto held = restoreMenu(request.history)) return held->menu;
  return request.running ? recordOf(*request.running)->toolboxMenu : std::nullopt;
}

Result<RetentionPlan> planFor(const CompactionRequest& request, const Room& room) {
  const RetentionInput input{request.history, request.running, request.model, request.budget.usable};
  const std::uint64_t budget = room.kept();
  RetentionPlan plan = planRetention(input, budget);
  if (removesNothing(plan) && request.budget.required() && budget != 0) {
    log::trace("context_compaction", "event=retention_forced_zero estimated_tokens={} kept_tokens={}",
               request.budget.request, budget);
    plan = planRetention(input, 0);
  }
  if (!removesNothing(plan)) return plan;
  return fail(request.budget.required() ? Error::ContextCapacityExceeded : Error::NothingToCompact);
}

}  // namespace

Result<Compacted> compact(const CompactionRequest& request, const AskForNotes& ask, RecordStore* store) {
  const Room room(request.budget);
  const RetentionPlan plan = TRY(planFor(request, room));
  const Split split = TRY(splitAt(request, plan.cut));
  const CompactedSummary* before = latestSummary(request.history);

  NotesInput input{
      .earlier = earlierState(before, store),
      .turns = readTurns(split.removed),
      .kept = readTurns(split.kept),
      .lastRuns = plan.cut.steps != 0 || plan.cut.steering != 0,
      .options = {.requestLimit = room.request(), .extraInstructions = request.extraInstructions},
      .blockTokens = room.block(plan.used)};
  if (request.inConversation) input.options.conversationRoom = room.behind();
  log::trace("context_compaction",
             "event=started model={} turns={} earlier={} kept_tokens={} kept_used={} compacted_tokens={}",
             request.model.model, input.turns.size(), before != nullptr, plan.budget, plan.used,
             input.blockTokens);
  State state = TRY(summarize(input, ask, store));
  state.runtimeContext = request.runtimeContext;
  state.toolboxMenu = menuOf(request);
  return Compacted{{.summary = writeState(state),
                    .removedTurns = plan.cut.turn,
                    .compactionCount = before ? before->compactionCount + 1 : 1},
                   plan.cut};
}

Result<std::vector<ConversationFrame>> compactedHistory(std::span<const ConversationFrame> history,
                                                        const Compacted& compacted) {
  const auto turns = static_cast<std::size_t>(
      std::ranges::count_if(history, [](const auto& frame) { return recordOf(frame) != nullptr; }));
  std::vector<ConversationFrame> left{compacted.summary};
  if (compacted.cut.turn < turns)
    std::ranges::move(TRY(sessions::sliceHistory(history, compacted.cut)), std::back_inserter(left));
  return left;
}

}  // namespace tarv::compaction
