// Paths in a tool's arguments and in its answers.
#pragma once

#include <string>
#include <string_view>

#include "engine/conversation/tool_context.h"
#include "engine/conversation/two_form_text.h"

namespace tarv::toolPaths {

// The absolute real path of a file or folder to read; "~" and absolute paths may lead out of the workspace.
Result<std::string> resolveAnywhere(const ToolContext& context, std::string_view path);

// The same for tools that read only inside the workspace; blank means its root. Or the failure for the model.
std::expected<std::string, ToolOutput> resolve(ToolContext& context, std::string_view tool,
                                               std::string_view path);

// Relative to the workspace ("." for its root), or as it is when it lies elsewhere.
std::string displayPath(std::string_view workspace, std::string_view path);

// A failure in its two forms: the user's goes into the context.
ToolOutput failure(ToolContext& context, TwoFormText text);

bool isAccessDenied(Error error);
ToolOutput accessDenied(std::string_view tool, std::string_view path, Error error);

}  // namespace tarv::toolPaths
