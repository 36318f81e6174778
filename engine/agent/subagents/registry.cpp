#include "engine/agent/subagents/registry.h"

#include <algorithm>

#include "engine/base/system/trace.h"
#include "engine/sessions/session_tree.h"

namespace tarv {

using sessions::ChildPhase;

AgentRegistry::~AgentRegistry() {
  requests_.close();
  for (const auto& agent : agents_) agent->worker.close();
  while (!agents_.empty()) destroyAgent(agents_.back()->id);
}

Result<> AgentRegistry::addAgent(std::shared_ptr<SubagentRecord> agent) {
  const std::lock_guard lock(mutex_);
  if (treeClosed_) return fail(Error::OwnerClosed);
  agents_.push_back(std::move(agent));
  return {};
}

std::shared_ptr<SubagentRecord> AgentRegistry::find(std::string_view id) const {
  const auto agent = std::ranges::find(
      agents_, id, [](const auto& each) -> auto& { return each->id; });
  return agent == agents_.end() ? nullptr : *agent;
}

void AgentRegistry::destroyAgent(std::string_view id) {
  std::unique_lock lock(mutex_);
  const std::shared_ptr<SubagentRecord> agent = find(id);
  std::erase(agents_, agent);
  lock.unlock();
  if (!agent) return;
  agent->worker.close();
  if (agent->thread.joinable()) agent->thread.join();
  if (const std::size_t unread = agent->worker.takeUnreadCount())
    log::trace("agent", "{} has ended with {} messages unread", agent->name, unread);
}

std::size_t AgentRegistry::takeUnreadCount(std::string_view id) {
  const std::lock_guard lock(mutex_);
  const auto agent = find(id);
  return agent ? agent->worker.takeUnreadCount() : 0;
}

std::vector<BusyAgent> AgentRegistry::listBusyAgents() const {
  const std::lock_guard lock(mutex_);
  std::vector<BusyAgent> busy;
  for (const auto& agent : agents_) {
    if (requests_.waiting(agent->name)) {
      busy.push_back({agent->id, BusyAgent::For::approval});
    } else if (agent->openQuestions > 0) {
      busy.push_back({agent->id, BusyAgent::For::answer});
    }
  }
  return busy;
}

void AgentRegistry::markTreeClosed() {
  {
    const std::lock_guard lock(mutex_);
    treeClosed_ = true;
  }
  requests_.close();
  log::event({}, "agent", "tree_closed", "agent={}", owner_.empty() ? "main" : owner_);
}

bool AgentRegistry::isPending(std::string_view id) const {
  return std::ranges::find(pending_, id) != pending_.end();
}

void AgentRegistry::addPending(std::string id) {
  const std::lock_guard lock(mutex_);
  if (!isPending(id)) pending_.push_back(std::move(id));
}

void AgentRegistry::removePending(std::string_view id) {
  {
    const std::lock_guard lock(mutex_);
    if (std::erase(pending_, id) == 0) return;
  }
  wakeWaitingWorker();
}

void AgentRegistry::queueMessage(sessions::AgentMessage message) {
  const std::lock_guard lock(mutex_);
  messages_.push_back(std::move(message));
}

void AgentRegistry::removeQueuedMessage(std::string_view messageId) {
  {
    const std::lock_guard lock(mutex_);
    if (std::erase_if(messages_, [&](const auto& message) { return message.id == messageId; }) == 0) return;
  }
  wakeWaitingWorker();
}

bool AgentRegistry::inQueuedMessages(std::string_view receiver) const {
  const std::lock_guard lock(mutex_);
  return std::ranges::find(messages_, receiver, &sessions::AgentMessage::receiver) != messages_.end();
}

bool AgentRegistry::hasActivity() const {
  const std::lock_guard lock(mutex_);
  return !pending_.empty() || !messages_.empty();
}

Result<bool> AgentRegistry::allAwaitApproval() const {
  const std::lock_guard lock(mutex_);
  if (!tree_ || pending_.empty() || !messages_.empty() || !requests_.anyWaiting()) return false;
  const auto treeLock = tree_->lockTree();
  const sessions::SessionTree tree = TRY(tree_->snapshot());
  return std::ranges::all_of(pending_, [&](const std::string& id) {
    const sessions::SessionTreeNode* node = tree.find(id);
    return node && node->phase == ChildPhase::awaitingApproval;
  });
}

void AgentRegistry::startClosing(std::string id) {
  const std::lock_guard lock(mutex_);
  closing_.insert(std::move(id));
}

Result<std::vector<std::string>> AgentRegistry::listChildren(bool pendingOnly) const {
  std::vector<std::string> names;
  if (!tree_) return names;
  const std::lock_guard lock(mutex_);
  const auto treeLock = tree_->lockTree();
  const sessions::SessionTree tree = TRY(tree_->snapshot());
  for (const sessions::SessionTreeNode& node : tree.nodes) {
    if (!node.persistent || closing_.contains(node.id) || (pendingOnly && !isPending(node.id))) continue;
    names.push_back(node.persistent->agent);
  }
  return names;
}

ChildState AgentRegistry::classifyTarget(const sessions::SessionTreeNode& node,
                                         const std::vector<BusyAgent>& busy) const {
  const std::lock_guard lock(mutex_);
  const bool pending = isPending(node.id);
  const bool working = node.phase == ChildPhase::running || node.phase == ChildPhase::awaitingApproval;
  if (working && !pending && !find(node.id)) return ChildState::needsRestart;
  if (node.phase == ChildPhase::awaitingApproval) return ChildState::awaitsApproval;
  if (!pending) {
    if (node.phase == ChildPhase::interrupted) return ChildState::interrupted;
    return node.phase == ChildPhase::finished ? ChildState::finished : ChildState::idle;
  }
  const auto waits = std::ranges::find(busy, node.id, &BusyAgent::id);
  if (waits == busy.end()) return ChildState::working;
  return waits->waitsFor == BusyAgent::For::approval ? ChildState::awaitsApproval : ChildState::awaitsAnswer;
}

std::string AgentRegistry::rememberNamedText(std::string name, std::string text) {
  const std::lock_guard lock(mutex_);
  return namedTexts_.try_emplace(std::move(name), std::move(text)).first->second;
}

void AgentRegistry::setWaitingWorker(AgentWorker* worker) {
  const std::lock_guard lock(mutex_);
  waiting_ = worker;
}

void AgentRegistry::wakeWaitingWorker() {
  const std::lock_guard lock(mutex_);
  if (waiting_) waiting_->postWake();
}

}  // namespace tarv
