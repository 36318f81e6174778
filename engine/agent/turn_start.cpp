#include "engine/agent/turn_driver.h"
#include "engine/base/clock.h"
#include "engine/conversation/history_messages.h"

namespace tarv::agent {
namespace {

ModelCapabilities capabilitiesOf(const TurnHost& host, const TurnOptions& options) {
  if (host.modelInfo) {
    if (auto known = host.modelInfo(options.model.model, false)) return std::move(*known);
  }
  return options.provider->capabilities(options.model.model);
}

}  // namespace

TurnResult startTurn(TurnHost& host, const TurnOptions& options, TurnRequest request) {
  TurnState turn{.host = host,
                 .options = options,
                 .id = request.id,
                 .cancel = std::move(request.cancel),
                 .signals = request.signals,
                 .capabilities = capabilitiesOf(host, options),
                 .credential = options.credential,
                 .startedAtMs = clock::nowMs()};
  for (const std::string& text : options.instructions) {
    if (!text.empty()) turn.instructions.push_back({.role = Role::system, .text = text});
  }
  history::appendFrameMessages(turn.messages, request.history);
  turn.messages.push_back({.role = Role::user,
                           .origin = MessageOrigin::turnPrompt,
                           .text = request.prompt.text,
                           .images = request.prompt.images});
  turn.record.turnId = request.id;
  turn.record.user = std::move(request.prompt);
  turn.record.authority.model = options.model;
  return turn::finishTurn(turn, TurnDriver(turn).run());
}

}  // namespace tarv::agent
