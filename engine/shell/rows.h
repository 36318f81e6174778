// The rows that this folder hands to the tool table.
#pragma once

#include "engine/conversation/tool_def.h"
#include "engine/conversation/tool_texts.h"
#include "engine/shell/shell_repair.h"
#include "engine/shell/shell_tool.h"

namespace tarv::shell {

// Its text depends on what the run can give: a terminal for commands, a remote runner.
inline ToolDef toolRow(bool terminal = false, bool remoteRunner = false) {
  return {
      .text = &toolTexts::shell(terminal, remoteRunner),
      .subjectLabel = "shell request",
      .present = "Running",
      .past = "Ran",
      .kind = ToolKind::command,
      .activity = ToolActivity::command,
      .summaryField = SummaryField::action,
      .needsReview = true,
      .commandAction = "run",
      .parse = tarv::shell::parseShellCall,
      .describe = tarv::shell::describeShellCall,
      .accepts = tarv::shell::accepts,
      .findProblems = tarv::shell::findProblems,
      .repair = tarv::shell::repairArguments,
      .inferAction = tarv::shell::inferAction,
  };
}

}  // namespace tarv::shell
