// Who carries out the calls of the subagent tool, and how they are answered: one line of JSON, for the model.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "engine/conversation/tool_output.h"
#include "engine/tools/subagent_request.h"

namespace tarv {

struct ToolContext;

// A run without one has no subagents. Several calls may come at once.
class SubagentService {
 public:
  virtual ~SubagentService() = default;
  // Refusals are answers. Errors: Cancelled.
  virtual Result<ToolOutput> run(const SubagentRequest& request, const ToolContext& call) = 0;
};

namespace agentsTool {

struct Answer {
  enum class Delivery : std::uint8_t { none, queued, applied, notApplied };
  std::string text;
  std::string_view errorCode = {};  // of a refusal
  Delivery delivery = Delivery::none;
  std::vector<std::string> subagents = {};  // that it is about
};
ToolOutput write(const Answer& answer);

inline ToolOutput refusal(std::string_view code, std::string text) {
  return write({.text = std::move(text), .errorCode = code});
}

}  // namespace agentsTool
}  // namespace tarv
