// What the client wants of a session that it opens.
#pragma once

#include "engine/acp/server.h"
#include "engine/mcp/config/file.h"

namespace tarv::acp {

struct SessionParams {
  std::string folder;         // to work in: absolute, without links
  bool folderChosen = false;  // by the client; else a stored session keeps its own
  std::string missingFolder;  // that the client named, but that is gone
  std::string instructions;   // for the model; may be empty
  McpConfig mcp;              // servers of its own
  EventStreaming streams = EventStreaming::off;
};

// `forNew`: of session/new, which also takes instructions, and whose folder must exist.
std::expected<SessionParams, RpcError> readSessionParams(const AcpServer& server, const json::Value& params,
                                                         bool forNew);

}  // namespace tarv::acp
