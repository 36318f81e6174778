/*
 * Turns a growing turn into log records, handing out what is new and keeping a check value for
 * each piece written. takeNew writes the beginning, the finished steps and what lies between them,
 * then announces the calls of a step still running. takeResult can hand out that step's results
 * early, and the takeNew that finds the step finished adds only the rest. fits and runningStepFits
 * rebuild records from a turn and compare check values, to tell whether it still continues what
 * was written.
 */
#include "engine/sessions/recorded_turn.h"

#include <algorithm>
#include <span>

#include "engine/sessions/line.h"

namespace tarv::sessions {
namespace {

using items::Records;

bool isFinished(const ModelStep& step) {
  // A step without calls is finished at once: 0 results for 0 calls.
  return step.results.size() >= step.calls.size();
}

// Only Item records count, so differences in other kinds go unnoticed by the comparisons.
std::uint32_t checkValue(std::span<const LogRecord> records) {
  std::string text;
  for (const LogRecord& record : records)
    if (const auto* item = std::get_if<Item>(&record)) (text += item->type) += item->data;
  return crc32c(text);
}

// Adds one piece's records and notes its check value.
template <class Add, class Piece>
void addPiece(Records& to, std::vector<std::uint32_t>& written, Add add, const Piece& piece) {
  // The check value must cover this piece alone, because stillThere rebuilds each piece by itself.
  std::size_t before = to.size();
  add(to, piece);
  written.push_back(checkValue(std::span(to).subspan(before)));
}

template <class Add, class Piece>
bool stillThere(const std::vector<std::uint32_t>& written, Add add, const std::vector<Piece>& pieces) {
  // Pieces may have been added since, but no written one may be gone.
  if (written.size() > pieces.size()) return false;
  for (std::size_t i = 0; i < written.size(); ++i) {
    Records records;
    add(records, pieces[i]);
    if (checkValue(records) != written[i]) return false;
  }
  return true;
}

void addBeginning(Records& to, const UserInput& user, const TurnRecord& turn) {
  items::addInput(to, user);
  items::addBeginning(to, turn);
}

}  // namespace

// Looks at the last step only: three steps, the last with two calls and one result, give 2.
std::size_t finishedSteps(const TurnRecord& turn) {
  return turn.steps.size() - (!turn.steps.empty() && !isFinished(turn.steps.back()));
}

Records RecordedTurn::takeNew(const UserInput& user, const TurnRecord& turn) {
  Records records;
  if (!beginning_) {
    addBeginning(records, user, turn);
    beginning_ = checkValue(records);
  }
  std::size_t finished = finishedSteps(turn);
  // Runs one pass more than there are steps to write; the last pass only adds what came after
  // them.
  for (std::size_t step = steps_.size(); step <= finished; ++step) {
    auto happened = [&](const auto& pieces, const std::vector<std::uint32_t>& written) {
      // A note with afterSteps 1 goes behind the first step and ahead of the second. The last pass
      // lets out whatever remains.
      return written.size() < pieces.size() &&
             (pieces[written.size()].afterSteps <= step || step == finished);
    };
    while (happened(turn.contextNotes, notes_))
      addPiece(records, notes_, items::addNote, turn.contextNotes[notes_.size()]);
    while (happened(turn.steering, steering_))
      addPiece(records, steering_, items::addSteering, turn.steering[steering_.size()]);
    while (happened(turn.modelCalls, calls_))
      addPiece(records, calls_, items::addModelCall, turn.modelCalls[calls_.size()]);
    if (step == finished) break;
    Records whole = recordsOf(turn.steps[step]);
    steps_.push_back(checkValue(whole));
    // takeResult has already handed out the first early_.size() records: with 3 of 5 out, the last
    // 2 follow. Clearing early_ then lets the next steps go out whole.
    std::move(whole.begin() + static_cast<std::ptrdiff_t>(early_.size()), whole.end(),
              std::back_inserter(records));
    early_.clear();
    earlyResults_ = 0;
  }
  if (finished == turn.steps.size()) return records;

  const ModelStep& running = turn.steps.back();
  bool first = true;
  for (const ToolCall& call : running.calls) {
    if (std::ranges::find(running_, call.id) != running_.end()) continue;
    // The exchange comes first so that `first` turns false even without a text; below it tells
    // whether any call was new.
    if (std::exchange(first, false) && running.assistant && !running.assistant->empty())
      items::addRunningText(records, *running.assistant);
    items::addRunning(records, call);
    running_.push_back(call.id);
  }
  // A single call's result finishes its step, which takeNew then writes whole. Only with several
  // calls can takeResult hand out something early.
  if (!first) runningStep_ = running.calls.size() > 1 ? Shared(running) : Shared<ModelStep>();
  return records;
}

Records RecordedTurn::takeResult(const ToolResult& result) {
  Records records;
  if (!runningStep_) return records;
  // The first early result brings the step's own records along; later ones come alone.
  if (early_.empty()) items::addStep(records, *runningStep_);
  items::addResult(records, result);
  for (const LogRecord& record : records) early_.push_back(checkValue({&record, 1}));
  ++earlyResults_;
  return records;
}

// The step as the log has it: with every call that it began with.
Records RecordedTurn::recordsOf(const ModelStep& step) const {
  Records records;
  // early_ is tested first because runningStep_ may be empty when no result went out early.
  if (early_.empty() || step.calls.size() == runningStep_->calls.size()) {
    items::addStep(records, step);
  } else {
    ModelStep whole = *runningStep_;
    whole.results = step.results;
    items::addStep(records, whole);
  }
  return records;
}

bool RecordedTurn::fits(const UserInput& user, const TurnRecord& turn) const {
  if (!beginning_) return true;
  Records beginning;
  addBeginning(beginning, user, turn);
  return checkValue(beginning) == *beginning_ && stillThere(steps_, items::addStep, turn.steps) &&
         stillThere(steering_, items::addSteering, turn.steering) &&
         stillThere(notes_, items::addNote, turn.contextNotes) &&
         stillThere(calls_, items::addModelCall, turn.modelCalls);
}

bool RecordedTurn::runningStepFits(const TurnRecord& turn, const InterruptedTurn* end) const {
  if (early_.empty()) return true;
  if (turn.steps.size() <= steps_.size()) return false;
  // steps_ counts the steps written whole, so it is also the index of the one with early results.
  const ModelStep& step = turn.steps[steps_.size()];
  if (!isFinished(step)) return true;
  if (step.calls.size() != runningStep_->calls.size()) {
    // Nothing may follow the step but the end, and the first call that is missing is the one that was cut
    // off.
    auto [missing, _] =
        std::ranges::mismatch(runningStep_->calls, step.calls, {}, &ToolCall::id, &ToolCall::id);
    bool nothingElse = turn.steps.size() == steps_.size() + 1 && turn.contextNotes.size() == notes_.size() &&
                       turn.steering.size() == steering_.size();
    if (!end || !nothingElse || missing == runningStep_->calls.end() ||
        (end->failed ? end->call.has_value() : !end->call || end->call->id != missing->id))
      return false;
  }
  Records records = recordsOf(step);
  // The size is tested first because std::equal reads as many records as early_ has values.
  return records.size() >= early_.size() && std::equal(early_.begin(), early_.end(), records.begin(),
                                                       [](std::uint32_t written, const LogRecord& record) {
                                                         return written == checkValue({&record, 1});
                                                       });
}

// Can be true only after an early result, when the step was handed out with all its calls.
bool RecordedTurn::holdsCall(const std::optional<ToolCall>& call) const {
  return call && !early_.empty() &&
         std::ranges::find(runningStep_->calls, call->id, &ToolCall::id) != runningStep_->calls.end();
}

}  // namespace tarv::sessions
