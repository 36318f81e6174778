#include "engine/agent/turn_driver.h"
#include "engine/conversation/history_messages.h"

namespace tarv::agent {

TurnResult startTurn(TurnHost& host, const TurnOptions& options, TurnRequest request) {
  TurnState state{.host = host,
                  .options = options,
                  .id = request.id,
                  .cancel = std::move(request.cancel),
                  .credential = options.credential};
  history::appendFrameMessages(state.messages, request.history);
  state.messages.push_back({.role = Role::user,
                            .origin = MessageOrigin::turnPrompt,
                            .text = request.prompt.text,
                            .images = request.prompt.images});
  state.record.turnId = request.id;
  state.record.user = std::move(request.prompt);
  state.record.authority.model = options.model;
  return turn::finishTurn(state, TurnDriver(state).run());
}

}  // namespace tarv::agent
