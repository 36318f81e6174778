#include "engine/commands/ask_tools.h"

#include <fmt/format.h>

#include "engine/base/text/display_text.h"
#include "engine/base/text/text.h"
#include "engine/permissions/blocked_action.h"
#include "engine/terminal/approval_prompt.h"
#include "native/terminal.h"

namespace tarv {
namespace {

// Why it is asked about. A terminal agrees to one call only: what a session would allow is not said.
std::string reasonOf(const ApprovalRequest& request) {
  const std::string& text = request.explanation;
  const std::string reason(text::trim(text.substr(0, text.find("Allowing it for this session"))));
  return reason.empty() ? "" : "\n  " + reason;
}

// A change of a file with its first lines.
std::string changeOf(const ApprovalRequest& request) {
  const DiffPreview& diff = *request.diff;
  std::string action =
      fmt::format("{} (+{} -{})", text::sanitized(request.title), diff.additions, diff.deletions);
  for (const DiffLine& line : diff.lines) {
    const char sign = line.kind == DiffLineKind::addition   ? '+'
                      : line.kind == DiffLineKind::deletion ? '-'
                                                            : ' ';
    std::string text = line.text;
    std::ranges::replace(text, '\t', ' ');
    action += fmt::format("\n  {} {}", sign, text::truncateWithEllipsis(text, 120));
  }
  if (diff.truncated) action += "\n  ...";
  return action + reasonOf(request);
}

// What a person agrees to: a command whole, with where it runs, and nothing that steers the terminal.
std::string actionOf(const ApprovalRequest& request) {
  if (request.diff) return changeOf(request);
  if (!request.title.starts_with("shell.run ")) return text::sanitized(request.title) + reasonOf(request);
  constexpr std::size_t screenLines = 16, lineWidth = 80;
  std::string action;
  std::string_view rest = request.body;
  text::next(rest, '\n');  // says which start-up files it uses
  const std::string first = text::truncateWithEllipsis(rest.substr(0, rest.find('\n')), lineWidth);
  std::size_t lines = 0;
  while (!rest.empty()) {
    const std::string line = text::sanitized(text::next(rest, '\n'));
    lines += 1 + line.size() / lineWidth;
    action += line + "\n  ";
  }
  // The last lines of a long command could pass for the whole question.
  if (lines > screenLines)
    action += fmt::format("All {} lines above are one command. It begins with: {}\n  ", lines, first);
  // The title's end warns of what the command may destroy.
  const std::size_t risk = request.title.rfind("(risk: ");
  if (risk != request.title.npos) action += text::sanitized(request.title.substr(risk)) + "\n  ";
  return action + request.explanation;
}

}  // namespace

AskTools::AskTools(const Setup& setup, const AskOptions& options, AskOutput& output,
                   TerminalQuestions& questions, const CancelToken& cancel)
    : RunTools(setup),
      options_(options),
      output_(output),
      questions_(questions),
      cancel_(cancel),
      calls_(output, all(), setup.base.settings.workspace) {}

// Only a person at the terminal can agree, who is asked in quiet runs and those for programs only when the
// command line invites the question. The answers are not kept with the session: a terminal only agrees to one
// call.
Result<ApprovalDecision> AskTools::ask(const ApprovalRequest& request, const ToolCall&,
                                       const CancelToken& cancel) {
  if (!options_.promptPermissions && !output_.showsProgress())
    return fail(Error::PermissionPromptUnavailable);
  output_.endLine();
  if (native::isTerminal(native::StandardStream::input)) tellAttention(Attention::permission);
  const bool agreed = TRY(terminal::askApproval(output::standardError(), actionOf(request), cancel));
  return ApprovalDecision{agreed ? ApprovalAnswer::once : ApprovalAnswer::refused, {}};
}

void AskTools::tellWait(std::string_view text) {
  output_.notice("system", "neutral", std::string(text));
}

void AskTools::follow(ToolContext& context) {
  context.output = [this](OutputStream, std::string_view text) { output_.toolText(text); };
  context.progress = [this](std::string_view line) { output_.progress(line); };
  context.notice = [this](std::string_view text) { output_.notice("system", "neutral", std::string(text)); };
  if (!output_.showsProgress() || !questions_.takesForms()) return;
  context.ask = [this](const std::vector<AskQuestion>& questions) {
    output_.endLine();
    return questions_.ask(questions, cancel_);
  };
}

// An action that needs a person ends the run: the model could only guess what the person would say. One that
// only lacks its review is held, and the model goes on without it.
Result<PermissionDecision> AskTools::settle(const ToolCall& call, PermissionMode mode,
                                            Result<PermissionDecision> decision) {
  if (!decision || decision->allowed()) return decision;
  const std::string title = describeCall(call);
  if (decision->reason() == DenialReason::reviewUnavailable && toldHeld_.insert(title).second) {
    output_.notice(
        "system", "warning",
        permissions::heldActionNotice(decision->reviewFailure, text::collapseToOneLine(title, 400)));
    calls_.toldOf(call);
  }
  if (decision->outcome != PermissionOutcome::permissionRequired) return decision;
  output_.report(permissions::blockedActionReport(*decision, mode, title));
  calls_.toldOf(call);
  return fail(Error::NonInteractivePermissionRequired);
}

Result<PermissionDecision> AskTools::decideMutation(const ToolCall& call, const PreparedFileMutation& change,
                                                    PermissionMode mode) {
  return settle(call, mode, RunTools::decideMutation(call, change, mode));
}

Result<PermissionDecision> AskTools::decidePermission(const ToolCall& call, PermissionMode mode) {
  return settle(call, mode, RunTools::decidePermission(call, mode));
}

Result<ToolRunResult> AskTools::execute(const ToolCall& call, const ToolPermit& permit) {
  auto result = RunTools::execute(call, permit);
  calls_.onResult(call, result);
  return result;
}

}  // namespace tarv
