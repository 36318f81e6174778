// The tools that the client offers to the model and carries out itself.
#pragma once

#include <memory>

#include "engine/base/error.h"
#include "engine/conversation/tool_def.h"

namespace tarv {

class HostTools {
 public:
  // As `initialize` declares them; null: there are none. Errors: InvalidHostTool, InvalidHostToolName,
  // DuplicateHostToolName, UnsupportedProviderTool, HostToolDescriptionTooLarge, HostToolSchemaTooLarge.
  static Result<HostTools> read(const json::Value* declarations);

  bool empty() const { return tools_.empty(); }
  // For the table of a run. Lent: valid as long as this lives.
  std::vector<ToolDef> rows() const;
  // What it takes; null for a tool that is not the client's.
  const json::Value* schemaOf(std::string_view name) const;

 private:
  struct Tool {
    std::string name;
    std::string description;
    json::Value schema;
    std::string commandAction;
    ToolText text;
    ToolDef row;
  };
  static Result<std::unique_ptr<Tool>> readTool(const json::Value& declaration);

  std::vector<std::unique_ptr<const Tool>> tools_;
};

}  // namespace tarv
