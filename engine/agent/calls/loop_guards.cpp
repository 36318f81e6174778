#include "engine/agent/calls/loop_guards.h"

#include <fmt/format.h>

#include "engine/agent/calls/shell_answers.h"
#include "engine/tools/call_titles.h"

namespace tarv {
namespace {

constexpr unsigned mostInARow = 3;
constexpr unsigned mostTheSame = 20;  // of calls that do no harm: some ask whether something is done

bool searchesWeb(const PlannedCall& call) {
  return (call.tool && call.tool->kind == ToolKind::webSearch) || tools::isHostedSearch(call.runs.name);
}

}  // namespace

void LoopGuards::beginRound(std::span<const PlannedCall> calls) {
  allUnreadable_ = !calls.empty() && std::ranges::none_of(calls, [](const PlannedCall& planned) {
    return planned.call.usable();
  });
  progress_ = refusedAgain_ = false;
  refused_.clear();
  failed_.clear();
}

void LoopGuards::note(const PlannedCall& planned, const CallOutcome& outcome, ToolResult& result) {
  const ToolCall& call = planned.runs;
  if (outcome.end == ToolOutcome::deferred || outcome.end == ToolOutcome::cancelled) return;
  if (call.name != "shell" && call.name != "subagent" && call.name != "monitor") noteSame(call, result);
  if (!result.failed) {
    progress_ |= result.file || searchesWeb(planned);
    return;
  }
  bool inVain = true;
  if (call.name == "shell") {
    // Another output means that something has changed, if only through commands.
    const std::string failure = call.arguments + '\n' + shellAnswers::newOutput(result.output);
    failed_.try_emplace(failure, 0);
    // A test is run again after each change, and may well fail again.
    if (outcome.run.output.process) inVain = !progress_ && failedBefore_.contains(failure);
    if (shellAnswers::countRequestProblems(result.output)) {
      refusedAgain_ |= refusedBefore_.contains(result.output);
      refused_.insert(result.output);
    }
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

void LoopGuards::noteSame(const ToolCall& call, ToolResult& result) {
  const std::size_t key = std::hash<std::string>()(call.name + '\n' + call.arguments + '\n' + result.output);
  same_.try_emplace(key, 0);
  const auto before = sameBefore_.find(key);
  if (result.failed || before == sameBefore_.end() || before->second + 1 < mostInARow) return;
  result.output += fmt::format(
      "\n\nThis exact call has given this same result {} times in a row. Use it, or do something else.",
      before->second + 1);
}

std::optional<LoopGuards::Stop> LoopGuards::endRound() {
  bool circling = false;
  for (auto& [call, rounds] : same_) {
    const auto before = sameBefore_.find(call);
    rounds = progress_ || before == sameBefore_.end() ? 1 : before->second + 1;
    circling |= rounds >= mostTheSame;
  }
  sameBefore_ = std::exchange(same_, {});
  if (circling) {
    return Stop{"repeated_tool_call",
                fmt::format("The model made the same tool call {} times in a row and got the same result, so "
                            "tarv stopped the turn. Continue with a follow-up prompt if needed.",
                            mostTheSame)};
  }
  unreadableInARow_ = allUnreadable_ ? std::min(unreadableInARow_ + 1, mostInARow) : 0;
  if (unreadableInARow_ == mostInARow) {
    return Stop{"repeated_malformed_tool_arguments",
                "Repeated malformed tool arguments stopped the agent loop. The invalid calls were not "
                "executed. Continue with a follow-up prompt if needed."};
  }
  if (refusedAgain_) {
    return Stop{"terminal_validation_retry",
                "Repeated shell validation failures stopped the tool loop. The invalid shell calls were not "
                "executed and produced no shell effect."};
  }
  refusedBefore_ = std::move(refused_);

  bool stuck = false;
  for (auto& [failure, rounds] : failed_) {
    const auto before = failedBefore_.find(failure);
    rounds = progress_ || before == failedBefore_.end() ? 1 : before->second + 1;
    stuck |= rounds >= mostInARow;
  }
  failedBefore_ = std::move(failed_);
  if (!stuck) return std::nullopt;
  return Stop{"repeated_shell_execution_failure",
              "Repeated identical shell failures stopped the tool loop. The failed action was not retried "
              "again; inspect the environment or change the action before continuing."};
}

}  // namespace tarv
