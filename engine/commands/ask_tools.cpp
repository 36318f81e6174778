#include "engine/commands/ask_tools.h"

#include <fmt/format.h>

#include <set>

#include "engine/base/secrets/redact.h"
#include "engine/base/system/env.h"
#include "engine/base/text/display_text.h"
#include "engine/base/text/text.h"
#include "engine/permissions/blocked_action.h"
#include "engine/permissions/session_permissions.h"
#include "engine/shell/rows.h"
#include "engine/shell/sessions.h"
#include "engine/terminal/approval_prompt.h"
#include "engine/tools/call_titles.h"
#include "engine/tools/dispatch.h"
#include "engine/tools/read_registry.h"
#include "engine/tools/rows.h"

namespace tarv {

namespace {

// LATER: the toolbox, which holds those that the settings offer on demand only.
std::vector<ToolDef> toolsOf(const AskSession& session) {
  std::vector<ToolDef> tools{toolRows::readFile,  toolRows::editFile,  toolRows::writeFile,
                             toolRows::globFiles, toolRows::grepFiles, toolRows::folderTree,
                             shell::toolRow()};
  if (session.saves()) tools.push_back(toolRows::readToolResult);
  return tools;
}

// The user's answers in earlier runs of the session. This run adds none: a terminal only agrees to one call.
PermissionState storedDecisions(const AskSession& session) {
  const sessions::LoadedSession* resumed = session.resumed();
  return resumed ? resumed->settings.permissions.value_or(PermissionState{}) : PermissionState{};
}

// What a person agrees to: a command whole, with where it runs, and nothing that steers the terminal.
std::string actionOf(const ApprovalRequest& request) {
  if (!request.title.starts_with("shell.run ")) return text::sanitized(request.title);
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
  return action + request.explanation;
}

}  // namespace

struct AskTools::State {
  explicit State(const Setup& setup);

  Result<ApprovalDecision> ask(const ApprovalRequest& request);
  Result<PermissionDecision> settle(const ToolCall& call, PermissionMode mode,
                                    Result<PermissionDecision> decision);
  std::optional<std::string> sessionTitle(const ToolCall& call) const;
  std::string titleOf(const ToolCall& call) const {
    return redact::redactSecrets(tools::describeCall(tools, call, settings.workspace, sessionTitle(call)));
  }
  Result<ToolRunResult> execute(const ToolCall& call, const ToolPermit& permit);

  const LoadedSettings& settings;
  const AskOptions& options;
  AskOutput& output;
  const CancelToken cancel;
  const std::vector<ToolDef> tools;
  AskCalls calls;
  SessionPermissions permissions;
  std::set<std::string> toldHeld;  // the titles of held actions that the user has read of
  std::vector<ToolDef> offered;    // to the model
  ReadRegistry reads;
  ShellSessionRegistry shellSessions;
  ToolContext base;
};

AskTools::State::State(const Setup& setup)
    : settings(setup.settings),
      options(setup.options),
      output(setup.output),
      cancel(setup.cancel),
      tools(toolsOf(setup.session)),
      calls(output, tools, settings.workspace),
      permissions({.rules = settings.permissionRules,
                   .workspace = settings.workspace,
                   .addedFolders = setup.addedFolders,
                   .tools = tools,
                   .readOnly = env::get("TARV_READ_ONLY") == "1",
                   .stored = storedDecisions(setup.session),
                   .ask = [this](const ApprovalRequest& request, const ToolCall&) { return ask(request); }}) {
  for (const ToolDef& tool : tools) {
    if (!permissions.neverAllows(tool.name(), settings.permissionMode)) offered.push_back(tool);
  }
  base.workspaceRoot = settings.workspace;
  base.addedFolders = setup.addedFolders;
  base.tools = tools;
  base.limits.resultBytes =
      static_cast<std::uint32_t>(std::min<std::uint64_t>(settings.maxToolResultBytes, UINT32_MAX));
  base.limits.commandMs = options.commandLimitMs;
  base.permissionMode = settings.permissionMode;
  base.reads = &reads;
  base.shellSessions = &shellSessions;
  base.output = [this](OutputStream, std::string_view text) { output.toolText(text); };
  base.progress = [this](std::string_view line) { output.progress(line); };
  base.notice = [this](std::string_view text) { output.notice("system", "neutral", std::string(text)); };
  base.approve = [this](const ApprovalRequest& request) { return ask(request); };

  if (!setup.session.saves()) return;
  base.sessionId = setup.session.id();
  base.sessionFolder = setup.session.toolFolder();
  base.readSaved = [&session = setup.session](std::string_view name) { return session.readSaved(name); };
}

// Only a person at the terminal can agree, and only when the command line invites the question.
Result<ApprovalDecision> AskTools::State::ask(const ApprovalRequest& request) {
  if (!options.promptPermissions) return fail(Error::PermissionPromptUnavailable);
  output.endLine();
  const bool agreed = TRY(terminal::askApproval(output::standardError(), actionOf(request), cancel));
  return ApprovalDecision{agreed ? ApprovalAnswer::once : ApprovalAnswer::refused, {}};
}

// An action that needs a person ends the run: the model could only guess what the person would say. One that
// only lacks its review is held, and the model goes on without it.
Result<PermissionDecision> AskTools::State::settle(const ToolCall& call, PermissionMode mode,
                                                   Result<PermissionDecision> decision) {
  if (!decision || decision->allowed()) return decision;
  const std::string title = titleOf(call);
  if (decision->reason() == DenialReason::reviewUnavailable && toldHeld.insert(title).second) {
    output.notice("system", "warning", permissions::heldActionNotice(text::collapseToOneLine(title, 400)));
    calls.toldOf(call);
  }
  if (decision->outcome != PermissionOutcome::permissionRequired) return decision;
  output.report(permissions::blockedActionReport(*decision, mode, title));
  calls.toldOf(call);
  return fail(Error::NonInteractivePermissionRequired);
}

// The command behind the session that a shell call waits for or stops.
std::optional<std::string> AskTools::State::sessionTitle(const ToolCall& call) const {
  const ToolDef* tool = ToolDef::find(tools, call.name);
  if (!tool || tool->kind != ToolKind::command) return std::nullopt;
  const auto arguments = json::parse(call.arguments);
  const std::string* id = arguments ? json::stringMember(*arguments, "session_id") : nullptr;
  if (!id) return std::nullopt;
  const std::string command = shellSessions.commandOf(*id).value_or("");
  if (command.empty()) return "session " + text::truncateWithEllipsis(*id, 112);
  return redact::shortened(tools::normalizeWorkingDirPrefix(command, settings.workspace), 120);
}

Result<ToolRunResult> AskTools::State::execute(const ToolCall& call, const ToolPermit& permit) {
  ToolContext context = base;
  context.callId = call.id;
  context.toolName = call.name;
  context.control.cancel = permit.cancel;
  context.grants = permit.grants;
  context.maySearch = permissions.searchFilter(settings.permissionMode);
  context.cleanShell = permit.cleanShell;
  auto result = tools::dispatchCall(context, call, {.approved = permit.change});
  calls.onResult(call, result);
  return result;
}

AskTools::AskTools(const Setup& setup) : state_(std::make_unique<State>(setup)) {}

AskTools::~AskTools() = default;

AskCalls& AskTools::calls() {
  return state_->calls;
}

bool AskTools::mayReadInstructions(std::string_view path) {
  return state_->permissions.mayReadInstructions(path, state_->settings.permissionMode);
}

void AskTools::fill(TurnHost& host) {
  State& run = *state_;
  host.tools = run.offered;
  host.workspace = run.settings.workspace;
  host.permissionMode = [&run] { return run.settings.permissionMode; };
  host.toolAvailable = [&run](const ToolCall& call) {
    ToolContext context = run.base;
    return tools::checkAvailability(context, call);
  };
  host.decidePermission = [&run](const ToolCall& call, PermissionMode mode) {
    return run.settle(call, mode, run.permissions.decideCall(call, mode));
  };
  host.decideMutation = [&run](const ToolCall& call, const PreparedFileMutation& change,
                               PermissionMode mode) {
    return run.settle(call, mode, run.permissions.decideMutation(call, change, mode));
  };
  host.rememberGrant = [&run](const SessionGrant& grant) { run.permissions.remember(grant); };
  host.mayReadInstructions = [this](std::string_view path) { return mayReadInstructions(path); };
  host.executeTool = [&run](const ToolCall& call, const ToolPermit& permit) {
    return run.execute(call, permit);
  };
  host.describeCall = [&run](const ToolCall& call) { return run.titleOf(call); };
  host.shellSessionTitle = [&run](const ToolCall& call) { return run.sessionTitle(call); };
  host.toolEvent = [&run](const ToolEvent& event) { run.calls.onEvent(event); };
}

}  // namespace tarv
