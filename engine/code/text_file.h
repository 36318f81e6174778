// Whole text files of the workspace, for tools that need all of the content.
#pragma once

#include "engine/conversation/tool_context.h"

namespace tarv::code_tools {

struct TextFile {
  std::string path;     // as it is shown: relative to the workspace
  std::string content;  // valid UTF-8
};

// Or the failure for the model: 4 MiB are the most.
std::expected<TextFile, ToolOutput> readTextFile(ToolContext& context, std::string_view tool,
                                                 std::string_view path);

}  // namespace tarv::code_tools
