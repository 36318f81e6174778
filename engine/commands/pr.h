// `tarv pr` and `tarv issue`: a model drafts the text of a pull request or an issue, and `gh` publishes it.
#pragma once

#include "engine/commands/command.h"

namespace tarv {

Result<int> runPr(const CommandCall& call);
Result<int> runIssue(const CommandCall& call);

}  // namespace tarv
