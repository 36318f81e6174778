/*
 * Builds the request for a turn's next step from the turn's state and options, and leaves the
 * state as it is. The conversation, the credential and the cancel token come from the state, the
 * tools from its host, and the rest from the options; the callback for streamed events is left for
 * callModel to set.
 */
#include "engine/agent/request.h"

namespace tarv::turn {
namespace {

std::vector<ToolDeclaration> declarations(std::span<const ToolDef> tools) {
  std::vector<ToolDeclaration> declared;
  declared.reserve(tools.size());
  for (const ToolDef& tool : tools) {
    declared.push_back({.name = std::string(tool.name()),
                        .description = std::string(tool.text->description),
                        .schema = tool.text->parameters});
  }
  return declared;
}

}  // namespace

ModelCallRequest assembleRequest(const TurnState& state) {
  const TurnOptions& options = state.options;
  ModelCallRequest request;
  request.model = options.model;
  for (const std::string& text : options.instructions) {
    if (!text.empty()) request.instructions.push_back({.role = Role::system, .text = text});
  }
  request.messages = state.messages;
  request.tools = declarations(state.host.tools);
  request.credential = state.credential;
  request.hostManaged = options.hostManagedCredential;
  request.control.cancel = state.cancel;
  request.sessionId = options.sessionId;
  // steps is still the count before this request, so with steps at 0 the trace says step 1.
  request.trace = {.turn = state.id, .step = state.steps + 1};
  request.subagent = options.subagent;
  return request;
}

}  // namespace tarv::turn
