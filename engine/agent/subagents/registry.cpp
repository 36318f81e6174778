/*
 * Keeps the saved nodes of the session's tree in step with the agents in memory, which own the
 * threads and conversations. To give work, it changes a snapshot of the tree, commits it and then
 * starts the agent's thread. To end work, it empties the agent's queue, settles its requests,
 * cancels its turn and waits on `ended_` until `works` is false. What subagents say to their
 * parent goes through `lead_`. One lock guards both views, and until open() has made the tree,
 * sending is refused and lists are empty.
 */
#include "engine/agent/subagents/registry.h"

#include <fmt/format.h>

#include <algorithm>

#include "engine/agent/subagents/reports.h"
#include "engine/agent/subagents/work.h"
#include "engine/base/system/trace.h"
#include "engine/sessions/session.h"
#include "engine/sessions/session_folder.h"

namespace tarv {

using sessions::ChildPhase;
using sessions::CloseCause;
using sessions::SessionTree;
using sessions::SessionTreeNode;

namespace {

constexpr std::size_t mostUnread = 64;

// Callers read `persistent->agent` of an open node without a check of their own, so the test of
// `persistent` has to stay here.
bool isOpen(const SessionTreeNode& node) {
  return node.persistent && node.phase != ChildPhase::finished;
}

}  // namespace

// The members must outlive every running turn, so this waits for them all. After an earlier
// endAll() no agents are left and it returns at once.
AgentRegistry::~AgentRegistry() {
  endAll(CloseCause::tarvQuit);
}

// Other methods take a present `tree_` as the sign that subagents are possible. The session and
// host are set under the same lock, so whoever finds a tree finds them too.
void AgentRegistry::open(sessions::Session& session, SubagentHost& host, std::size_t reportBytes) {
  const std::lock_guard lock(mutex_);
  tree_.emplace(session);
  session_ = &session;
  host_ = &host;
  reportBytes_ = reportBytes;
}

// Call with the lock held. The pointer survives growth of `agents_`, as each agent has its own
// allocation, but not the agent's removal by close() or endAll().
AgentRegistry::Agent* AgentRegistry::find(std::string_view id) const {
  const auto agent = std::ranges::find(
      agents_, id, [](const auto& each) -> auto& { return each->id; });
  return agent == agents_.end() ? nullptr : agent->get();
}

// Finished nodes are passed over, so the name of a closed subagent can be given to a new one. The
// result points into `tree` and is of no use once that is moved into a commit or its nodes grow.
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
  if (agent && agent->works) return sendToWorking(*agent, std::move(work));
  if (node && node->active) return fail(Error::ChildUnavailable);  // its end could not be written down

  if (!node) {
    // Only open nodes count towards the limit, so closing a subagent makes room for another.
    if (std::ranges::count_if(tree.nodes, isOpen) >= std::ptrdiff_t{SessionTree::mostNodes})
      return fail(Error::CapacityExceeded);
    tree.nodes.push_back({.id = sessions::newSessionId(),
                          .persistent = sessions::PersistentAgent{.agent = work.agent},
                          .report = ReportCadence::final});
    if (const auto& profile = work.choice.profile) {
      tree.nodes.back().profile = profile->name;
      tree.nodes.back().startedWith = subagents::startedWith(*profile);
    }
    // Taken after the push, which may move all the nodes.
    node = &tree.nodes.back();
  }
  // A node without an agent is either new or known only from the log. For the latter `choice`
  // stays empty, which tells the host to go by the subagent's own session.
  if (!agent) {
    agent = agents_.emplace_back(std::make_unique<Agent>(node->id, work.agent)).get();
    const bool isNew = node->workGeneration == 0;
    if (isNew) agent->choice = work.choice;
    agent->conversation =
        host_->open({node->id, work.agent, agent->choice, node->profile, node->startedWith}, requests_);
  }
  // Allowed at this point because an agent that works has already been handed to sendToWorking().
  if (work.instructions) agent->conversation->instruct(std::move(*work.instructions));
  if (work.report) node->report = work.report;
  // Has to come before the task is filled: it reads the text that is moved away there, and the
  // task takes its `workId` from `node->active`.
  subagents::beginWork(*node, work.text, work.fingerprint, work.permissionMode);
  agent->task = {.text = std::move(work.text),
                 .images = std::move(work.images),
                 .workId = node->active->id,
                 .sender = Sender::parent};
  // The work is saved before its thread starts, so a failed commit returns with nothing running.
  // `node` points into the moved tree and must not be used below.
  TRY(tree_->commit(std::move(tree)));
  agent->messages = {work.callId};
  agent->callId = std::move(work.callId);
  const Delegation delegation{agent->callId, agent->id, agent->task.workId};
  TRY(start(*agent));
  host_->delegated(delegation);  // its thread waits for the lock
  return Sent::started;
}

Result<AgentRegistry::Sent> AgentRegistry::sendToWorking(Agent& agent, SubagentWork work) {
  if (agent.closing) return fail(Error::AgentEnded);
  if (work.instructions) return fail(Error::ChildBusy);
  if (agent.worker.waitingCount() >= mostUnread) return fail(Error::QueueFull);
  // The new cadence is saved before the message is posted. If saving fails, the worker has not got
  // the message and the caller can send it again.
  if (work.report) {
    SessionTree tree = TRY(tree_->snapshot());
    tree.find(agent.id)->report = work.report;
    TRY(tree_->commit(std::move(tree)));
  }
  const bool joins = TRY(agent.worker.postWork(
      {.text = std::move(work.text), .images = std::move(work.images), .sender = Sender::parent}));
  agent.messages.push_back(std::move(work.callId));
  return joins ? Sent::joined : Sent::queued;
}

// Call with the lock held. It only asks the turn to end and does not wait. For an idle agent it
// still drops messages and settles requests, but `worked` is false and no turn is cancelled.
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
  // The wait lets go of the lock, which the agent's thread needs to finish. A snapshot of the tree
  // taken before it may therefore be out of date after it.
  return ended_.wait_for(lock, std::chrono::seconds(10), [&] { return !agent.works; });
}

Result<AgentRegistry::Stopped> AgentRegistry::stop(std::string_view name) {
  Lock lock(mutex_);
  if (!tree_) return fail(Error::ChildNotFound);
  SessionTree tree = TRY(tree_->snapshot());
  const SessionTreeNode* node = openNode(tree, name);
  if (!node) return fail(Error::ChildNotFound);
  Agent* agent = find(node->id);
  // Known from the log, but not given work in this run, so there is nothing to cancel.
  if (!agent) return Stopped{};
  const Stopped stopped =
      cancel(*agent, "Your parent stopped you before answering this request. Do not retry it.");
  // A timeout is no error here: `worked` says that the agent was working when it was told to stop,
  // not that it has ended.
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
    // Set before the wait releases the lock: from now on send() answers AgentEnded, tell() refuses
    // its messages and list() leaves it out. An idle agent needs no such mark, as it is removed
    // under this same lock.
    agent->closing = agent->works;
    stopped = cancel(*agent, "Your parent closed you before answering this request. Do not retry it.");
    // After a timeout the agent stays in `agents_`, because its thread still uses it, and
    // `closing` stays set.
    if (stopped.worked && !awaitEnd(lock, *agent)) return stopped;
  }
  if (stopped.worked) {  // its end was saved with its work, or not
    tree = TRY(tree_->snapshot());
    if (openNode(tree, name)) return fail(Error::CloseNotSaved);
  } else {
    // No turn ran that could save the end, so it is written here. If that fails, the agent is kept
    // and can still be used.
    node->phase = ChildPhase::finished;
    node->closedBy = Sender::parent;
    if (!tree_->commit(std::move(tree))) return fail(Error::CloseNotSaved);
  }
  // With a null `agent` this removes nothing. Otherwise it destroys the agent, whose jthread is
  // joined while the lock is held, so that thread must not take the lock again once `works` is
  // false.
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
      if (node.active) state.sinceMs = node.active->createdAtMs;
    } else if (node.active) {
      // The log has work under way but no thread is doing it. In this same state send() answers
      // ChildUnavailable.
      state.doing = Doing::stuck;
    } else if (node.phase == ChildPhase::interrupted) {
      state.doing = Doing::interrupted;
    }
    states.push_back(std::move(state));
  }
  return states;
}

Result<std::optional<AgentRegistry::Kept>> AgentRegistry::choiceOf(std::string_view name) const {
  const std::lock_guard lock(mutex_);
  if (!tree_) return std::nullopt;
  SessionTree tree = TRY(tree_->snapshot());
  const SessionTreeNode* node = openNode(tree, name);
  if (!node) return std::nullopt;
  const Agent* agent = find(node->id);
  // Only an agent made in this run has its choice in memory. For one taken up from the log, the
  // host reads it from the session.
  const bool known = agent && agent->choice;
  return Kept{known ? agent->choice->binding : TRY(host_->bindingOf(node->id)), node->profile};
}

void AgentRegistry::deliverOwed() {
  const std::lock_guard lock(mutex_);
  if (!tree_) return;
  // Both reads come before any report is posted. If either fails, it is traced and the agent hears
  // of none.
  const auto owed = session_->owedReports();
  const auto tree = tree_->snapshot();
  if (!owed || !tree)
    return log::trace("subagent", "event=reports_unread error={}",
                      errorName(owed ? tree.error() : owed.error()));
  for (const sessions::OwedReport& report : *owed) {
    const SessionTreeNode* node = tree->find(report.child);
    // The host supplies what the subagent's session tells of the turn, but outcome and failure are
    // then replaced by those that the owed report recorded.
    SubagentTurn turn = host_->readTurn(report.child, report.workId);
    turn.outcome = report.outcome;
    turn.failure = report.end.failure.value_or("");
    (void)lead_.postWork({.text = subagents::reportText(
                              {.agent = node && node->persistent ? node->persistent->agent : report.child,
                               .childId = report.child,
                               .workId = report.workId,
                               .turn = std::move(turn),
                               .cause = report.end.cause,
                               .staysIdle = node && isOpen(*node)},
                              reportBytes_),
                          .sender = Sender::child});
  }
}

std::vector<std::string> AgentRegistry::takeNotices() {
  constexpr std::size_t most = 5;
  const std::lock_guard lock(mutex_);
  std::vector<std::string> notices;
  if (!tree_) return notices;
  const std::vector<sessions::UnreadableChild> unread = tree_->takeUnreadable();
  // Keeps it to five notices. Five unreadable subagents are all named; of seven, four are named
  // and the last notice speaks of 3 more. That count is never below two.
  const std::size_t named = unread.size() <= most ? unread.size() : most - 1;
  for (std::size_t at = 0; at < named; ++at) {
    const auto& [id, name] = unread[at];
    notices.push_back(
        fmt::format("tarv can't read what this session's log saved for {} ({}), so it left that "
                    "subagent out. That subagent's own log is still saved.",
                    name ? "its subagent " + *name : "one of its subagents", id));
  }
  if (named < unread.size()) {
    notices.push_back(
        fmt::format("tarv can't read what this session's log saved for {} more of its subagents, "
                    "so it left them out too. Their own logs are still saved.",
                    unread.size() - named));
  }
  return notices;
}

Result<> AgentRegistry::tell(std::string_view id, std::string_view message) {
  constexpr std::size_t mostWaiting = 64;
  const std::lock_guard lock(mutex_);
  const Agent* agent = find(id);
  if (!agent || agent->closing || closed_) return fail(Error::WorkerStopped);
  // Everything that waits for the lead counts, whoever sent it, so one talkative subagent can use
  // up the room of the others. Owed reports and approval notes are posted without this limit.
  if (lead_.waitingCount() >= mostWaiting) return fail(Error::QueueFull);
  TRY(lead_.postWork({.text = subagents::messageText(agent->name, id, message), .sender = Sender::child}));
  return {};
}

std::vector<SubagentUsage> AgentRegistry::usage() const {
  const std::lock_guard lock(mutex_);
  return usage_;
}

bool AgentRegistry::hasActivity() const {
  const std::lock_guard lock(mutex_);
  return std::ranges::any_of(agents_, [](const auto& agent) { return agent->works; });
}

bool AgentRegistry::allAwaitApproval() const {
  const std::lock_guard lock(mutex_);
  bool anyWaits = false;
  for (const auto& agent : agents_) {
    if (!agent->works) continue;
    const auto request = requests_.waiting(agent->name);
    // Waiting is not enough: the parent must also have been told of this very request. One agent
    // that still computes makes the answer false, and so does having none at work.
    if (!request || request->id != agent->asked) return false;
    anyWaits = true;
  }
  return anyWaits;
}

// Takes no lock, since the host may ask the user and the other methods must go on meanwhile.
Result<PermissionDecision> AgentRegistry::decideFor(const PendingApprovals::Entry& request) const {
  return host_->decideFor(request);
}

void AgentRegistry::answerRequests() {
  // Names are copied so that the lock is free during the decisions. An agent may be closed in
  // between, which would leave a pointer dangling but not a name.
  std::vector<std::string> names;
  {
    const std::lock_guard lock(mutex_);
    for (const auto& agent : agents_) names.push_back(agent->name);
  }
  for (const std::string& name : names) {
    permissions::approveChild(requests_, name,
                              [this](const PendingApprovals::Entry& request) { return decideFor(request); });
  }
}

// `requests_` calls this back, and it takes the lock itself, so nobody may file a request while
// holding that lock.
void AgentRegistry::announce(const PendingApprovals::Entry& request) {
  const std::lock_guard lock(mutex_);
  for (const auto& agent : agents_) {
    if (agent->name != request.agent || agent->closing) continue;
    (void)lead_.postWork({.text = subagents::approvalNote(request, agent->id), .sender = Sender::child});
    // Noted for allAwaitApproval(), which compares it with the request that waits.
    agent->asked = request.id;
  }
}

void AgentRegistry::endAll(std::optional<CloseCause> cause) {
  Lock lock(mutex_);
  // Set before the wait below releases the lock, else send() could start new work meanwhile.
  closed_ = true;
  requests_.close();
  for (const auto& agent : agents_) {
    if (agent->works) agent->endedBy = cause;
    cancel(*agent, "");
  }
  // Has no time limit, unlike awaitEnd(), because the agents are destroyed next and a running turn
  // still needs its own.
  ended_.wait(
      lock, [this] { return std::ranges::none_of(agents_, [](const auto& agent) { return agent->works; }); });
  agents_.clear();
}

}  // namespace tarv
