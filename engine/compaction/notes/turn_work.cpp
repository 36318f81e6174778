/*
 * Numbers turns and tool calls onward from the earlier state and writes out what happened in each
 * turn. workOn takes the turns in order, since the counters run through all of them, and hands the
 * open turn of the earlier state to the first. Within a turn the calls are numbered first, then
 * the final reply is found, because the later steps read both. The results point into the given
 * inputs, which must outlive them and stay unchanged.
 */
#include "engine/compaction/notes/turn_work.h"

#include <fmt/format.h>

#include <map>

#include "engine/compaction/block.h"
#include "engine/compaction/notes/tool_lines.h"

namespace tarv::compaction {
namespace {

using Kind = TurnPart::Kind;

// Gives each part an entry in partNumbers, 0 unless it is a call or a result. With lastTool at 4,
// the parts call a, call b, result b, result a get 5, 6, 6, 5.
void numberCalls(TurnWork& turn, std::uint64_t& lastTool) {
  std::map<std::string_view, std::size_t> open;
  for (const TurnPart& part : turn.input->parts) {
    std::uint64_t& number = turn.partNumbers.emplace_back(0);
    if (part.kind == Kind::call) {
      number = ++lastTool;
      open[part.callId] = turn.calls.size();
      turn.calls.push_back({.number = number, .call = &part});
    } else if (part.kind == Kind::result) {
      const auto called = open.find(part.callId);
      // The call may lie in the part of the turn that was compacted before. The result then takes
      // a number of its own, as does a second result for the same ID, since a pair is closed by
      // the first.
      if (called == open.end()) {
        number = ++lastTool;
        turn.calls.push_back({.number = number, .result = &part});
        continue;
      }
      CallWork& call = turn.calls[called->second];
      call.result = &part;
      number = call.number;
      open.erase(called);
    }
  }
}

// Text followed by another call was said along the way, so a call clears the candidate. What
// remains is the last text after the last call, or null.
void findFinalReply(TurnWork& turn) {
  for (const TurnPart& part : turn.input->parts) {
    if (part.kind == Kind::answer && !part.text.empty()) turn.final = &part;
    if (part.kind == Kind::call) turn.final = nullptr;
  }
}

void collectMessages(TurnWork& turn) {
  // The prompt of the turn in progress stays in the conversation and needs no copy here.
  if (turn.number != 0) turn.users.push_back(turn.input->user);
  if (turn.continues)
    turn.users.insert(turn.users.end(), turn.continues->users.begin(), turn.continues->users.end());
  for (const TurnPart& part : turn.input->parts)
    if (part.kind == Kind::added) turn.users.push_back(part.text);
}

void writePart(std::string& out, const TurnWork& turn, std::size_t at) {
  const TurnPart& part = turn.input->parts[at];
  const std::uint64_t number = turn.partNumbers[at];
  switch (part.kind) {
    case Kind::added:
      return writeAddedMessage(out, part.text);
    case Kind::answer:
      if (part.text.empty()) return;
      out += fmt::format("Assistant{}:\n{}\n\n", &part == turn.final ? ", final reply" : "", part.text);
      return;
    case Kind::engine:
      out += fmt::format("From tarv, not the user:\n{}\n\n", part.text);
      return;
    case Kind::call: {
      const std::string summary = summarizeArguments(part.text);
      out += fmt::format("[T{} {}{}{}]\n\n", number, part.toolName, summary.empty() ? "" : ": ", summary);
      return;
    }
    case Kind::result:
      // The search needs no check for the end, because numberCalls made an entry for every result.
      if (std::ranges::find(turn.calls, number, &CallWork::number)->call) return;  // told with the call
      out += fmt::format("[T{}, result only]\n\n", number);
  }
}

// Parts are compared with turn.final by address, so findFinalReply must have run. In a turn still
// in progress final is null, and any text of the assistant counts as work.
bool hasWork(const TurnWork& turn) {
  const auto isWork = [&](const TurnPart& part) {
    return part.kind != Kind::added && &part != turn.final &&
           !(part.kind == Kind::answer && part.text.empty());
  };
  const auto& before = turn.continues;
  return std::ranges::any_of(turn.input->parts, isWork) ||
         (before && (!before->work.empty() || !before->text.empty() || before->lastPart != 0));
}

void writeBody(TurnWork& turn) {
  if (turn.continues && turn.continues->lastPart == 0) turn.body = turn.continues->text;
  for (std::size_t at = 0; at < turn.input->parts.size(); ++at) writePart(turn.body, turn, at);
}

}  // namespace

std::vector<TurnWork> workOn(std::span<const TurnInput> inputs, const State& earlier, bool lastRuns) {
  std::vector<TurnWork> turns;
  std::uint64_t lastTurn = earlier.turnCount;
  std::uint64_t lastTool = earlier.toolCount;
  for (const TurnInput& input : inputs) {
    // The turn in progress gets 0 and uses up no turn number, though its tool calls are numbered
    // like the others.
    const bool runs = lastRuns && &input == &inputs.back();
    TurnWork& turn = turns.emplace_back(TurnWork{.input = &input, .number = runs ? 0 : ++lastTurn});
    if (turns.size() == 1) turn.continues = earlier.open;
    numberCalls(turn, lastTool);
    if (!runs) findFinalReply(turn);
    collectMessages(turn);
    turn.worked = hasWork(turn);
    if (!turn.calls.empty()) {
      turn.firstTool = turn.calls.front().number;
      turn.lastTool = turn.calls.back().number;
    } else if (turn.continues) {
      turn.lastTool = turn.continues->lastTool;
    }
    // The range spans both parts of a continued turn: with T3 to T5 before and T6 and T7 now, it
    // is T3 to T7. Without new calls the end stays at T5.
    if (turn.continues && turn.continues->firstTool != 0) turn.firstTool = turn.continues->firstTool;
    writeBody(turn);
  }
  return turns;
}

}  // namespace tarv::compaction
