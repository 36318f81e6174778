// The subagents that an agent has started: who works, who is being closed, which messages wait for whom. Any
// thread may use it.
#pragma once

#include <atomic>
#include <map>
#include <memory>
#include <mutex>
#include <set>
#include <string>
#include <string_view>
#include <thread>
#include <vector>

#include "engine/agent/subagents/worker.h"
#include "engine/permissions/pending_approvals.h"
#include "engine/sessions/children.h"

namespace tarv {

namespace sessions {
class SessionTreeStore;
}

// A subagent that runs in this process. Its id is that of its session.
struct SubagentRecord {
  SubagentRecord(std::string id, std::string name) : id(std::move(id)), name(std::move(name)) {}

  const std::string id;
  const std::string name;  // by which its parent speaks to it
  AgentWorker worker;
  std::atomic<unsigned> openQuestions = 0;  // to the user, for whose answers it waits
  std::jthread thread;                      // ends once the worker is closed
};

struct BusyAgent {
  enum class For : std::uint8_t { approval, answer };
  std::string id;
  For waitsFor = For::approval;
  bool operator==(const BusyAgent&) const = default;
};

enum class ChildState : std::uint8_t {
  awaitsApproval,
  awaitsAnswer,
  working,
  interrupted,
  finished,
  idle,
  needsRestart,  // it takes no messages until tarv has restarted
};

class AgentRegistry {
 public:
  // `owner` is the name of the agent whose subagents they are; empty for the main one. Without a tree, which
  // the owner's session keeps, there can't be any.
  explicit AgentRegistry(std::string owner = {}, sessions::SessionTreeStore* tree = nullptr)
      : owner_(std::move(owner)), tree_(tree) {}
  ~AgentRegistry();

  // --- Running subagents

  // OwnerClosed once the tree is closed.
  Result<> addAgent(std::shared_ptr<SubagentRecord> agent);
  // Ends its thread and waits for that. Not for the subagent's own thread.
  void destroyAgent(std::string_view id);
  // Messages for it that have come since the last call and that it has not read.
  std::size_t takeUnreadCount(std::string_view id);
  // Those that wait for somebody.
  std::vector<BusyAgent> listBusyAgents() const;
  // The agent takes no more subagents, and none of their requests is answered any more.
  void markTreeClosed();

  // --- Work

  // Subagents that have work in this run.
  void addPending(std::string id);
  void removePending(std::string_view id);
  // Messages for subagents that can't take them yet.
  void queueMessage(sessions::AgentMessage message);
  void removeQueuedMessage(std::string_view messageId);
  bool inQueuedMessages(std::string_view receiver) const;
  // Whether there is anything to wait for.
  bool hasActivity() const;

  // Requests of subagents for the agent's permission.
  PendingApprovals& requests() { return requests_; }
  // Nothing goes on before the agent answers them: every subagent with work waits for that.
  Result<bool> allAwaitApproval() const;

  // --- What the session knows of them

  void startClosing(std::string id);
  // The names of those that are not being closed.
  Result<std::vector<std::string>> listChildren(bool pendingOnly) const;
  ChildState classifyTarget(const sessions::SessionTreeNode& node, const std::vector<BusyAgent>& busy) const;
  // Keeps the first text that comes with a name, and answers it.
  std::string rememberNamedText(std::string name, std::string text);

  // Who waits for the subagents, if anybody: woken when one asks for something or the last one has ended.
  void setWaitingWorker(AgentWorker* worker);

 private:
  bool isPending(std::string_view id) const;
  std::shared_ptr<SubagentRecord> find(std::string_view id) const;
  void wakeWaitingWorker();

  const std::string owner_;
  sessions::SessionTreeStore* const tree_;
  PendingApprovals requests_{[this](const PendingApprovals::Entry&) { wakeWaitingWorker(); }};

  mutable std::mutex mutex_;  // taken before a worker's, the requests' and the tree's
  std::vector<std::shared_ptr<SubagentRecord>> agents_;
  std::vector<std::string> pending_;
  std::vector<sessions::AgentMessage> messages_;
  std::set<std::string, std::less<>> closing_;
  std::map<std::string, std::string, std::less<>> namedTexts_;
  AgentWorker* waiting_ = nullptr;
  bool treeClosed_ = false;
};

}  // namespace tarv
