/*
 * Drives an agent's run: a turn for the prompt, then one for each piece of work that arrives while
 * subagents are busy or somebody else is awaited. runToEnd counts the turns and calls nextWork
 * between them, which acts on what nextRuntimeEvent finds. That one polls, so that a cancel and
 * the words that listen posts are noticed without a wake.
 */
#include "engine/agent/subagents/runtime.h"

#include "engine/base/digest/wyhash.h"
#include "engine/base/system/trace.h"

namespace tarv {
namespace {

// A cancel of the run and the user's words wake nobody.
constexpr std::chrono::milliseconds lookAround{50};

// The next piece of work; nothing when the run is over.
std::optional<UserInput> nextWork(AgentRuntime& runtime, const CancelToken& stop,
                                  const subagents::BetweenTurns& between) {
  for (;;) {
    switch (subagents::nextRuntimeEvent(runtime, stop, between.listen)) {
      case RunEvent::work:
        return runtime.worker.takeWork();
      case RunEvent::requests:
        if (between.answerRequests) {
          between.answerRequests();
        } else {
          // The refusal answers the waiting subagents, so they can go on, and the loop then waits
          // for what they have to say.
          runtime.registry.requests().refuseAll(
              "Your parent ended its turn without answering, so this request was refused.");
        }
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
  // Only a hash of the text is kept, and insert tells whether it is new.
  return hashes_.insert(digest::wyhash(text)).second;
}

RunEvent subagents::nextRuntimeEvent(AgentRuntime& runtime, const CancelToken& stop,
                                     const std::function<void()>& listen) {
  while (!stop.cancelled()) {
    // First: who speaks does so before it counts as done.
    const bool expects = runtime.registry.hasActivity() || (runtime.awaits && runtime.awaits());
    if (listen) listen();
    if (runtime.worker.hasWork()) return RunEvent::work;
    if (!expects) return RunEvent::idle;
    // Comes after the look for mail, so an approval note gets its turn before open requests are
    // answered or refused.
    if (runtime.registry.allAwaitApproval()) return RunEvent::requests;
    const auto reason = runtime.worker.waitForEvent(lookAround);
    if (reason == AgentWorker::WakeReason::work) return RunEvent::work;
    if (reason == AgentWorker::WakeReason::stopped) return RunEvent::stop;
  }
  return RunEvent::stop;
}

void subagents::runToEnd(AgentRuntime& runtime, UserInput prompt, const CancelToken& stop,
                         const std::function<bool(TurnRequest)>& runTurn, const BetweenTurns& between) {
  std::optional<UserInput> work = std::move(prompt);
  for (std::uint64_t turn = 1; work; ++turn) {
    const auto cancel = runtime.worker.beginProcessing(turn);
    if (!cancel) break;
    const bool goesOn = runTurn({.id = turn, .prompt = std::move(*work), .cancel = *cancel});
    runtime.worker.finishTurn();
    work = goesOn ? nextWork(runtime, stop, between) : std::nullopt;
  }
  // Each way out of the loop leads here, also a turn that failed or got no token.
  runtime.registry.endAll(stop.cancelled() ? std::optional(sessions::CloseCause::userStop) : std::nullopt);
}

}  // namespace tarv
