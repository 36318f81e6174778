#include "engine/tools/toolbox_host.h"

#include "engine/tools/toolbox.h"

namespace tarv {
namespace {

bool isMcpName(std::string_view name) {
  return name.starts_with("mcp_");
}

bool holds(const std::vector<std::string>& names, std::string_view name) {
  return std::ranges::find(names, name) != names.end();
}

}  // namespace

Result<TwoFormText> ToolboxHost::run(std::string_view name, const ToolContext& context) const {
  if (name == "toolbox") return TwoFormText{"toolbox can't run toolbox.", {}};
  if (const ToolDef* tool = ToolDef::find(contents_.tools, name)) {
    if (tool->kind == ToolKind::hostTool) return toolbox::hostToolMessage(name);
    return TwoFormText::naming("{} didn't run: toolbox runs a tool only as part of the agent's turn.", name);
  }
  if (!isMcpName(name) && holds(contents_.hostTools, name)) return toolbox::hostToolMessage(name);
  if (contents_.mcp) {
    if (auto found = TRY(contents_.mcp->find(name, context))) {
      if (!found->answer.empty()) return TwoFormText{std::move(found->answer), {}};
      return TwoFormText::naming("{} is available now; run it again with toolbox.", name);
    }
    if (isMcpName(name) && contents_.mcp->changedSince(name)) return toolbox::staleServersMessage(name);
  }
  return toolbox::notFoundMessage(name);
}

Result<std::optional<ToolboxHost::Opened>> ToolboxHost::open(std::string_view name,
                                                             const ToolContext& context) const {
  if (name == "toolbox") return std::nullopt;
  if (const ToolDef* tool = ToolDef::find(contents_.tools, name)) {
    if (!tool->builtIn || !holds(contents_.menu, name)) return std::nullopt;
    Opened opened;
    json::JsonWriter out(opened.text.text);
    toolSchema::writeFunctionSchema(out, *tool->text);
    return opened;
  }
  if (!contents_.mcp) return std::nullopt;
  if (auto found = TRY(contents_.mcp->find(name, context))) {
    if (!found->answer.empty()) return Opened{{std::move(found->answer), {}}, true};
    if (!contents_.mcp->mayOpen(name)) return std::nullopt;
    return Opened{{std::move(found->definition), {}}};
  }
  if (isMcpName(name) && contents_.mcp->changedSince(name))
    return Opened{toolbox::staleServersMessage(name), true};
  return std::nullopt;
}

}  // namespace tarv
