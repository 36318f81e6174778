// Answers `tarv mcp call`, by which a command that the agent runs uses the session's MCP tools.
#pragma once

#include "engine/mcp/call_socket/host.h"
#include "engine/permissions/decision.h"
#include "engine/run/run_mcp.h"

namespace tarv {

class McpCalls {
 public:
  struct Session {
    // Whether a call may run. May wait for the user; Closed: nobody came who could be asked.
    std::function<Result<PermissionDecision>(const ToolCall& call)> judge;
    std::function<void(const ToolCall& call, bool failed)> ended;  // also of a call that was not allowed
  };
  // All lent.
  McpCalls(RunMcp& mcp, std::span<const ToolDef> tools, Session session);

  // The variables that let one command in, for as long as they are held; null when there can't be any.
  std::shared_ptr<const env::Map> admit();
  // Ends the calls that run. Before those go who judge them.
  void close() { host_.close(); }
  // Ends what a call waits for; nothing when it is none of a command's.
  std::optional<CancelToken> cancelOf(std::string_view callId) const;

 private:
  mcp_call::Reply answer(const mcp_call::Request& request, const CancelToken& cancel);
  mcp_call::Reply list(const mcp_call::Request& request, const CancelToken& cancel);
  mcp_call::Reply describe(std::string_view name, const CancelToken& cancel);
  mcp_call::Reply missing(std::string_view name) const;
  mcp_call::Reply call(const mcp_call::Request& request, const CancelToken& cancel);
  mcp_call::Reply run(const McpManager::Found& tool, const ToolCall& call, const CancelToken& cancel);

  RunMcp& mcp_;
  const std::span<const ToolDef> tools_;
  const Session session_;
  mutable std::mutex mutex_;  // guards the next two
  std::uint64_t lastCall_ = 0;
  std::map<std::string, CancelToken, std::less<>> running_;
  mcp_call::Host host_;  // last: its threads use the rest
};

}  // namespace tarv
