/*
 * Gives a prompt a thread of its own and keeps everything the two threads share in one
 * heap-allocated `Run`. The worker closes the steering queue, sets `ended` under the lock and only
 * then writes the answer. The reading thread finds `ended` through `running`, which destroys the
 * `Run` and so joins the worker. `cancel` and `close` trip the same token and differ in what they
 * tell the session store.
 */
#include "engine/acp/serve/prompt_runner.h"

#include "engine/acp/options/slash.h"
#include "engine/acp/serve/run_prompt.h"
#include "engine/acp/serve/run_turn.h"
#include "engine/base/system/process.h"
#include "native/threads.h"

namespace tarv {

void PromptRunner::start(RpcRequest request, std::optional<std::string> command) {
  run_ = std::make_unique<Run>();
  run_->request = std::move(request);
  run_->command = std::move(command);
  run_->thread = native::tryThread([&server = server_, &run = *run_] { PromptRunner::run(server, run); });
  if (run_->thread.joinable()) return;
  // Copied, as the request it belongs to goes with the reset.
  const RpcId id = run_->request.id;
  run_.reset();
  acp::answerPrompt(server_, id, {.error = RpcError(rpc::internalError, "The system has no thread left")},
                    {});
}

void PromptRunner::run(AcpServer& server, Run& run) {
  PromptContext context{server, *server.session, run.request.id, run.cancel.token()};
  PromptOutcome outcome = !run.command                 ? acp::runPrompt(context, run.request.params)
                          : *run.command == "/compact" ? acp::runCompact(context)
                                                       : acp::runCommand(context, *run.command);
  const RunTools* tools = context.session.tools.get();
  outcome.leavesRunning = process::leavesRunning() || (tools && !tools->runningCommands().empty());
  // Before `ended` is set, so that this prompt's leftovers are collected before another prompt can
  // start.
  const std::vector<QueuedSteering> dropped = server.steering.close();
  {
    // Whoever reads the answer may send the next prompt at once.
    const std::lock_guard lock(run.mutex);
    run.ended = true;
    run.changed.notify_all();
  }
  acp::answerPrompt(server, run.request.id, outcome, dropped);
}

bool PromptRunner::running() {
  if (!run_) return false;
  {
    const std::lock_guard lock(run_->mutex);
    if (!run_->ended) return true;
  }
  // Outside the lock, whose mutex dies here too. The join may wait until the answer is written.
  run_.reset();
  return false;
}

void PromptRunner::cancel() {
  if (!running()) return;
  run_->cancel.cancel();
  server_.session->store->markCancelled();
}

void PromptRunner::close() {
  if (!running()) return;
  // Before the cancel, so that the store knows by the time the worker stops.
  server_.session->store->holdTurnEnd();
  run_->cancel.cancel();
}

bool PromptRunner::waitFor(std::chrono::milliseconds longest) {
  if (!run_) return true;
  {
    std::unique_lock lock(run_->mutex);
    run_->changed.wait_for(lock, longest, [this] { return run_->ended; });
  }
  return !running();
}

}  // namespace tarv
