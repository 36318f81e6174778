// What grep_files and glob_files have in common.
#pragma once

#include "engine/tools/arguments.h"
#include "engine/tools/tool_paths.h"

namespace tarv::tools {

// The folder or file to search from: the workspace when it is absent or empty.
inline std::string searchPath(Arguments& arguments) {
  std::string path = arguments.optionalText("path").value_or("");
  return path.empty() ? "." : path;
}

// "{failure}{path} ({ErrorName})", or the system's refusal.
inline ToolOutput searchFailure(ToolContext& context, std::string_view tool, std::string_view failure,
                                std::string_view path, Error error) {
  if (toolPaths::isAccessDenied(error)) return toolPaths::accessDenied(tool, path, error);
  std::string pattern(failure);
  pattern.append("{} (").append(errorName(error)).append(")");
  return toolPaths::failure(context, TwoFormText::naming(pattern, path));
}

}  // namespace tarv::tools
