/*
 * Chooses the point before which a compaction removes the conversation, using estimated token
 * costs. planRetention lists the turns and lets Planner walk back from the newest, asking Estimate
 * for the price of each piece, until one is refused; the cut then stands before the last piece
 * accepted. A running turn is treated as the newest one and is never cut away as a whole.
 * widenPlan takes a finished plan and moves a cut that falls inside a turn to a place where no
 * step is split off.
 */
#include "engine/compaction/retention.h"

#include <algorithm>

#include "engine/base/text/tokens.h"

namespace tarv::compaction {
namespace {

using sessions::HistoryPosition;
using text::estimateTokens;

constexpr std::uint64_t overhead = 8;  // of a turn, a step, a call
constexpr std::uint64_t image = 1500;  // what providers count for one of usual size
constexpr std::size_t mostTurns = 4;

// Frames without a record, such as summaries, are left out, so the turn index of a cut counts
// turns and not frames: a summary and two turns give the indexes 0 and 1. The running turn comes
// last. The pointers lead into the input, which must outlive them.
std::vector<const ConversationFrame*> turnsOf(const RetentionInput& input) {
  std::vector<const ConversationFrame*> turns;
  for (const ConversationFrame& frame : input.history)
    if (recordOf(frame)) turns.push_back(&frame);
  if (input.running) turns.push_back(input.running);
  return turns;
}

class Estimate {
 public:
  explicit Estimate(const ModelRef& model) : model_(model) {}

  // The price of the turn's own parts: input, images, final or partial answer, and replay. Steps,
  // steering and notes are priced apart. The frame must be a turn; std::get throws on anything
  // else, and turnsOf lets only frames with a record through.
  std::uint64_t turn(const ConversationFrame& frame) const {
    std::uint64_t cost =
        overhead + estimateTokens(inputOf(frame)->text) + image * inputOf(frame)->images.size();
    if (const auto* turn = std::get_if<AnsweredTurn>(&frame))
      return cost + estimateTokens(turn->assistant) + replay(turn->replay);
    return cost + estimateTokens(std::get<InterruptedTurn>(frame).assistant.value_or(""));
  }
  std::uint64_t step(const ModelStep& step) const {
    std::uint64_t cost = overhead + replay(step.replay) + estimateTokens(step.assistant.value_or(""));
    for (const ToolCall& call : step.calls)
      cost += estimateTokens(call.id) + estimateTokens(call.name) + estimateTokens(call.arguments) + overhead;
    // A result that has an image handle but no images counts as one image; with three images it
    // counts as three, handle or not.
    for (const ToolResult& result : step.results)
      cost += estimateTokens(result.callId) + estimateTokens(result.toolName) +
              estimateTokens(result.output) + overhead +
              image * std::max<std::size_t>(result.images.size(), !result.imageHandle.empty());
    return cost;
  }
  // What came into the turn after `steps` steps and before `end`.
  static std::uint64_t between(const TurnRecord& turn, std::uint64_t steps, std::uint64_t end) {
    // The range is half open, so neighbouring steps never both pay for an entry: with two steps
    // the ranges are [1, no limit) and [0, 1).
    std::uint64_t cost = 0;
    for (const SteeringEntry& entry : turn.steering)
      if (entry.afterSteps >= steps && entry.afterSteps < end)
        cost += estimateTokens(entry.text) + estimateTokens(entry.assistantPrefix.value_or(""));
    for (const ContextNote& note : turn.contextNotes)
      if (note.afterSteps >= steps && note.afterSteps < end) cost += estimateTokens(note.text);
    return cost;
  }

 private:
  // A replay from another model costs nothing, because the target doesn't get to see it.
  std::uint64_t replay(const Shared<ProviderReplay>& replay) const {
    return replay && base::bindingMatches(replay->source, model_) ? estimateTokens(replay->parts) : 0;
  }

  const ModelRef& model_;
};

// Walks back from the latest turn and keeps piece after piece: a turn without steps as a whole, else step by
// step.
class Planner {
 public:
  Planner(const RetentionInput& input, std::uint64_t budget) : input_(input), estimate_(input.model) {
    plan_.budget = budget;
  }

  RetentionPlan plan(const std::vector<const ConversationFrame*>& turns) {
    // The limit counts the running turn too. With 9 turns the indexes 8, 7, 6 and 5 are tried, and
    // index 4 ends the loop. A refusal also ends it, so what is kept has no gaps.
    for (std::size_t older = turns.size(); older-- > 0 && turns.size() - 1 - older < mostTurns;)
      if (!keep(*turns[older], older)) break;
    return plan_;
  }

 private:
  bool keep(const ConversationFrame& turn, std::size_t older) {
    const TurnRecord& record = *recordOf(turn);
    // The turn's own cost is charged together with its newest step and then set to 0, since
    // keeping any step means keeping the turn's input and answer as well.
    std::uint64_t cost = estimate_.turn(turn);
    if (record.steps.empty())
      return keepPiece(cost + Estimate::between(record, 0, ~0ull), {older}, older == 0, false);
    std::uint64_t end = ~0ull;
    for (std::size_t step = record.steps.size(); step-- > 0; end = step, cost = 0) {
      cost += estimate_.step(record.steps[step]) + Estimate::between(record, step, end);
      if (!keepPiece(cost, {older, step, sessions::steeringBefore(record, step)}, older == 0 && step == 0,
                     true))
        return false;
    }
    return true;
  }

  bool keepPiece(std::uint64_t cost, const HistoryPosition& before, bool oldest, bool isStep) {
    std::uint64_t used = plan_.used + cost;
    // Only the first piece tried is measured against the threshold. If it is refused, the plan
    // keeps its default cut and 0 used. Afterwards the sum must fit the budget, and the piece that
    // begins the oldest turn is refused, as keeping it would leave no turn to summarise.
    if (!found_) {
      // The latest turn may pass the budget when it has no steps that could be left out.
      if ((isStep && cost > plan_.budget) || (input_.threshold && cost >= *input_.threshold)) return false;
    } else if (oldest || used > plan_.budget) {
      return false;
    }
    found_ = true;
    plan_.cut = before;
    plan_.used = used;
    return true;
  }

  const RetentionInput& input_;
  Estimate estimate_;
  RetentionPlan plan_;
  bool found_ = false;
};

// A cut behind everything that the running turn has done so far: the turn itself stays.
HistoryPosition behindSteps(std::size_t turns, const ConversationFrame& running) {
  // With two older turns and a running one that has 2 steps and 1 steering entry, this gives {2,
  // 2, 1}.
  const TurnRecord& record = *recordOf(running);
  return {turns, record.steps.size(), record.steering.size()};
}

}  // namespace

RetentionPlan planRetention(const RetentionInput& input, std::uint64_t budget) {
  auto turns = turnsOf(input);
  RetentionPlan plan;
  if (budget == 0)
    plan.cut.turn = turns.size();
  else
    plan = Planner(input, budget).plan(turns);
  // Planner's cuts always name an existing turn, so this index comes from a budget of 0. It lies
  // behind the running turn and would remove it, so the cut moves back inside, behind its steps.
  if (input.running && plan.cut.turn == turns.size())
    plan.cut = behindSteps(turns.size() - 1, *input.running);
  return plan;
}

RetentionPlan widenPlan(const RetentionInput& input, RetentionPlan plan) {
  // Steps and steering both 0 mean that the cut already lies between two turns.
  if (plan.cut.steps == 0 && plan.cut.steering == 0) return plan;
  bool splitsRunning = input.running && plan.cut.turn + 1 == turnsOf(input).size();
  // The cut moves forward, so the half-kept turn is given up: {1, 1, 0} becomes {2}. The running
  // turn instead loses its steps and stays.
  plan.cut = splitsRunning ? behindSteps(plan.cut.turn, *input.running) : HistoryPosition{plan.cut.turn + 1};
  return plan;
}

}  // namespace tarv::compaction
