/*
 * Resolves what a call works on to a real path, checks later that this is still the same, and
 * holds calls back until the model has read the rules of the folders concerned. targetsOf is the
 * base: its earlier answer is kept in call.targets, targetProblem compares a new answer with it,
 * and loadRules looks up rules by it. Calls are held back by giving them an answer before they
 * run.
 */
#include "engine/agent/calls/call_targets.h"

#include <fmt/format.h>

#include "engine/base/files/paths.h"
#include "engine/base/system/env.h"
#include "engine/base/text/text.h"
#include "engine/conversation/tool_arguments.h"
#include "engine/tools/tool_paths.h"

namespace tarv {

std::vector<CallTarget> toolCalls::targetsOf(const PlannedCall& call, std::string_view workspace) {
  if (!call.tool || call.answer || workspace.empty()) return {};
  const SubjectKind kind = call.tool->subjectKind;
  const bool command = call.tool->kind == ToolKind::command;
  // The range test leans on the order in which SubjectKind declares its values: a new kind placed
  // between readPath and editPath would count as a path.
  if (!command && (kind < SubjectKind::readPath || kind > SubjectKind::editPath)) return {};
  const auto arguments = conversation::readArguments(call.runs.arguments);
  if (!arguments) return {};

  const std::string_view named = text::trim(json::textMember(*arguments, command ? "cwd" : "path"));
  const bool folder = command || kind == SubjectKind::searchRoot;
  // Without a name, a command or a search works on the workspace itself, resolved as "."; a file
  // tool has no target then.
  if (named.empty() && !folder) return {};
  auto real = fs::resolveToolPath(workspace, named.empty() ? "." : named, env::homeDir(), true);
  if (!real) return {};
  return {{.path = std::move(*real), .isFolder = folder}};
}

std::string_view toolCalls::targetProblem(const PlannedCall& call, std::string_view workspace) {
  if (call.targets.empty()) return {};
  const auto now = targetsOf(call, workspace);
  if (now == call.targets) return {};
  if (now.empty()) {
    return "Not executed: the target of this call was deleted or can no longer be resolved after this step "
           "was prepared. Reissue the call if you still want to run it.";
  }
  // call.tool can't be null here: targetsOf gives nothing for a call without a tool, and that case
  // has returned above.
  const bool changesFile = call.tool->kind == ToolKind::write || call.tool->kind == ToolKind::edit;
  return changesFile ? "Not executed: the file target of this mutation changed after this step was prepared. "
                       "Reissue the call to prepare and run it on the current target."
                     : "Not executed: the target of this call changed after this step was prepared. Reissue "
                       "the call to run it on the current target.";
}

namespace {

bool onlyReads(const PlannedCall& call) {
  return call.tool && (call.tool->subjectKind == SubjectKind::readPath ||
                       call.tool->subjectKind == SubjectKind::searchRoot);
}

}  // namespace

std::vector<ContextNote> toolCalls::loadRules(std::vector<PlannedCall>& calls, const TurnHost& host) {
  std::vector<ContextNote> notes;
  // Grows over the whole batch. Rules found for the first call also put off a later one beneath
  // the same folder, even if projectRules has nothing new to say for it.
  std::vector<std::string> files;
  bool waits = false;
  for (PlannedCall& call : calls) {
    // It may build on the call that was put off, as a commit does on a change.
    if (waits && call.tool && !call.answer && !call.call.providerExecuted && !onlyReads(call)) {
      call.answer = CallOutcome::notRun(
          "Not executed: a call before this one waits until you have read new project instructions. Reissue "
          "it after that one, if it is still appropriate.",
          ToolOutcome::deferred);
      call.answer->run.displayText = "Waiting for the call before";
      continue;
    }
    // Reads get this far even while an earlier call waits, and are put off only for rules of their
    // own folders.
    if (call.targets.empty()) continue;
    FoundRules rules = host.tools.projectRules(call.targets);
    for (const std::string& notice : rules.notices) {
      host.view.notice(notice, NoticeLevel::warning, false);
    }
    std::ranges::move(rules.notes, std::back_inserter(notes));
    std::ranges::move(rules.files, std::back_inserter(files));

    std::vector<std::string> unread;
    // A rule file holds for its folder and all beneath: one in /w/a concerns the target
    // /w/a/b/x.cpp, but not /w/c/x.cpp.
    for (const std::string& file : files) {
      const std::string_view folder = paths::parent(file).value_or("/");
      if (std::ranges::any_of(call.targets, [&](const CallTarget& target) {
            return paths::containsPath(folder, target.path);
          }))
        unread.push_back(toolPaths::displayPath(host.tools.workspace(), file));
    }
    if (unread.empty()) continue;
    CallOutcome putOff = CallOutcome::notRun(
        "Scoped project instructions were added before execution. Review them and reissue this tool call if "
        "it is still appropriate.",
        ToolOutcome::deferred);
    putOff.run.displayText =
        fmt::format("Reading project instructions before continuing: {}", fmt::join(unread, ", "));
    call.answer = std::move(putOff);
    waits = true;
  }
  return notes;
}

}  // namespace tarv
