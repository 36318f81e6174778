/*
 * Words the titles and events by which the user follows tool calls. titleOf names a call, and that
 * title comes back in the PlannedCall; ended then puts a label before it and a reason or line
 * counts after it. The wording is chosen from the outcome's own label, the process or terminal
 * state and the text of the answer, in a fixed order of precedence. Text taken from a failed
 * answer as its reason is stripped of secrets and brought to one line.
 */
#include "engine/agent/calls/call_report.h"

#include <fmt/format.h>

#include "engine/agent/calls/shell_answers.h"
#include "engine/agent/calls/subagent_answers.h"
#include "engine/base/error_text.h"
#include "engine/base/secrets/redact.h"
#include "engine/base/text/display_text.h"
#include "engine/base/text/text.h"
#include "engine/conversation/tool_arguments.h"
#include "engine/tools/call_titles.h"
#include "engine/tools/result_handles.h"

namespace tarv::toolReports {
namespace {

constexpr std::size_t longestDetail = 256;

// The text stands before the call's title and the detail after it, as in "Failed: Using shell:
// terminal session was lost".
struct Label {
  std::string text;
  std::string detail = {};
};

Label processLabel(const ProcessOutcome& process) {
  switch (process.kind) {
    case ProcessOutcome::Kind::exitCode:
      // Exit code 0 reads "Ran"; other values are shown, also negative ones, so -1 gives "Exited
      // -1".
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
  // Indexed by the number of TerminalOutcome::Failure, so the order must follow that enum, and a
  // new failure needs its text at the same place.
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
  // A failure that is really a cancellation reads like one, and must be caught before the table is
  // used.
  if (terminal.failure == TerminalOutcome::Failure::cancelled) return {"Cancelled"};
  return {"Failed", std::string(failures[static_cast<std::size_t>(terminal.failure)])};
}

// The first match wins: a label given with the outcome, then a process result for whatever tool,
// then the two states that only the shell has. No label leaves the wording to baseTitle.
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
  // Secrets are removed before the text is shortened, since half a secret might no longer be
  // recognised.
  return text::collapseToOneLine(redact::redactSecrets(text), longestDetail);
}

// Why a call failed, as its answer says it. The name of the tool stands in the title.
std::string reasonIn(const std::string& tool, std::string_view answer) {
  std::string reason(answer);
  // A text that starts with a brace but does not parse is kept as it is. Parsed JSON without an
  // error object gives an empty reason.
  if (answer.starts_with('{')) {
    const auto body = json::parse(answer);
    const json::Value* error = body ? body->find("error") : nullptr;
    const json::Value* details = error ? error->find("details") : nullptr;
    const std::string* message = error ? json::stringMember(*error, "message") : nullptr;
    const std::string* name = details ? json::stringMember(*details, "error") : nullptr;
    // Without a message the error's code takes the place of the name in the details.
    if (!message && error) name = json::stringMember(*error, "code");
    // A message that only says that something failed gives way to the name: "read_file failed"
    // with FileNotFound becomes "file not found". "It is a folder" with IsDir keeps the message.
    if (message && (!name || !message->ends_with(" failed")))
      reason = *message;
    else
      reason = name ? errorNameAsWords(*name) : "";
  }
  // The prefixes are removed in this order, so several can go in turn: "edit_file failed: file
  // mutation preparation failed: no match" becomes "no match".
  for (const std::string& prefix :
       {tool + " failed: ", tool + ": ", std::string("file mutation preparation failed: "),
        std::string("file mutation target resolution failed: ")}) {
    if (reason.starts_with(prefix)) reason.erase(0, prefix.size());
  }
  // Without a line break, find returns npos and the minimum keeps the whole text.
  reason.resize(std::min(reason.size(), reason.find('\n')));
  // Dots at the ends would keep a bare error name from being recognised as one word.
  const std::string_view word = text::trim(reason, ".");
  if (std::ranges::all_of(word, text::isWordChar)) {  // an error's name
    reason = errorNameAsWords(word);
    std::ranges::replace(reason, '_', ' ');
  }
  return cleaned(reason);
}

// What follows the title of a failed call.
std::string failureDetail(const PlannedCall& planned, std::string_view shown) {
  // The returned text brings its own separator, because baseTitle appends it directly to the
  // title.
  const ToolCall& call = planned.runs;
  if (call.name == "shell") {
    if (shellAnswers::errorCode(shown) == "TerminalEnded") return " · ended when tarv exited";
    if (const auto count = shellAnswers::countRequestProblems(shown))
      return fmt::format(" · {} invalid field{}", *count, *count == 1 ? "" : "s");
  }
  // Uses the state that preparation recorded, as the arguments themselves have been replaced by {}
  // since.
  if (!planned.call.usable()) {
    const bool json = planned.call.argumentsState == ArgumentsState::nonObjectJson;
    return json ? ": non-object arguments" : ": invalid JSON arguments";
  }
  if (!planned.tool && !planned.call.providerExecuted) return {};  // the title says it
  const std::string reason = reasonIn(call.name, shown);
  return reason.empty() ? "" : ": " + reason;
}

std::string baseTitle(const PlannedCall& call, const CallOutcome& outcome, std::string_view shown) {
  // Either mark is enough: the tool's output may say that it failed, or the way the call ended.
  const bool failed = outcome.run.output.failed || outcome.end == ToolOutcome::failed;
  const bool subagent = call.runs.name == "subagent";
  // The text of a deferred call is itself the title, so "Reading rules" is shown without a prefix.
  if (outcome.end == ToolOutcome::deferred) return std::string(shown);
  if (tools::isFileMutationTool(call.runs.name) && !failed && shown.starts_with("No changes to "))
    return std::string(shown);
  // An empty summary means that there is nothing special to say, and the general wording below
  // applies.
  if (subagent) {
    if (std::string summary = subagentAnswers::summary(call.runs, shown); !summary.empty()) return summary;
  }
  // Comes before the test for failure, so a failed command reads "Exited 2: ..." and not "Failed:
  // ...".
  if (const auto label = labelOf(call, outcome, shown))
    return fmt::format("{}: {}{}{}", label->text, call.title, label->detail.empty() ? "" : ": ",
                       label->detail);
  if (!failed) return call.title;
  return fmt::format("{}: {}{}", subagent ? subagentAnswers::failureWord(shown) : "Failed", call.title,
                     failureDetail(call, shown));
}

// " +3 / -1"
std::string changedLines(const FilePresentation& file) {
  // Starts with a space because it is appended to a title. 3 and 1 give " +3 / -1", 0 and 2 give "
  // -2", and no changes give nothing.
  std::string text;
  if (file.additions) text += fmt::format(" +{}", file.additions);
  if (file.additions && file.deletions) text += " /";
  if (file.deletions) text += fmt::format(" -{}", file.deletions);
  return text;
}

// The name of a saved result says nothing to people; that of the call which gave it does.
std::string savedResultTitle(const TurnHost& host, const ToolCall& call, const Conversation* conversation) {
  const auto arguments = conversation::readArguments(call.arguments);
  const std::string* written = arguments ? json::stringMember(*arguments, "handle") : nullptr;
  const auto handle = written ? resultHandles::parse(*written) : std::nullopt;
  if (!handle) return {};
  std::string source, callId;
  // Goes from the newest message to the oldest. First it meets the tool result that mentions the
  // handle and notes its call id, then, further back, the message that made the call with that id.
  // Results of the reading tool itself are passed over, since they may mention the handle too.
  for (std::size_t at = conversation ? conversation->size() : 0; at > 0 && source.empty(); --at) {
    const ModelMessage& message = (*conversation)[at - 1];
    if (message.role == Role::tool && message.toolName != call.name && message.text.contains(handle->name))
      callId = message.callId;
    const auto made = std::ranges::find(message.calls, callId, &ToolCall::id);
    if (made != message.calls.end())
      source = tools::callLabel(host.tools.offered(), *made, host.tools.workspace());
  }
  // The source may still be empty here; a query alone is enough for a title such as "Searching
  // saved output for "x"".
  const std::string about = resultHandles::readTitle(*arguments, source);
  return about.empty() ? ""
                       : redact::redactSecrets(
                             tools::describeCall(host.tools.offered(), call, host.tools.workspace(), about));
}

}  // namespace

std::string titleOf(const TurnHost& host, const ToolCall& call, const Conversation* conversation) {
  const ToolDef* tool = ToolDef::find(host.tools.offered(), call.name);
  std::string title;
  if (tool && tool->kind == ToolKind::savedResult) title = savedResultTitle(host, call, conversation);
  // An empty title stands for an unreadable handle or one with nothing to tell, and then the host
  // describes the call.
  return title.empty() ? host.tools.describeCall(call) : title;
}

std::string_view stoppedLabel(const ToolCall& call) {
  return shellAnswers::onlyWaits(call) ? "Stopped waiting for" : "Cancelled";
}

ToolEvent ended(const PlannedCall& call, const CallOutcome& outcome, std::string_view shown) {
  const ToolOutput& output = outcome.run.output;
  // The id is that of the call the model made, while name and arguments are those of the tool that
  // ran, which differ for a toolbox call.
  ToolEvent event{.kind = ToolEvent::Kind::ended,
                  .callId = call.call.id,
                  .toolName = call.runs.name,
                  .arguments = call.runs.arguments,
                  .title = call.title.empty() ? "" : baseTitle(call, outcome, shown),
                  .outcome = outcome.end,
                  .text = std::string(shown),
                  .commandRecord = output.commandRecord};
  // The title above was made from the full answer. Only now is the text narrowed to the new
  // output, with the notice kept apart.
  if (call.runs.name == "shell") {
    event.notice = shellAnswers::notice(shown);
    event.text = shellAnswers::newOutput(shown);
  } else if (!output.commandRecord.empty()) {
    event.logFile = shellAnswers::logFile(output.commandRecord);
  }
  if (const auto& file = outcome.run.file) {
    // A call without a title stays without one, so line counts never stand alone.
    if (!event.title.empty()) event.title += changedLines(*file);
    // Large counts stop at the maximum instead of wrapping: 4294967296 would otherwise become 0.
    event.addedLines = static_cast<std::uint32_t>(std::min<std::uint64_t>(file->additions, UINT32_MAX));
    event.removedLines = static_cast<std::uint32_t>(std::min<std::uint64_t>(file->deletions, UINT32_MAX));
  }
  return event;
}

}  // namespace tarv::toolReports
