// What a tool call is about, in the words that rules, grants and prompts compare.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "engine/conversation/tool.h"
#include "engine/conversation/tool_def.h"
#include "engine/permissions/rules.h"
#include "engine/shell/shell_request.h"

namespace tarv::permissions {

struct CallSubject {
  RuleSubject rule;
  bool readable = true;  // false: arguments that the tool itself will refuse, and explain
  std::string grant;  // the pattern of a grant for exactly this; empty: it can't be granted beyond this call
  std::optional<shell::ShellRequest> shell;  // of a shell call
  std::string command;                       // of a call that starts one
  std::string folder;                        // where that runs
};

// `tool` may be null: an MCP tool. InvalidToolArguments: an address that no rule could name.
Result<CallSubject> describeSubject(const ToolCall& call, const ToolDef* tool, std::string_view workspace);

// The text with its length in front, so that joined texts can't be taken for others.
void writeFramedField(std::string& out, std::string_view text);

}  // namespace tarv::permissions
