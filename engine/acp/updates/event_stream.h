// Tells the client of every step of a run, as `libtarv/hook` notifications that nobody answers. A client asks
// for them when it opens a session.
#pragma once

#include "engine/acp/rpc.h"
#include "engine/acp/updates/event_data.h"
#include "engine/conversation/question.h"

namespace tarv {

class EventStream final : public RunObserver {
 public:
  struct Run {
    std::string sessionId;
    std::string rootSessionId;    // of the agent that the user speaks to
    std::string parentSessionId;  // of a subagent; empty: it has none
    std::string turnId;           // the client's name for it; may be empty
    std::string workId;           // of a subagent
    bool captures = false;        // also texts
  };
  EventStream(RpcOutput& output, Run run);

  void turnStarted(bool resumed, std::string_view input) override;
  void turnEnded(const TurnResult& turn) override;
  void stepStarted(std::uint64_t step) override;
  void stepEnded() override;
  void onModelCall(const ModelCallEvent& event) override;
  void permissionAsked(const ToolCall& call) override;
  void permissionDecided(const ToolCall& call, const Result<PermissionDecision>& decision) override;
  void toolStarted(const ToolCall& call) override;
  void toolEnded(const ToolCall& call, const ToolRunResult& run, bool cancelled) override;
  void resultGiven(const ToolCall& call, const ToolResult& result) override;
  std::uint64_t serverAsked(std::string_view callId, std::string_view server, std::string_view tool,
                            std::string_view transport) override;
  void requestSent(std::uint64_t operation, std::uint64_t request) override;
  void serverAnswered(std::uint64_t operation, std::string_view status) override;
  void delegated(const Delegation& work) override;
  std::unique_ptr<RunObserver> forSubagent(std::string sessionId, std::string workId) override;

  // While the user is asked something.
  struct Wait {
    std::string_view kind;  // "approval", "question", "mcp_form", "mcp_url"
    std::string_view callId;
    std::string_view prompt;
    std::span<const AskQuestion> questions = {};
    std::string_view server = {};                // an MCP server's question
    std::optional<std::string> schemaJson = {};  // of its form
  };
  std::uint64_t waitStarted(const Wait& wait);
  // "accepted", "denied", "cancelled", "failed"
  void waitEnded(std::uint64_t id, std::string_view outcome, std::span<const std::string> answers = {});

 private:
  void send(std::string_view type, const std::function<void(acp::EventData&)>& tell);

  RpcOutput& output_;
  const Run run_;
  const std::string execution_;
  std::atomic<std::uint64_t> step_ = 0;
  std::atomic<std::uint64_t> operations_ = 0;
};

}  // namespace tarv
