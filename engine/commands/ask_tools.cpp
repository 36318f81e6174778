#include "engine/commands/ask_tools.h"

#include "engine/base/paths.h"
#include "engine/shell/rows.h"
#include "engine/shell/sessions.h"
#include "engine/tools/call_titles.h"
#include "engine/tools/dispatch.h"
#include "engine/tools/mutation.h"
#include "engine/tools/read_registry.h"
#include "engine/tools/rows.h"

namespace tarv {
namespace {

constexpr std::string_view refusal =
    "Permission required: this action needs the user's approval, and a noninteractive run can't ask. Tell "
    "the "
    "user to run it with --full-access, or go on without it.";

// LATER: engine/permissions decides, with the user's rules and the safety review.
bool mayRun(const ToolContext& context, const ToolCall& call) {
  if (context.permissionMode == PermissionMode::fullAccess) return true;
  const ToolDef* tool = ToolDef::find(context.tools, call.name);
  return !tool || !tool->needsReview;
}

}  // namespace

struct AskTools::State {
  const LoadedSettings& settings;
  ReadRegistry reads;
  ShellSessionRegistry shellSessions;
  std::vector<ToolDef> tools{toolRows::readFile,  toolRows::editFile,  toolRows::writeFile,
                             toolRows::globFiles, toolRows::grepFiles, toolRows::folderTree,
                             toolRows::shell()};
  std::optional<LocalRun> run;
};

AskTools::AskTools(const LoadedSettings& settings, const std::string& sessionId, LocalOutput output)
    : state_(new State{settings}) {
  ToolContext context;
  context.sessionId = sessionId;
  context.workspaceRoot = settings.workspace;
  context.tools = state_->tools;
  context.limits.resultBytes = static_cast<std::uint32_t>(settings.maxToolResultBytes);
  context.permissionMode = settings.permissionMode;
  context.reads = &state_->reads;
  context.shellSessions = &state_->shellSessions;
  state_->run.emplace(std::move(context), std::move(output));
}

AskTools::~AskTools() = default;

void AskTools::fill(TurnHost& host, const CancelToken& cancel) {
  host.tools = state_->tools;
  host.permissionMode = [this] { return state_->settings.permissionMode; };
  host.describeCall = [this](const ToolCall& call) { return tools::describeCall(state_->tools, call); };
  host.executeTool = [this, cancel](const ToolCall& call, const ToolPermit&) {
    return execute(call, cancel);
  };
}

Result<ToolRunResult> AskTools::execute(const ToolCall& call, const CancelToken& cancel) {
  ToolContext context = state_->run->contextFor(call, {.cancel = cancel});
  if (!mayRun(context, call))
    return ToolRunResult{.output = ToolOutput::failure(std::string(refusal)), .ran = false};
  return tools::dispatchCall(context, call, {.withoutApproval = true});
}

}  // namespace tarv
