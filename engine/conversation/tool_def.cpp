/*
 * Finds a tool's row by linear search; the pointer leads into the caller's table.
 */
#include "engine/conversation/tool_def.h"

namespace tarv {

const ToolDef* ToolDef::find(std::span<const ToolDef> tools, std::string_view name) {
  auto found = std::ranges::find(tools, name, &ToolDef::name);
  return found == tools.end() ? nullptr : &*found;
}

}  // namespace tarv
