// Shell calls that are almost right, put right before anybody judges them.
#pragma once

#include <optional>
#include <string>

#include "engine/base/json/json.h"
#include "engine/conversation/tool_def.h"

namespace tarv::shell {

// Puts right what can be: a folder or a time limit under another name, a command as a list of words, a missing
// action. Answers a member that it changed.
std::optional<std::string> repairArguments(json::Value& arguments);

// The action that a call without one must mean; empty when it could be several.
std::string_view inferAction(const json::Value& arguments);

// The fields that the call's action does not take.
void findProblems(const json::Value& arguments, std::vector<ArgumentProblem>& problems);

bool accepts(ToolContext& context, std::string_view arguments);

}  // namespace tarv::shell
