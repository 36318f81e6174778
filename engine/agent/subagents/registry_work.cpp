// How a subagent works: on a thread of its own, one turn after the other, until nobody has more for it.
#include <system_error>

#include "engine/agent/subagents/registry.h"
#include "engine/agent/subagents/reports.h"
#include "engine/agent/subagents/work.h"
#include "engine/base/system/trace.h"

namespace tarv {

using sessions::ChildOutcome;
using sessions::ChildPhase;
using sessions::SessionTree;
using sessions::SessionTreeNode;

namespace {

// Several messages make one piece of work.
UserInput takeMessages(AgentWorker& worker) {
  // The text stays empty when no message waits, and settle takes empty text to mean that there is
  // nothing more to do.
  UserInput work{.sender = Sender::parent};
  while (auto message = worker.takeWork()) {
    // Messages "a" and "b" become "a\n\nb": the blank line goes only between texts, so a single
    // message stays as it was sent.
    if (!work.text.empty()) work.text += "\n\n";
    work.text += message->text;
    std::ranges::move(message->images, std::back_inserter(work.images));
  }
  return work;
}

}  // namespace

Result<> AgentRegistry::start(Agent& agent) {
  // Set before the thread exists: serve reads the turn number at once, and settle clears works
  // when there is no more to do. A failed spawn takes works back but leaves the turn counted.
  agent.works = true;
  agent.endedBy.reset();
  ++agent.turn;
  try {
    // The thread holds a reference to the agent, which must therefore outlive it. Assigning over
    // an earlier jthread joins that one first, so two threads never serve one agent.
    agent.thread = std::jthread([this, &agent] { serve(agent); });
    return {};
  } catch (const std::system_error&) {
    agent.works = false;
  }
  log::trace("agent", "event=start_blocked agent={}", agent.name);
  SessionTree tree = TRY(tree_->snapshot());
  SessionTreeNode& node = *tree.find(agent.id);
  // No thread is there to call settle, so the work is ended in the tree here. By this prefix
  // bodyOf recognises work that never began.
  subagents::endWork(node, {.outcome = ChildOutcome::failed, .failure = "start_failed: ThreadSpawnFailed"},
                     {});
  node.reportDue = false;  // the answer to the call says it
  TRY(tree_->commit(std::move(tree)));
  return fail(Error::ThreadSpawnFailed);
}

void AgentRegistry::serve(Agent& agent) {
  bool goesOn = true;
  while (goesOn) {
    std::uint64_t turn = 0;
    UserInput prompt;
    {
      const std::lock_guard lock(mutex_);
      addUsage(agent, {});  // they are listed in the order in which they begin
      turn = agent.turn;
      prompt = std::move(agent.task);
    }
    // Without a token the turn does not run, and settle gets the cancelled outcome that ended
    // starts with. The mutex is free from here to settle, so a long turn does not hold up the
    // registry.
    const auto cancel = agent.worker.beginProcessing(turn);
    SubagentTurn ended{.outcome = ChildOutcome::cancelled};
    if (cancel) {
      ended = agent.conversation->runTurn(
          std::move(prompt), *cancel,
          {.take = [&](SteeringBoundary boundary) { return agent.worker.takeSteering(boundary); },
           .arrival = [&] { return agent.worker.arrival(); }});
    }
    agent.worker.finishTurn();
    goesOn = settle(agent, std::move(ended));
  }
}

// Whether there is more to do. The parent hears of the end before the subagent counts as done.
bool AgentRegistry::settle(Agent& agent, SubagentTurn turn) {
  const std::lock_guard lock(mutex_);
  // Each way out that ends the loop in serve goes through here. works is cleared before the
  // waiters are notified, so that they see it, and the exchange empties the list of messages, so
  // that none is handed over twice.
  const auto finish = [&](std::string_view problem) {
    if (!problem.empty()) log::trace("agent", "event=end_not_kept agent={} error={}", agent.name, problem);
    agent.works = false;
    host_->idle(std::exchange(agent.messages, {}));
    ended_.notify_all();
    lead_.postWake();
    return false;
  };
  addUsage(agent, turn.usage);
  Result<SessionTree> tree = tree_->snapshot();
  SessionTreeNode* node = tree ? tree->find(agent.id) : nullptr;
  if (!node || !node->active) return finish(tree ? "no work" : errorName(tree.error()));

  const bool isLast = closed_ || agent.closing;
  UserInput next = isLast ? UserInput() : takeMessages(agent.worker);
  // Copied out first, because endWork clears active, and a follow-up keeps the fingerprint and
  // permission mode of the work before it.
  const std::string workId = node->active->id;
  const digest::Bytes32 fingerprint = node->active->fingerprint;
  const PermissionMode mode = node->active->permissionMode;
  subagents::endWork(*node, turn, agent.endedBy);
  host_->delegated({std::exchange(agent.callId, {}), agent.id, workId, turn.outcome});
  log::trace("agent", "event=child_end agent={} child={} outcome={} next_turn={}", agent.name, agent.id,
             sessions::childOutcomeNames[static_cast<std::size_t>(turn.outcome)], !next.text.empty());
  // Read before the tree is moved into commit, after which node must not be used.
  const bool tells = *node->reportDue;
  if (agent.closing) {
    node->phase = ChildPhase::finished;
    node->closedBy = Sender::parent;
  }
  const bool goesOn = !next.text.empty();
  if (goesOn) {
    // The end of one work and the beginning of the next go into the same commit, so the tree is
    // never stored with a gap between them.
    subagents::beginWork(*node, next.text, fingerprint, mode);
    next.workId = node->active->id;
  }
  const Result<> kept = tree_->commit(std::move(*tree));

  if (tells && !closed_) {
    (void)lead_.postWork({.text = subagents::reportText({.agent = agent.name,
                                                         .childId = agent.id,
                                                         .workId = workId,
                                                         .turn = std::move(turn),
                                                         .cause = agent.endedBy,
                                                         .staysIdle = !goesOn && !isLast && kept},
                                                        reportBytes_),
                          .sender = Sender::child});
  }
  if (!kept) return finish(errorName(kept.error()));
  if (!goesOn) return finish("");
  host_->delegated({"", agent.id, next.workId});
  agent.task = std::move(next);
  ++agent.turn;
  return true;
}

void AgentRegistry::addUsage(const Agent& agent, const TokenUsage& usage) {
  auto entry = std::ranges::find(usage_, agent.id, &SubagentUsage::id);
  if (entry == usage_.end()) entry = usage_.insert(entry, {agent.id, agent.name, {}});
  entry->usage.add(usage);
}

}  // namespace tarv
