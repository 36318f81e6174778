// The subagents of a running agent: who they are, who works, and what becomes of their work. Each works on a
// thread of its own; any thread may ask.
#pragma once

#include <condition_variable>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <thread>
#include <vector>

#include "engine/agent/subagents/host.h"
#include "engine/agent/subagents/worker.h"
#include "engine/sessions/session_tree.h"

namespace tarv {

struct SubagentWork {
  std::string agent;  // its name
  std::string text;
  std::vector<ImageEntry> images;
  std::optional<std::string> instructions;
  std::optional<ReportCadence> report;
  SubagentChoice choice;  // of a new one
  digest::Bytes32 fingerprint{};
  PermissionMode permissionMode{};
  std::string callId;
};

struct SubagentState {
  enum class Doing : std::uint8_t {
    awaitsApproval,
    working,
    interrupted,
    idle,
    stuck,  // it takes no messages until tarv has restarted
  };
  std::string name;
  Doing doing = Doing::idle;
  std::int64_t sinceMs = 0;  // when its work began; 0: it has none
  std::size_t waiting = 0;   // messages that it has not read
  std::optional<sessions::ChildOutcome> lastOutcome;
  std::optional<ReportCadence> report;
  std::string purpose;  // its latest work in one line; may be empty
};

struct SubagentUsage {
  std::string id;
  std::string name;
  TokenUsage usage;
};

class AgentRegistry {
 public:
  // `lead` takes what the subagents have to say.
  explicit AgentRegistry(AgentWorker& lead) : lead_(lead) {}
  ~AgentRegistry();

  // From here on there can be subagents. Both lent until endAll(). Reports are cut to `reportBytes`.
  void open(sessions::Session& session, SubagentHost& host, std::size_t reportBytes);

  // Has the agent hear of work that had ended when tarv stopped, or the run before this one did.
  void deliverOwed();
  // Of subagents that the log says nothing sensible about: each is told once.
  std::vector<std::string> takeNotices();

  enum class Sent : std::uint8_t {
    started,  // on work of its own
    joined,   // the running turn reads it
    queued,   // for the turn after this one
  };
  // To the subagent of that name, which is made if there is none. ChildBusy: it works, and takes no
  // instructions meanwhile. QueueFull, CapacityExceeded, OwnerClosed, ChildUnavailable, ThreadSpawnFailed and
  // errors of the session's log.
  Result<Sent> send(SubagentWork work);

  struct Stopped {
    bool worked = false;
    std::size_t dropped = 0;  // messages that it will not read
  };
  // Returns when its turn has ended, or after a few seconds. ChildNotFound.
  Result<Stopped> stop(std::string_view name);
  // The same, and it is gone for good. Errors also: CloseNotSaved.
  Result<Stopped> close(std::string_view name);

  // Of the open ones, in the order in which they were made.
  Result<std::vector<SubagentState>> list() const;
  // What an open subagent works with; nothing when there is none of that name.
  struct Kept {
    SessionBinding binding;
    std::optional<std::string> profile;  // its name
  };
  Result<std::optional<Kept>> choiceOf(std::string_view name) const;

  // A subagent has something to say to the agent, beside its report.
  // QueueFull while 64 wait; WorkerStopped when nobody hears it.
  Result<> tell(std::string_view id, std::string_view message);

  // What the work of this run has cost, in the order in which they first worked.
  std::vector<SubagentUsage> usage() const;

  // Whether any of them works.
  bool hasActivity() const;
  // Requests of subagents for the agent's permission.
  PendingApprovals& requests() { return requests_; }
  Result<PermissionDecision> decideFor(const PendingApprovals::Entry& request) const;
  // Each gets the answer that the agent would get himself.
  void answerRequests();
  // Nothing goes on before the agent answers them: every subagent that works waits for that.
  bool allAwaitApproval() const;

  // Stops them all and waits until nothing of them runs any more.
  void endAll(std::optional<sessions::CloseCause> cause);

 private:
  struct Agent {
    Agent(std::string id, std::string name) : id(std::move(id)), name(std::move(name)) {}

    const std::string id;  // of its session
    const std::string name;
    AgentWorker worker;
    std::unique_ptr<SubagentConversation> conversation;  // its thread's
    // The registry's lock guards the rest.
    std::optional<SubagentChoice> choice;  // of one that was made in this run
    UserInput task;                        // for its next turn
    std::string callId;                    // that gave it its work
    std::vector<std::string> messages;     // the parent's calls since it was last idle
    std::uint64_t turn = 0;
    std::uint64_t asked = 0;  // the latest request that the parent was told of
    bool works = false;
    bool closing = false;
    std::optional<sessions::CloseCause> endedBy;
    std::jthread thread;  // while it works
  };
  using Lock = std::unique_lock<std::mutex>;

  Agent* find(std::string_view id) const;
  void addUsage(const Agent& agent, const TokenUsage& usage);
  // The open subagent of that name; null when there is none.
  sessions::SessionTreeNode* openNode(sessions::SessionTree& tree, std::string_view name) const;
  Result<Sent> sendToWorking(Agent& agent, SubagentWork work);
  Result<> start(Agent& agent);
  void serve(Agent& agent);
  bool settle(Agent& agent, SubagentTurn turn);
  Stopped cancel(Agent& agent, std::string_view answerToRequests);
  bool awaitEnd(Lock& lock, const Agent& agent);
  void announce(const PendingApprovals::Entry& request);

  AgentWorker& lead_;
  sessions::Session* session_ = nullptr;
  SubagentHost* host_ = nullptr;
  std::size_t reportBytes_ = 0;
  std::optional<sessions::SessionTreeStore> mutable tree_;  // none: the run has no subagents
  PendingApprovals requests_{[this](const PendingApprovals::Entry& entry) { announce(entry); }};

  mutable std::mutex mutex_;  // taken before the workers', the requests' and the tree's
  std::condition_variable ended_;
  std::vector<std::unique_ptr<Agent>> agents_;
  std::vector<SubagentUsage> usage_;
  bool closed_ = false;
};

}  // namespace tarv
