// How the calls of a session are told, whichever tools its next turn may have.
#pragma once

#include "engine/acp/server.h"
#include "engine/acp/updates/tool_view.h"

namespace tarv::acp {

// `tools`: those that it has now, if that is known.
ToolViewer::Setup toolSetup(const AcpServer& server, std::span<const ToolDef> tools = {});

}  // namespace tarv::acp
