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
  // `run` cancels all that the agent does.
  explicit AgentRuntime(CancelToken run = {}) : worker(std::move(run)) {}

  // Whether anybody but the subagents may still have something to say. Empty: nobody.
  std::function<bool()> awaits;

  SeenNotices notices;
  AgentWorker worker;
  AgentRegistry registry{worker};  // last: until they have ended, its subagents use the rest
};

enum class RunEvent : std::uint8_t {
  work,      // for another turn
  idle,      // nothing to do, and nobody to wait for
  stop,      // cancelled or closed
  requests,  // every subagent with work waits for the agent's permission
};

namespace subagents {

// For a run that the user can speak to while it waits.
struct BetweenTurns {
  std::function<void()> listen;          // called again and again: posts what the user says
  std::function<void()> answerRequests;  // of subagents, which a turn has left open; else they are refused
};

// Between turns: waits until the agent has something to do.
RunEvent nextRuntimeEvent(AgentRuntime& runtime, const CancelToken& stop,
                          const std::function<void()>& listen = {});

// A turn for the prompt, then one for each message that comes after it, until all subagents have ended.
// `runTurn` answers whether the run is to go on.
void runToEnd(AgentRuntime& runtime, UserInput prompt, const CancelToken& stop,
              const std::function<bool(TurnRequest)>& runTurn, const BetweenTurns& between = {});

}  // namespace subagents
}  // namespace tarv
