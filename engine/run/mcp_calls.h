// Answers `tarv mcp call`, by which a command that the agent runs uses the session's MCP tools.
#pragma once

#include "engine/mcp/call_socket/host.h"
#include "engine/permissions/decision.h"
#include "engine/run/run_mcp.h"

namespace tarv {

class McpCalls {
 public:
  // Whether a call may run. May wait for the user.
  using Judge = std::function<Result<PermissionDecision>(const ToolCall& call)>;
  // All lent.
  McpCalls(RunMcp& mcp, std::span<const ToolDef> tools, Judge judge);

  // The variables that let one command in, for as long as they are held; null when there can't be any.
  std::shared_ptr<const env::Map> admit();

 private:
  mcp_call::Reply answer(const mcp_call::Request& request, const CancelToken& cancel);
  mcp_call::Reply list(const mcp_call::Request& request, const CancelToken& cancel);
  mcp_call::Reply describe(std::string_view name, const CancelToken& cancel);
  mcp_call::Reply call(const mcp_call::Request& request, const CancelToken& cancel);

  RunMcp& mcp_;
  const std::span<const ToolDef> tools_;
  const Judge judge_;
  std::atomic<std::uint64_t> lastCall_ = 0;
  mcp_call::Host host_;  // last: its threads use the rest
};

}  // namespace tarv
