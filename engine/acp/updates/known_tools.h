// How the calls of a session are told, whichever tools its next turn may have.
#pragma once

#include "engine/acp/server.h"
#include "engine/acp/updates/tool_view.h"

namespace tarv::acp {

ToolViewer::Setup toolSetup(const AcpServer& server);

}  // namespace tarv::acp
