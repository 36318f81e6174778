#include "engine/agent/calls/call_report.h"

#include <fmt/format.h>

#include "engine/agent/calls/shell_answers.h"
#include "engine/base/display_text.h"
#include "engine/base/secrets/redact.h"
#include "engine/tools/call_titles.h"

namespace tarv::toolReports {
namespace {

constexpr std::size_t longestDetail = 256;

struct Label {
  std::string text;
  std::string detail = {};
};

Label processLabel(const ProcessOutcome& process) {
  switch (process.kind) {
    case ProcessOutcome::Kind::exitCode:
      return {process.value ? fmt::format("Exited {}", process.value) : "Ran"};
    case ProcessOutcome::Kind::signal:
      return {fmt::format("Signaled {}", process.value)};
    case ProcessOutcome::Kind::timedOut:
      return {"Timed out"};
    case ProcessOutcome::Kind::outputCaptureFailed:
      break;
  }
  return {"Output capture failed"};
}

Label terminalLabel(const TerminalOutcome& terminal) {
  constexpr std::string_view failures[] = {
      "invalid request",
      "path is outside the workspace",
      "terminal host is unavailable",
      "terminal shell is unavailable",
      "terminal PTY is unavailable",
      "terminal startup failed",
      "terminal process identity is unavailable",
      "terminal session was lost",
      "terminal session not found",
      "terminal session is in an invalid lifecycle state",
      "terminal authority denied",
      "saved terminal authority is from an older tarv version; start a new terminal",
      "terminal control lease conflict",
      "terminal output cursor gap",
      "terminal screen is unavailable",
      "terminal protocol is incompatible",
      "terminal capacity exceeded",
  };
  switch (terminal.kind) {
    case TerminalOutcome::Kind::started:
      return {"Started"};
    case TerminalOutcome::Kind::conditionMet:
      return {"Condition met for"};
    case TerminalOutcome::Kind::safetyCeiling:
      return {"Wait limit reached for"};
    case TerminalOutcome::Kind::exited:
      return {fmt::format("Exited {}", terminal.value)};
    case TerminalOutcome::Kind::signal:
      return {fmt::format("Terminated by signal {}", terminal.value)};
    case TerminalOutcome::Kind::cancelled:
      return {"Cancelled"};
    case TerminalOutcome::Kind::failed:
      break;
  }
  if (terminal.failure == TerminalOutcome::Failure::cancelled) return {"Cancelled"};
  return {"Failed", std::string(failures[static_cast<std::size_t>(terminal.failure)])};
}

std::optional<Label> labelOf(const PlannedCall& call, const CallOutcome& outcome, std::string_view shown) {
  const ToolOutput& output = outcome.run.output;
  if (!outcome.label.empty()) return Label{outcome.label};
  if (output.process) return processLabel(*output.process);
  if (call.runs.name != "shell") return std::nullopt;
  if (output.terminal) return terminalLabel(*output.terminal);
  if (shellAnswers::startedAndRuns(call.runs, shown)) return Label{"Still running"};
  return std::nullopt;
}

// One line without secrets, addresses included.
std::string cleaned(std::string_view text) {
  return text::collapseToOneLine(redact::redactSecrets(text), longestDetail);
}

// What follows the title of a failed call.
std::string failureDetail(const PlannedCall& planned, const CallOutcome& outcome, std::string_view shown) {
  const ToolCall& call = planned.runs;
  if (call.name == "shell") {
    if (shellAnswers::errorCode(shown) == "TerminalEnded") return " · ended when tarv exited";
    if (const auto count = shellAnswers::countRequestProblems(shown))
      return fmt::format(" · {} invalid field{}", *count, *count == 1 ? "" : "s");
  }
  if (!planned.call.usable()) {
    const bool json = planned.call.argumentsState == ArgumentsState::nonObjectJson;
    return json ? ": non-object arguments" : ": invalid JSON arguments";
  }
  if (outcome.run.ran || shown.starts_with('{')) return {};
  const std::string prefix = call.name + " failed: ";
  if (tools::isFileMutationTool(call.name) && shown.starts_with(prefix)) {
    shown.remove_prefix(prefix.size());
    shown = shown.substr(0, shown.find('\n'));
  }
  const std::string detail = cleaned(shown);
  return detail.empty() ? "" : ": " + detail;
}

std::string titleOf(const TurnHost& host, const PlannedCall& call, const CallOutcome& outcome,
                    std::string_view shown) {
  if (!host.describeCall) return {};
  const bool failed = outcome.run.output.failed || outcome.end == ToolOutcome::failed;
  if (tools::isFileMutationTool(call.runs.name) && !failed && shown.starts_with("No changes to "))
    return std::string(shown);
  const std::string about = host.describeCall(call.runs);
  if (const auto label = labelOf(call, outcome, shown))
    return fmt::format("{}: {}{}{}", label->text, about, label->detail.empty() ? "" : ": ", label->detail);
  return failed ? fmt::format("Failed: {}{}", about, failureDetail(call, outcome, shown)) : about;
}

}  // namespace

std::string_view stoppedLabel(const ToolCall& call) {
  return shellAnswers::onlyWaits(call) ? "Stopped waiting for" : "Cancelled";
}

ToolEvent ended(const TurnHost& host, const PlannedCall& call, const CallOutcome& outcome,
                std::string_view shown) {
  const ToolOutput& output = outcome.run.output;
  ToolEvent event{.kind = ToolEvent::Kind::ended,
                  .callId = call.call.id,
                  .toolName = call.runs.name,
                  .arguments = call.runs.arguments,
                  .title = titleOf(host, call, outcome, shown),
                  .outcome = outcome.end,
                  .text = std::string(shown),
                  .commandRecord = output.commandRecord};
  if (call.runs.name == "shell") {
    event.notice = shellAnswers::notice(shown);
    event.text = shellAnswers::newOutput(shown);
  } else if (!output.commandRecord.empty()) {
    event.logFile = shellAnswers::logFile(output.commandRecord);
  }
  if (const auto& file = outcome.run.file) {
    event.addedLines = static_cast<std::uint32_t>(std::min<std::uint64_t>(file->additions, UINT32_MAX));
    event.removedLines = static_cast<std::uint32_t>(std::min<std::uint64_t>(file->deletions, UINT32_MAX));
  }
  return event;
}

}  // namespace tarv::toolReports
