/*
 * Builds what a tool viewer needs from the session; without given tools, the host's rows come
 * first, then the built-in ones.
 */
#include "engine/acp/updates/known_tools.h"

#include "engine/run/run_tools.h"

namespace tarv::acp {

ToolViewer::Setup toolSetup(const AcpServer& server, std::span<const ToolDef> tools) {
  std::shared_ptr<std::vector<ToolDef>> known;
  if (tools.empty()) {
    // `tools` will point into this vector, so the setup carries `known` to keep it alive.
    known = std::make_shared<std::vector<ToolDef>>(server.hostTools.rows());
    std::ranges::copy(allBuiltInTools(), std::back_inserter(*known));
    tools = *known;
  }
  const AcpSession& session = *server.session;
  return {.tools = tools,
          .workspace = session.settings.workspace,
          .identity = [&session](std::string_view name) { return session.toolIdentities.find(name); },
          .ownTools = known};
}

}  // namespace tarv::acp
