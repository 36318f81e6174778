#include "engine/acp/updates/known_tools.h"

#include "engine/shell/rows.h"
#include "engine/tools/rows.h"

namespace tarv::acp {

ToolViewer::Setup toolSetup(const AcpServer& server) {
  static const std::vector<ToolDef> tools{toolRows::readFile,  toolRows::editFile,      toolRows::writeFile,
                                          toolRows::globFiles, toolRows::grepFiles,     toolRows::folderTree,
                                          shell::toolRow(),    toolRows::readToolResult};
  return {.tools = tools, .workspace = server.session->settings.workspace};
}

}  // namespace tarv::acp
