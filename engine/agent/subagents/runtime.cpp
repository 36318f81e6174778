#include "engine/agent/subagents/runtime.h"

#include "engine/base/digest/wyhash.h"
#include "engine/base/system/trace.h"

namespace tarv {
namespace {

// A cancel of the run and a change in the session's tree wake nobody.
constexpr std::chrono::milliseconds lookAround{50};

// Tells the registry whom to wake.
class Waiting {
 public:
  explicit Waiting(AgentRuntime& runtime) : registry_(runtime.registry) {
    registry_.setWaitingWorker(&runtime.worker);
  }
  ~Waiting() { registry_.setWaitingWorker(nullptr); }
  Waiting(const Waiting&) = delete;
  Waiting& operator=(const Waiting&) = delete;

 private:
  AgentRegistry& registry_;
};

// The next piece of work; nothing when the run is over.
std::optional<UserInput> nextWork(AgentRuntime& runtime, const CancelToken& stop) {
  for (;;) {
    switch (subagents::nextRuntimeEvent(runtime, stop)) {
      case RunEvent::work:
        return runtime.worker.takeWork();
      case RunEvent::requests:
        runtime.registry.requests().refuseAll(
            "Your parent ended its turn without answering, so this request was refused.");
        break;
      case RunEvent::idle:
      case RunEvent::stop:
        return std::nullopt;
    }
  }
}

}  // namespace

bool SeenNotices::markNoticeSeen(std::string_view text) {
  const std::lock_guard lock(mutex_);
  return hashes_.insert(digest::wyhash(text)).second;
}

bool subagents::isIdle(const AgentRuntime& runtime) {
  return !runtime.registry.hasActivity() && runtime.worker.isIdle();
}

RunEvent subagents::nextRuntimeEvent(AgentRuntime& runtime, const CancelToken& stop) {
  const Waiting waiting(runtime);
  while (!stop.cancelled()) {
    const bool expects = runtime.registry.hasActivity();  // first: a subagent speaks before it counts as done
    if (runtime.worker.hasWork()) return RunEvent::work;
    if (!expects) return RunEvent::idle;
    const Result<bool> blocked = runtime.registry.allAwaitApproval();
    if (!blocked) log::trace("agent", "the subagents' states can't be read: {}", errorName(blocked.error()));
    if (blocked && *blocked) return RunEvent::requests;
    const auto reason = runtime.worker.waitForEvent(lookAround);
    if (reason == AgentWorker::WakeReason::work) return RunEvent::work;
    if (reason == AgentWorker::WakeReason::stopped) return RunEvent::stop;
  }
  return RunEvent::stop;
}

void subagents::runToEnd(AgentRuntime& runtime, UserInput prompt, const CancelToken& stop,
                         const std::function<bool(TurnRequest)>& runTurn) {
  std::optional<UserInput> work = std::move(prompt);
  for (std::uint64_t turn = 1; work; ++turn) {
    const auto cancel = runtime.worker.beginProcessing(turn);
    if (!cancel) break;
    const bool goesOn = runTurn({.id = turn, .prompt = std::move(*work), .cancel = *cancel});
    runtime.worker.finishTurn();
    work = goesOn ? nextWork(runtime, stop) : std::nullopt;
  }
  runtime.registry.markTreeClosed();
}

}  // namespace tarv
