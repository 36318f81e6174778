#include "engine/acp/updates/known_tools.h"

#include "engine/shell/rows.h"
#include "engine/tools/rows.h"

namespace tarv::acp {

ToolViewer::Setup toolSetup(const AcpServer& server, std::span<const ToolDef> tools) {
  static const std::vector<ToolDef> builtIn{
      toolRows::readFile,  toolRows::editFile,   toolRows::writeFile, toolRows::globFiles,
      toolRows::grepFiles, toolRows::folderTree, shell::toolRow(),    toolRows::readToolResult};
  const AcpSession& session = *server.session;
  return {.tools = tools.empty() ? builtIn : tools,
          .workspace = session.settings.workspace,
          .identity = [&session](std::string_view name) { return session.toolIdentities.find(name); }};
}

}  // namespace tarv::acp
