#include "engine/sessions/recorded_turn.h"

#include <algorithm>

#include "engine/sessions/line.h"

namespace tarv::sessions {
namespace {

using items::Records;

bool isFinished(const ModelStep& step) {
  return step.results.size() >= step.calls.size();
}

std::uint32_t checkValue(const Records& records, std::size_t from) {
  std::string text;
  for (; from < records.size(); ++from)
    if (const auto* item = std::get_if<Item>(&records[from])) (text += item->type) += item->data;
  return crc32c(text);
}

// Adds one piece's records and notes its check value.
template <class Add, class Piece>
void addPiece(Records& to, std::vector<std::uint32_t>& written, Add add, const Piece& piece) {
  std::size_t before = to.size();
  add(to, piece);
  written.push_back(checkValue(to, before));
}

template <class Add, class Piece>
bool stillThere(const std::vector<std::uint32_t>& written, Add add, const std::vector<Piece>& pieces) {
  if (written.size() > pieces.size()) return false;
  for (std::size_t i = 0; i < written.size(); ++i) {
    Records records;
    add(records, pieces[i]);
    if (checkValue(records, 0) != written[i]) return false;
  }
  return true;
}

void addBeginning(Records& to, const UserInput& user, const TurnRecord& turn) {
  items::addInput(to, user);
  items::addBeginning(to, turn);
}

}  // namespace

std::size_t finishedSteps(const TurnRecord& turn) {
  return turn.steps.size() - (!turn.steps.empty() && !isFinished(turn.steps.back()));
}

Records RecordedTurn::takeNew(const UserInput& user, const TurnRecord& turn) {
  Records records;
  if (!beginning_) {
    addBeginning(records, user, turn);
    beginning_ = checkValue(records, 0);
  }
  std::size_t finished = finishedSteps(turn);
  for (std::size_t step = steps_.size(); step <= finished; ++step) {
    auto happened = [&](const auto& pieces, const std::vector<std::uint32_t>& written) {
      return written.size() < pieces.size() &&
             (pieces[written.size()].afterSteps <= step || step == finished);
    };
    while (happened(turn.contextNotes, notes_))
      addPiece(records, notes_, items::addNote, turn.contextNotes[notes_.size()]);
    while (happened(turn.steering, steering_))
      addPiece(records, steering_, items::addSteering, turn.steering[steering_.size()]);
    while (happened(turn.modelCalls, calls_))
      addPiece(records, calls_, items::addModelCall, turn.modelCalls[calls_.size()]);
    if (step < finished) addPiece(records, steps_, items::addStep, turn.steps[step]);
  }
  if (finished == turn.steps.size()) return records;

  const ModelStep& running = turn.steps.back();
  bool first = true;
  for (const ToolCall& call : running.calls) {
    if (std::ranges::find(running_, call.id) != running_.end()) continue;
    if (std::exchange(first, false) && running.assistant && !running.assistant->empty())
      items::addRunningText(records, *running.assistant);
    items::addRunning(records, call);
    running_.push_back(call.id);
  }
  return records;
}

bool RecordedTurn::fits(const UserInput& user, const TurnRecord& turn) const {
  if (!beginning_) return true;
  Records beginning;
  addBeginning(beginning, user, turn);
  return checkValue(beginning, 0) == *beginning_ && stillThere(steps_, items::addStep, turn.steps) &&
         stillThere(steering_, items::addSteering, turn.steering) &&
         stillThere(notes_, items::addNote, turn.contextNotes) &&
         stillThere(calls_, items::addModelCall, turn.modelCalls);
}

}  // namespace tarv::sessions
