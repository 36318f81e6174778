/*
 * Compacts a conversation by building the state of a turn without running one: the history is read
 * into it, the instructions are set, and ModelCaller does the summing up. What comes back is the
 * token usage.
 */
#include "engine/agent/turn/compact_session.h"

#include "engine/agent/model/model_caller.h"
#include "engine/agent/model/provider_memory.h"
#include "engine/agent/turn/turn_history.h"
#include "engine/base/system/clock.h"
#include "engine/compaction/toolbox_menu.h"

namespace tarv {

Result<TokenUsage> turn::compactSession(TurnHost& host, const TurnOptions& options, TurnRequest request) {
  ProviderMemory ownMemory;
  // Without a memory from the request, one that lasts just for this call stands in.
  ProviderMemory& memory = request.memory ? *request.memory : ownMemory;
  memory.use(base::callKey(options.model.provider, options.model.model));
  const std::string& model = options.model.model;
  TurnState turn{
      .host = host,
      .options = options,
      .id = request.id,
      .cancel = std::move(request.cancel),
      .signals = nullptr,
      .memory = memory,
      .capabilities = host.facts.modelInfo(model, true).value_or(options.provider->capabilities(model)),
      .context = ContextUpdates(request.history),
      .credential = options.credential,
      .history = request.history,
      .startedAtMs = clock::nowMs()};
  TRY(readHistory(turn, request.history, false, false));
  if (turn.messages.empty()) return fail(Error::NothingToCompact);
  const auto menu = compaction::restoreMenu(request.history);
  // A menu found in the history goes into the instructions; without one the text is empty.
  setInstructions(turn, menu ? menu->menu.text : "");
  const Result<> compacted = ModelCaller(turn).compact();
  if (!compacted) return fail(compacted.error());
  // Reset only after success; a failed compaction returns above and does not get here.
  memory.compactFrom = 0;
  return turn.usage;
}

}  // namespace tarv
