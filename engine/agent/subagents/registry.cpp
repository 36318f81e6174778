#include "engine/agent/subagents/registry.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <system_error>

#include "engine/agent/subagents/reports.h"
#include "engine/base/digest/base64.h"
#include "engine/base/system/clock.h"
#include "engine/base/system/trace.h"
#include "native/random.h"

namespace tarv {

using sessions::ChildOutcome;
using sessions::ChildPhase;
using sessions::CloseCause;
using sessions::SessionTree;
using sessions::SessionTreeNode;

namespace {

constexpr std::size_t mostUnread = 64;

std::string randomId() {
  std::string id;
  do {
    std::array<unsigned char, 9> random;
    native::randomBytes(random);
    id = base64::encodeUrl({reinterpret_cast<const char*>(random.data()), random.size()});
  } while (id[0] == '-');
  return id;
}

bool isOpen(const SessionTreeNode& node) {
  return node.persistent && node.phase != ChildPhase::finished;
}

void beginWork(SessionTreeNode& node, std::string text, const digest::Bytes32& fingerprint,
               PermissionMode mode) {
  node.active = sessions::AgentMessage{.id = "work-" + randomId(),
                                       .receiver = node.persistent->agent,
                                       .text = std::move(text),
                                       .fingerprint = fingerprint,
                                       .createdAtMs = clock::nowMs(),
                                       .permissionMode = mode};
  node.phase = ChildPhase::running;
  ++node.workGeneration;
}

void endWork(SessionTreeNode& node, const SubagentTurn& turn, std::optional<CloseCause> cause) {
  node.lastWorkId = node.active->id;
  node.lastRequestFingerprint = node.active->fingerprint;
  node.lastOutcome = turn.outcome;
  node.lastFailure = turn.failure.empty() ? std::nullopt : std::optional(turn.failure);
  node.reportDue = node.report != ReportCadence::never || turn.outcome == ChildOutcome::failed;
  node.closeCause = cause;
  node.active.reset();
  node.phase = ChildPhase::idle;
}

// Several messages make one piece of work.
std::string takeMessages(AgentWorker& worker) {
  std::string text;
  while (auto message = worker.takeWork()) {
    if (!text.empty()) text += "\n\n";
    text += message->text;
  }
  return text;
}

}  // namespace

AgentRegistry::~AgentRegistry() {
  endAll(CloseCause::tarvQuit);
}

void AgentRegistry::open(sessions::Session& session, SubagentHost& host, std::size_t reportBytes) {
  const std::lock_guard lock(mutex_);
  tree_.emplace(session);
  host_ = &host;
  reportBytes_ = reportBytes;
}

AgentRegistry::Agent* AgentRegistry::find(std::string_view id) const {
  const auto agent = std::ranges::find(
      agents_, id, [](const auto& each) -> auto& { return each->id; });
  return agent == agents_.end() ? nullptr : agent->get();
}

SessionTreeNode* AgentRegistry::openNode(SessionTree& tree, std::string_view name) const {
  const auto node = std::ranges::find_if(tree.nodes, [&](const SessionTreeNode& each) {
    return isOpen(each) && each.persistent->agent == name;
  });
  return node == tree.nodes.end() ? nullptr : &*node;
}

Result<AgentRegistry::Sent> AgentRegistry::send(SubagentWork work) {
  const std::lock_guard lock(mutex_);
  if (closed_ || !tree_) return fail(Error::OwnerClosed);
  SessionTree tree = TRY(tree_->snapshot());
  SessionTreeNode* node = openNode(tree, work.agent);
  Agent* agent = node ? find(node->id) : nullptr;
  if (agent && agent->works) return sendToWorking(*agent, work);
  if (node && node->active) return fail(Error::ChildUnavailable);  // its end could not be written down

  if (!node) {
    if (std::ranges::count_if(tree.nodes, isOpen) >= std::ptrdiff_t{SessionTree::mostNodes})
      return fail(Error::CapacityExceeded);
    tree.nodes.push_back({.id = randomId(),
                          .persistent = sessions::PersistentAgent{.agent = work.agent},
                          .report = ReportCadence::final});
    node = &tree.nodes.back();
  }
  if (!agent) {
    agent = agents_.emplace_back(std::make_unique<Agent>(node->id, work.agent)).get();
    const bool isNew = node->workGeneration == 0;
    if (isNew) agent->binding = work.binding;
    agent->conversation = host_->open({node->id, work.agent, agent->binding}, requests_);
  }
  if (work.instructions) agent->conversation->instruct(std::move(*work.instructions));
  if (work.report) node->report = work.report;
  beginWork(*node, work.text, work.fingerprint, work.permissionMode);
  TRY(tree_->commit(tree));
  agent->task = std::move(work.text);
  TRY(start(*agent));
  return Sent::started;
}

Result<AgentRegistry::Sent> AgentRegistry::sendToWorking(Agent& agent, const SubagentWork& work) {
  if (agent.closing) return fail(Error::AgentEnded);
  if (work.instructions) return fail(Error::ChildBusy);
  if (agent.worker.waitingCount() >= mostUnread) return fail(Error::QueueFull);
  if (work.report) {
    SessionTree tree = TRY(tree_->snapshot());
    tree.find(agent.id)->report = work.report;
    TRY(tree_->commit(std::move(tree)));
  }
  const bool joins = TRY(agent.worker.postWork({.text = work.text, .sender = Sender::parent}));
  return joins ? Sent::joined : Sent::queued;
}

Result<> AgentRegistry::start(Agent& agent) {
  agent.works = true;
  agent.endedBy.reset();
  ++agent.turn;
  try {
    agent.thread = std::jthread([this, &agent] { serve(agent); });
    return {};
  } catch (const std::system_error&) {
    agent.works = false;
  }
  log::trace("agent", "event=start_blocked agent={}", agent.name);
  SessionTree tree = TRY(tree_->snapshot());
  SessionTreeNode& node = *tree.find(agent.id);
  endWork(node, {.outcome = ChildOutcome::failed, .failure = "start_failed: ThreadSpawnFailed"}, {});
  node.reportDue = false;  // the answer to the call says it
  TRY(tree_->commit(std::move(tree)));
  return fail(Error::ThreadSpawnFailed);
}

void AgentRegistry::serve(Agent& agent) {
  bool goesOn = true;
  while (goesOn) {
    std::uint64_t turn = 0;
    UserInput prompt{.sender = Sender::parent};
    {
      const std::lock_guard lock(mutex_);
      turn = agent.turn;
      prompt.text = std::move(agent.task);
    }
    const auto cancel = agent.worker.beginProcessing(turn);
    SubagentTurn ended{.outcome = ChildOutcome::cancelled};
    if (cancel) {
      ended = agent.conversation->runTurn(std::move(prompt), *cancel, [&](SteeringBoundary boundary) {
        return agent.worker.takeSteering(boundary);
      });
    }
    agent.worker.finishTurn();
    goesOn = settle(agent, std::move(ended));
  }
}

// Whether there is more to do. The parent hears of the end before the subagent counts as done.
bool AgentRegistry::settle(Agent& agent, SubagentTurn turn) {
  const std::lock_guard lock(mutex_);
  const auto finish = [&](std::string_view problem) {
    if (!problem.empty()) log::trace("agent", "event=end_not_kept agent={} error={}", agent.name, problem);
    agent.works = false;
    ended_.notify_all();
    lead_.postWake();
    return false;
  };
  Result<SessionTree> tree = tree_->snapshot();
  SessionTreeNode* node = tree ? tree->find(agent.id) : nullptr;
  if (!node || !node->active) return finish(tree ? "no work" : errorName(tree.error()));

  const bool isLast = closed_ || agent.closing;
  std::string next = isLast ? std::string() : takeMessages(agent.worker);
  const std::string workId = node->active->id;
  const digest::Bytes32 fingerprint = node->active->fingerprint;
  const PermissionMode mode = node->active->permissionMode;
  endWork(*node, turn, agent.endedBy);
  log::trace("agent", "event=child_end agent={} child={} outcome={} next_turn={}", agent.name, agent.id,
             sessions::childOutcomeNames[static_cast<std::size_t>(turn.outcome)], !next.empty());
  const bool tells = *node->reportDue;
  if (agent.closing) {
    node->phase = ChildPhase::finished;
    node->closedBy = Sender::parent;
  }
  if (!next.empty()) beginWork(*node, next, fingerprint, mode);
  const Result<> kept = tree_->commit(std::move(*tree));

  if (tells && !closed_) {
    (void)lead_.postWork({.text = subagents::reportText({.agent = agent.name,
                                                         .childId = agent.id,
                                                         .workId = workId,
                                                         .turn = std::move(turn),
                                                         .cause = agent.endedBy,
                                                         .staysIdle = next.empty() && !isLast && kept},
                                                        reportBytes_),
                          .sender = Sender::child});
  }
  if (!kept) return finish(errorName(kept.error()));
  if (next.empty()) return finish("");
  agent.task = std::move(next);
  ++agent.turn;
  return true;
}

AgentRegistry::Stopped AgentRegistry::cancel(Agent& agent, std::string_view answerToRequests) {
  Stopped stopped{.worked = agent.works};
  while (agent.worker.takeWork()) ++stopped.dropped;
  while (const auto request = requests_.waiting(agent.name))
    requests_.settle(request->id, {.reason = std::string(answerToRequests)});
  if (agent.works) agent.worker.cancelTurn(agent.turn);
  return stopped;
}

// False for one that does not listen; it will end some day.
bool AgentRegistry::awaitEnd(Lock& lock, const Agent& agent) {
  return ended_.wait_for(lock, std::chrono::seconds(10), [&] { return !agent.works; });
}

Result<AgentRegistry::Stopped> AgentRegistry::stop(std::string_view name) {
  Lock lock(mutex_);
  if (!tree_) return fail(Error::ChildNotFound);
  SessionTree tree = TRY(tree_->snapshot());
  const SessionTreeNode* node = openNode(tree, name);
  if (!node) return fail(Error::ChildNotFound);
  Agent* agent = find(node->id);
  if (!agent) return Stopped{};
  const Stopped stopped =
      cancel(*agent, "Your parent stopped you before answering this request. Do not retry it.");
  awaitEnd(lock, *agent);
  return stopped;
}

Result<AgentRegistry::Stopped> AgentRegistry::close(std::string_view name) {
  Lock lock(mutex_);
  if (!tree_) return fail(Error::ChildNotFound);
  SessionTree tree = TRY(tree_->snapshot());
  SessionTreeNode* node = openNode(tree, name);
  if (!node) return fail(Error::ChildNotFound);
  Agent* agent = find(node->id);
  Stopped stopped;
  if (agent) {
    agent->closing = agent->works;
    stopped = cancel(*agent, "Your parent closed you before answering this request. Do not retry it.");
    if (stopped.worked && !awaitEnd(lock, *agent)) return stopped;
  }
  if (!stopped.worked) {
    node->phase = ChildPhase::finished;
    node->closedBy = Sender::parent;
    if (!tree_->commit(std::move(tree))) return fail(Error::CloseNotSaved);
  }
  std::erase_if(agents_, [&](const auto& each) { return each.get() == agent; });
  log::trace("agent", "event=closed agent={}", name);
  return stopped;
}

Result<std::vector<SubagentState>> AgentRegistry::list() const {
  using Doing = SubagentState::Doing;
  std::vector<SubagentState> states;
  const std::lock_guard lock(mutex_);
  if (!tree_) return states;
  const SessionTree tree = TRY(tree_->snapshot());
  for (const SessionTreeNode& node : tree.nodes) {
    const Agent* agent = find(node.id);
    if (!isOpen(node) || (agent && agent->closing)) continue;
    SubagentState state{.name = node.persistent->agent,
                        .lastOutcome = node.lastOutcome,
                        .report = node.report,
                        .purpose = node.summary};
    if (agent && agent->works) {
      state.doing = requests_.waiting(agent->name) ? Doing::awaitsApproval : Doing::working;
      state.waiting = agent->worker.waitingCount();
    } else if (node.active) {
      state.doing = Doing::stuck;
    } else if (node.phase == ChildPhase::interrupted) {
      state.doing = Doing::interrupted;
    }
    states.push_back(std::move(state));
  }
  return states;
}

Result<std::optional<SessionBinding>> AgentRegistry::bindingOf(std::string_view name) const {
  const std::lock_guard lock(mutex_);
  if (!tree_) return std::nullopt;
  SessionTree tree = TRY(tree_->snapshot());
  const SessionTreeNode* node = openNode(tree, name);
  if (!node) return std::nullopt;
  const Agent* agent = find(node->id);
  if (agent && agent->binding) return agent->binding;
  return TRY(host_->bindingOf(node->id));
}

bool AgentRegistry::hasActivity() const {
  const std::lock_guard lock(mutex_);
  return std::ranges::any_of(agents_, [](const auto& agent) { return agent->works; });
}

bool AgentRegistry::allAwaitApproval() const {
  const std::lock_guard lock(mutex_);
  return std::ranges::all_of(agents_, [this](const auto& agent) {
    const auto request = requests_.waiting(agent->name);
    return !agent->works || (request && request->id == agent->asked);
  });
}

Result<PermissionDecision> AgentRegistry::decideFor(const PendingApprovals::Entry& request) const {
  return host_->decideFor(request);
}

void AgentRegistry::announce(const PendingApprovals::Entry& request) {
  const std::lock_guard lock(mutex_);
  for (const auto& agent : agents_) {
    if (agent->name != request.agent || agent->closing) continue;
    (void)lead_.postWork({.text = subagents::approvalNote(request, agent->id), .sender = Sender::child});
    agent->asked = request.id;
  }
}

void AgentRegistry::endAll(std::optional<CloseCause> cause) {
  Lock lock(mutex_);
  closed_ = true;
  requests_.close();
  for (const auto& agent : agents_) {
    if (agent->works) agent->endedBy = cause;
    cancel(*agent, "");
  }
  ended_.wait(
      lock, [this] { return std::ranges::none_of(agents_, [](const auto& agent) { return agent->works; }); });
  agents_.clear();
}

}  // namespace tarv
