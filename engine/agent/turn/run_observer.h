// Watches a run from outside: its steps, its model calls, its tool calls. Nothing that a watcher does changes
// the run.
#pragma once

#include <memory>

#include "engine/agent/turn/turn.h"
#include "engine/conversation/tool_output.h"
#include "engine/permissions/decision.h"

namespace tarv {

struct Delegation;

// Several calls may come at once, each on a thread of its own.
class RunObserver : public ModelCallObserver {
 public:
  virtual void turnStarted(bool resumed, std::string_view input) = 0;
  virtual void turnEnded(const TurnResult& turn) = 0;
  virtual void stepStarted(std::uint64_t step) = 0;
  virtual void stepEnded() = 0;

  virtual void permissionAsked(const ToolCall& call) = 0;
  virtual void permissionDecided(const ToolCall& call, const Result<PermissionDecision>& decision) = 0;
  virtual void toolStarted(const ToolCall& call) = 0;
  virtual void toolEnded(const ToolCall& call, const ToolRunResult& run, bool cancelled) = 0;
  virtual void resultGiven(const ToolCall& call, const ToolResult& result) = 0;

  // Around a call of an MCP server's tool. The answer names the operation; it may take several requests.
  virtual std::uint64_t serverAsked(std::string_view callId, std::string_view server, std::string_view tool,
                                    std::string_view transport) = 0;
  virtual void requestSent(std::uint64_t operation, std::uint64_t request) = 0;
  // "success", "failure", "cancelled"
  virtual void serverAnswered(std::uint64_t operation, std::string_view status) = 0;

  virtual void delegated(const Delegation& work) = 0;
  // For one piece of a subagent's work.
  virtual std::unique_ptr<RunObserver> forSubagent(std::string sessionId, std::string workId) = 0;
};

}  // namespace tarv
