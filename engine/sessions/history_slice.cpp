/*
 * Takes a run of turns out of a history, where both ends may lie inside a turn. sliceHistory works
 * out which steps and steering texts of each turn to keep, checks that range against the turn and
 * gives a copy to cutTurn. cutTurn drops what lies outside and shifts the remaining counts, so
 * that they begin at zero at the cut. The history passed in stays unchanged.
 */
#include "engine/sessions/history_slice.h"

#include <algorithm>

namespace tarv::sessions {
namespace {

// The part of a turn that a slice takes.
struct Range {
  // The ends are exclusive: steps 2 to 5 are those with the indexes 2, 3 and 4.
  std::uint64_t firstStep, endStep, firstSteering, endSteering;
  bool endsEarly;
};

template <class T>
void keepRange(std::vector<T>& list, std::uint64_t first, std::uint64_t end) {
  auto at = [&](std::uint64_t index) { return list.begin() + static_cast<std::ptrdiff_t>(index); };
  // The tail has to go first, as erasing the front would move the elements that `end` counts. From
  // a, b, c, d the range 1 to 3 leaves b, c.
  list.erase(at(end), list.end());
  list.erase(list.begin(), at(first));
}

Result<> cutTurn(TurnRecord& turn, const Range& range) {
  // A note that came in at the cut stands before the steering texts that did.
  auto isBefore = [&](const ContextNote& note, std::uint64_t step, std::uint64_t steering) {
    // With 2 texts from before step 4, a note at step 4 lies before the position (4, 3) but not
    // before (4, 2).
    return note.afterSteps < step || (note.afterSteps == step && steering > steeringBefore(turn, step));
  };
  // Has to happen before the steering list is shortened, because isBefore counts in the full list.
  std::vector<ContextNote> notes;
  for (const ContextNote& note : turn.contextNotes)
    if (!isBefore(note, range.firstStep, range.firstSteering) &&
        (!range.endsEarly || isBefore(note, range.endStep, range.endSteering)))
      notes.push_back(note);
  turn.contextNotes = std::move(notes);
  std::erase_if(turn.modelCalls, [&](const ModelCallRecord& call) {
    return call.afterSteps < range.firstStep || call.afterSteps > range.endStep;
  });
  keepRange(turn.steps, range.firstStep, range.endStep);
  keepRange(turn.steering, range.firstSteering, range.endSteering);

  for (SteeringEntry& entry : turn.steering) {
    // Such a text came in before the first kept step, yet the position doesn't count it as taken.
    // The subtraction would go below zero.
    if (entry.afterSteps < range.firstStep) return fail(Error::InvalidContextHistoryStart);
    entry.afterSteps -= range.firstStep;
  }
  for (ContextNote& note : turn.contextNotes) note.afterSteps -= range.firstStep;
  for (ModelCallRecord& call : turn.modelCalls) {
    call.afterSteps -= range.firstStep;
    // A call that had seen 1 text when 2 are cut away ends at 0 and does not wrap around.
    call.afterSteering -= std::min(call.afterSteering, range.firstSteering);
  }
  return {};
}

}  // namespace

std::uint64_t steeringBefore(const TurnRecord& turn, std::uint64_t step) {
  return static_cast<std::uint64_t>(std::ranges::count_if(
      turn.steering, [&](const SteeringEntry& entry) { return entry.afterSteps < step; }));
}

Result<std::vector<ConversationFrame>> sliceHistory(std::span<const ConversationFrame> history,
                                                    const HistoryPosition& from,
                                                    const std::optional<HistoryPosition>& to) {
  std::vector<ConversationFrame> slice;
  std::size_t at = 0;
  for (const ConversationFrame& frame : history) {
    const TurnRecord* turn = recordOf(frame);
    // Frames without a record are skipped before the counter moves, so summaries take no index.
    // From here on, at - 1 is the index of this turn.
    if (!turn || at++ < from.turn) continue;
    bool first = at - 1 == from.turn;
    bool last = to && at - 1 == to->turn;
    // A `to` with no steps and no texts lies at the very front of its turn, which is then left out
    // entirely.
    if (to && (at - 1 > to->turn || (last && to->steps == 0 && to->steering == 0))) break;
    Range range{first ? from.steps : 0, last ? to->steps : turn->steps.size(), first ? from.steering : 0,
                last ? to->steering : turn->steering.size(), last};
    if (range.firstStep > range.endStep || range.endStep > turn->steps.size() ||
        range.firstSteering > range.endSteering || range.endSteering > turn->steering.size())
      return fail(Error::InvalidContextHistoryStart);
    ConversationFrame part = frame;
    if (last) {
      // Only the input and the record are carried over, which drops whatever answer the frame had.
      part = AnsweredTurn{.user = *inputOf(frame), .turn = *turn};
      recordOf(part)->files.clear();
      recordOf(part)->summary.reset();
    }
    if (first || last) TRY(cutTurn(*recordOf(part), range));
    slice.push_back(std::move(part));
  }
  return slice;
}

}  // namespace tarv::sessions
