// Carries out the calls of the subagent tool.
#pragma once

#include <functional>

#include "engine/agent/subagents/runtime.h"
#include "engine/tools/subagent_service.h"

namespace tarv {

// What a new subagent works with: the agent's own choice but for what the call names. A refusal is for the
// model.
using ChooseModel = std::function<std::expected<SubagentChoice, ToolOutput>(const SubagentRequest& request)>;

// The images of the agent's conversation that a text names: "[Image #3]".
using FindImages = std::function<std::vector<ImageEntry>(std::string_view text)>;

class SubagentActions final : public SubagentService {
 public:
  SubagentActions(AgentRuntime& lead, ChooseModel choose, FindImages findImages)
      : lead_(lead), choose_(std::move(choose)), findImages_(std::move(findImages)) {}

  Result<ToolOutput> run(const SubagentRequest& request, const ToolContext& call) override;

 private:
  ToolOutput message(const SubagentRequest& request, const ToolContext& call);
  Result<ToolOutput> wait(const ToolContext& call);
  ToolOutput status(const std::string& agent) const;
  ToolOutput stop(const std::string& agent);
  ToolOutput close(const SubagentRequest& request);
  ToolOutput answerRequest(const SubagentRequest& request);

  std::string openList() const;
  ToolOutput unknown(std::string_view agent) const;
  std::string idleList(std::string_view besides) const;

  AgentRuntime& lead_;
  const ChooseModel choose_;
  const FindImages findImages_;
};

}  // namespace tarv
