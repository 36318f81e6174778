// What a run of an agent has for all its turns, and the loop that waits for its subagents between them.
#pragma once

#include <functional>
#include <unordered_set>

#include "engine/agent/subagents/registry.h"
#include "engine/agent/turn/turn.h"

namespace tarv {

// The notices that a run shows only once. Any thread may use it.
class SeenNotices {
 public:
  // False for a text that was here before.
  bool markNoticeSeen(std::string_view text);

 private:
  std::mutex mutex_;
  std::unordered_set<std::uint64_t> hashes_;
};

struct AgentRuntime {
  // `run` cancels all that the agent does. The rest is for its registry.
  explicit AgentRuntime(CancelToken run = {}, std::string name = {},
                        sessions::SessionTreeStore* tree = nullptr)
      : worker(std::move(run)), registry(std::move(name), tree) {}

  SeenNotices notices;
  AgentWorker worker;
  AgentRegistry registry;  // last: until they have ended, its subagents use the rest
};

enum class RunEvent : std::uint8_t {
  work,      // for another turn
  idle,      // nothing to do, and nobody to wait for
  stop,      // cancelled or closed
  requests,  // every subagent with work waits for the agent's permission
};

namespace subagents {

bool isIdle(const AgentRuntime& runtime);

// Between turns: waits until the agent has something to do.
RunEvent nextRuntimeEvent(AgentRuntime& runtime, const CancelToken& stop);

// A run that nobody can speak to once it has begun: a turn for the prompt, then one for each message of a
// subagent, until all of them have ended. Their requests are refused. `runTurn` answers whether the run is to
// go on.
void runToEnd(AgentRuntime& runtime, UserInput prompt, const CancelToken& stop,
              const std::function<bool(TurnRequest)>& runTurn);

}  // namespace subagents
}  // namespace tarv
