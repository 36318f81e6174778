// What an agent can ask of its subagents, checked before anybody acts on it.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "engine/base/error.h"
#include "engine/conversation/subagent.h"

namespace tarv {

enum class SubagentAction : std::uint8_t { message, wait, status, stop, close, approve, deny };

struct SubagentRequest {
  SubagentAction action = SubagentAction::message;
  std::string agent;                // "parent" for the agent that started this one; may be empty
  std::vector<std::string> agents;  // of close
  std::optional<std::string> note;  // of deny

  // Of a message.
  std::string message;
  std::optional<std::string> instructions;
  std::optional<std::string> report;  // a word of parseReportCadence
  std::optional<std::string> model;
  std::optional<std::string> effort;  // a text of base::parseAutoOrName
  std::optional<std::string> profile;

  bool operator==(const SubagentRequest&) const = default;
};

namespace tools {

// InvalidAgent for what is no agent's name, InvalidParentTarget for "parent".
Result<> checkAgentName(std::string_view name);

// Drops what the action doesn't use and names that stand twice. Errors: InvalidAgent, InvalidParentTarget,
// EmptyAgentList, TooManyAgents, InvalidParentMessage, InvalidInstructions, InvalidMessage, InvalidReport,
// InvalidModel, InvalidEffort, InvalidProfile.
Result<SubagentRequest> buildRequest(SubagentRequest request);

}  // namespace tools
}  // namespace tarv
