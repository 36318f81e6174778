#include "engine/agent/calls/loop_guards.h"

#include <fmt/format.h>

#include "engine/agent/calls/shell_answers.h"
#include "engine/tools/call_titles.h"

namespace tarv {
namespace {

constexpr unsigned mostInARow = 3;
constexpr unsigned mostStale = 20;   // rounds without news: some ask whether something is done
constexpr unsigned mostWaits = 100;  // likewise, with commands that take their time
constexpr std::uint64_t slowMs = 2000;

// "sleep 20; curl ..." waits for a server; to try it again is no mistake.
bool tookItsTime(const PlannedCall& planned, const ToolResult& result) {
  return planned.runs.name == "shell" && shellAnswers::duration(result.output) >= slowMs;
}

bool searchesWeb(const PlannedCall& call) {
  return (call.tool && call.tool->kind == ToolKind::webSearch) || tools::isHostedSearch(call.runs.name);
}

}  // namespace

void LoopGuards::beginRound(std::span<const PlannedCall> calls) {
  allUnreadable_ = !calls.empty() && std::ranges::none_of(calls, [](const PlannedCall& planned) {
    return planned.call.usable();
  });
  progress_ = news_ = false;
  refused_.clear();
  failed_.clear();
}

void LoopGuards::note(const PlannedCall& planned, const CallOutcome& outcome, ToolResult& result) {
  const ToolCall& call = planned.runs;
  if (outcome.end == ToolOutcome::deferred || outcome.end == ToolOutcome::cancelled) return;
  const bool slow = tookItsTime(planned, result);
  waits_ |= slow;
  noteSame(planned, result);
  if (!result.failed) {
    progress_ |= result.file || searchesWeb(planned);
    return;
  }
  bool inVain = true;
  if (call.name == "shell") {
    // Another output means that something has changed, if only through commands.
    const std::string failure = call.arguments + '\n' + shellAnswers::newOutput(result.output);
    if (!slow) failed_.try_emplace(failure, 0);
    // A test is run again after each change, and may well fail again.
    if (outcome.run.output.process) inVain = !progress_ && failedBefore_.contains(failure);
    if (shellAnswers::countRequestProblems(result.output)) refused_.try_emplace(result.output, 0);
  }
  // A refusal has words of its own, and arguments that could not be read may differ each time.
  if (outcome.end == ToolOutcome::denied || !planned.call.usable()) return;
  if (const int tries = ++tries_[{call.name, call.arguments}]; tries > 1 && inVain) {
    result.output += fmt::format(
        "\n\nThis exact call has already failed {} times this turn with the same arguments. Do not retry it "
        "unchanged.",
        tries);
  }
}

void LoopGuards::noteSame(const PlannedCall& planned, ToolResult& result) {
  const ToolCall& call = planned.runs;
  if (call.name == "subagent" || call.name == "monitor") {  // these wait for others
    news_ = true;
    return;
  }
  const bool command = call.name == "shell" && !shellAnswers::onlyWaits(call);
  const std::string said = command ? shellAnswers::newOutput(result.output) : result.output;
  const unsigned times = ++seen_[std::hash<std::string>()(call.name + '\n' + call.arguments + '\n' + said)];
  news_ |= times == 1;
  if (result.failed || times < mostInARow || stale_ == 0) return;
  result.output += fmt::format(
      "\n\nThis exact call has given this same result {} times. Use it, or do something else.", times);
}

std::optional<LoopGuards::Stop> LoopGuards::endRound() {
  // Whether a call failed so in this round, too, and for the how-manieth time in a row.
  const auto mostRounds = [](Rounds& now, Rounds& before) {
    unsigned most = 0;
    for (auto& [what, rounds] : now) {
      const auto earlier = before.find(what);
      rounds = earlier == before.end() ? 1 : earlier->second + 1;
      most = std::max(most, rounds);
    }
    before = std::exchange(now, {});
    return most;
  };
  if (progress_ || news_) stale_ = 0, waits_ = false;
  else if (++stale_ + 1 >= (waits_ ? mostWaits : mostStale)) {
    return Stop{"repeated_tool_call",
                fmt::format("The model repeated tool calls {} times in a row and got the same results, so tarv "
                            "stopped the turn. Continue with a follow-up prompt if needed.",
                            stale_ + 1)};
  }
  unreadableInARow_ = allUnreadable_ ? std::min(unreadableInARow_ + 1, mostInARow) : 0;
  if (unreadableInARow_ == mostInARow) {
    return Stop{"repeated_malformed_tool_arguments",
                "Repeated malformed tool arguments stopped the agent loop. The invalid calls were not "
                "executed. Continue with a follow-up prompt if needed."};
  }
  if (mostRounds(refused_, refusedBefore_) >= mostInARow) {
    return Stop{"terminal_validation_retry",
                "Repeated shell validation failures stopped the tool loop. The invalid shell calls were not "
                "executed and produced no shell effect."};
  }
  if (progress_) failedBefore_.clear();
  if (mostRounds(failed_, failedBefore_) < mostInARow) return std::nullopt;
  return Stop{"repeated_shell_execution_failure",
              "Repeated identical shell failures stopped the tool loop. The failed action was not retried "
              "again; inspect the environment or change the action before continuing."};
}

}  // namespace tarv
