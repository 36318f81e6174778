// The tools' functions. Each answers the text for the model, also when something went wrong.
#pragma once

#include "src/tools/desktop_tools.h"

namespace tarv::app_tools {

std::string folio_tool(const ToolCall& call);
std::string memory_tool(const ToolCall& call);
// The same for the command line, which tells failures apart.
Outcome<std::string> memory_manage(const ToolCall& call);
std::string document_tool(const ToolCall& call);
// Asks other models of the user's for their opinion, each in a run of its own.
std::string team_tool(const ToolCall& call);

}  // namespace tarv::app_tools
