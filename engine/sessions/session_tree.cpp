/*
 * Turns the child records of a session into a tree of subagents, and changes to that tree back
 * into records. The first call that needs the tree builds it with nodeOf and keeps it in cached_;
 * later calls work on that. A commit compares the new tree with the cached one node by node,
 * collects the records for work that ended or began and replaces the cache only after the session
 * has taken them. mutex_ is held throughout, and load expects its caller to hold it.
 */
#include "engine/sessions/session_tree.h"

#include <algorithm>

#include "engine/sessions/child_data.h"
#include "engine/sessions/session.h"

namespace tarv::sessions {
namespace {

// The node of a child whose record makes sense.
std::optional<SessionTreeNode> nodeOf(const ChildRecord& child, UnreadableChild& unreadable) {
  SpawnData spawn;
  // A child without spawn data still gets a node, with defaults. Data that is there but can't be
  // read, or has no proper fingerprint, costs the child its node; the agent's name is kept for
  // takeUnreadable if it was readable.
  if (child.spawnData) {
    auto read = readSpawnData(*child.spawnData, child.id);
    if (read) unreadable.agent = read->agent;
    if (!read || !read->fingerprinted) return std::nullopt;
    spawn = std::move(*read);
  }
  SessionTreeNode node{.id = child.id,
                       .summary = std::move(spawn.purpose),
                       .profile = std::move(spawn.profile),
                       .report = spawn.report,
                       .startedWith = std::move(spawn.startedWith),
                       .workGeneration = 1};
  if (spawn.agent) node.persistent = PersistentAgent{.agent = *spawn.agent};
  if (child.open) {
    node.phase = ChildPhase::running;
    spawn.work.id = child.workId;
    spawn.work.receiver = spawn.agent.value_or("");
    spawn.work.text = node.summary;
    node.active = std::move(spawn.work);
    return node;
  }
  ChildOutcome outcome = child.outcome.value_or(ChildOutcome::ok);
  CloseRecord end = readCloseData(child.finishData, outcome, spawn.work.sender, spawn.report.has_value());
  // A child that isn't persistent is finished when its work ends. A persistent one is finished
  // only when it was closed; otherwise it can go on, from interrupted or idle. A missing outcome
  // counts as ok here, but lastOutcome stays empty.
  node.phase = end.closed || !node.persistent         ? ChildPhase::finished
               : outcome == ChildOutcome::interrupted ? ChildPhase::interrupted
                                                      : ChildPhase::idle;
  node.lastWorkId = child.workId;
  if (spawn.fingerprinted) node.lastRequestFingerprint = spawn.work.fingerprint;
  node.lastOutcome = child.outcome;
  node.lastFailure = std::move(end.failure);
  node.reportDue = end.report;
  if (end.closed) node.closedBy = end.by;
  node.closeCause = end.cause;
  return node;
}

// Only persistent subagents can be closed. The others reach the same phase simply by ending.
bool isClosed(const SessionTreeNode& node) {
  return node.persistent && node.phase == ChildPhase::finished;
}

// The record for the end of the last work. lastWorkId must be set; addChanges has compared it with
// the work that was active.
Result<LogRecord> finished(const SessionTreeNode& node) {
  if (!node.lastOutcome || *node.lastOutcome == ChildOutcome::lost) return fail(Error::InvalidState);
  ChildFinished end{.child = node.id, .workId = *node.lastWorkId, .outcome = *node.lastOutcome};
  bool closed = isClosed(node);
  // Data is written only when there is something to say. An interruption is the exception: without
  // data it would be read as one that still has to be reported, so it says explicitly that it has
  // not.
  if (node.lastFailure || node.closedBy || node.closeCause || node.reportDue || closed)
    end.data = writeCloseRecord({.failure = node.lastFailure,
                                 .report = node.reportDue,
                                 .by = node.closedBy,
                                 .cause = node.closeCause,
                                 .closed = closed});
  else if (end.outcome == ChildOutcome::interrupted)
    end.data = R"({"report":false})";
  return end;
}

// A subagent that was closed while it had nothing to do: the log knows ends only of work, so that its last
// work begins and ends once more.
void addIdleClose(std::vector<LogRecord>& records, const SessionTreeNode& node) {
  SessionTreeNode again = node;
  // Nobody waits for a report on work that is only repeated to carry the close. A subagent that
  // never worked uses its own id as the work's id.
  again.report.reset();
  again.active = AgentMessage{.id = node.lastWorkId.value_or(node.id),
                              .fingerprint = node.lastRequestFingerprint.value_or(digest::Bytes32())};
  records.push_back(ChildSpawned{node.id, again.active->id, writeSpawnData(again)});
  records.push_back(ChildFinished{node.id, again.active->id, node.lastOutcome.value_or(ChildOutcome::ok),
                                  writeCloseRecord({.by = node.closedBy, .closed = true})});
}

Result<> addChanges(std::vector<LogRecord>& records, SessionTreeNode& node, const SessionTreeNode* before) {
  const AgentMessage* was = before && before->active ? &*before->active : nullptr;
  // The same work is still active, so nothing is recorded, even if other fields of the node
  // differ.
  bool goesOn = was && node.active && node.active->id == was->id;
  if (goesOn) return {};
  if (was) {
    // Work that was active may only disappear by ending: the node must name it as its last work.
    // Its end is recorded before the next beginning.
    if (node.lastWorkId != was->id) return fail(Error::InvalidState);
    records.push_back(TRY(finished(node)));
  } else if (before && !node.active && isClosed(node) && !isClosed(*before)) {
    addIdleClose(records, node);
  }
  if (!node.active) return {};
  // Also changes the tree that commit is about to cache, so that it has the same summary as one
  // read from the log.
  node.summary = summarizeRequest(node.active->text).text;
  records.push_back(ChildSpawned{node.id, node.active->id, writeSpawnData(node)});
  return {};
}

}  // namespace

// The pointer leads into `nodes` and is good only until that changes. Null when there is no such
// child.
const SessionTreeNode* SessionTree::find(std::string_view id) const {
  auto node = std::ranges::find(nodes, id, &SessionTreeNode::id);
  return node == nodes.end() ? nullptr : &*node;
}

const SessionTreeNode* SessionTree::findByName(std::string_view agent) const {
  auto node = std::ranges::find_if(
      nodes, [&](const SessionTreeNode& n) { return n.persistent && n.persistent->agent == agent; });
  return node == nodes.end() ? nullptr : &*node;
}

// With the lock held.
Result<> SessionTreeStore::load() {
  if (cached_) return {};
  SessionTree tree{.parentId = session_.id()};
  std::vector<UnreadableChild> unreadable;
  for (const ChildRecord& child : session_.children()) {
    // Two records for one id fail the whole load. cached_ is set only at the very end, so after a
    // failure the next call tries again.
    if (tree.find(child.id)) return fail(Error::InvalidState);
    UnreadableChild left{.id = child.id};
    auto node = nodeOf(child, left);
    if (!node) {
      unreadable.push_back(std::move(left));
      continue;
    }
    if (tree.nodes.size() == SessionTree::mostNodes) {
      // Nobody goes on with the oldest that has ended.
      const auto ended = std::ranges::find_if(tree.nodes, [](const SessionTreeNode& one) {
        return !one.active && one.phase == ChildPhase::finished;
      });
      // With the tree full and every child in it still active or able to go on, none may be
      // dropped.
      if (ended == tree.nodes.end()) return fail(Error::StateTooLarge);
      tree.nodes.erase(ended);
    }
    tree.nodes.push_back(std::move(*node));
  }
  cached_ = std::move(tree);
  unreadable_ = std::move(unreadable);
  return {};
}

Result<SessionTree> SessionTreeStore::snapshot() {
  std::scoped_lock lock(mutex_);
  TRY(load());
  return *cached_;
}

Result<> SessionTreeStore::commit(SessionTree tree) {
  if (tree.parentId != session_.id()) return fail(Error::InvalidParentId);
  std::scoped_lock lock(mutex_);
  TRY(load());
  // Children can be added but not removed: every cached one must be in the new tree.
  for (const SessionTreeNode& stored : cached_->nodes)
    if (!tree.find(stored.id)) return fail(Error::InvalidState);
  std::vector<LogRecord> records;
  // All records are collected before the first is written, so a node that is refused leaves the
  // log and the cache as they were.
  for (SessionTreeNode& node : tree.nodes) TRY(addChanges(records, node, cached_->find(node.id)));
  if (!records.empty()) TRY(session_.recordChildren(std::move(records)));
  cached_ = std::move(tree);
  return {};
}

std::vector<UnreadableChild> SessionTreeStore::takeUnreadable() {
  std::scoped_lock lock(mutex_);
  (void)load();
  // Loads first, so that this also works before anybody asked for a snapshot. The exchange empties
  // the list.
  return std::exchange(unreadable_, {});
}

}  // namespace tarv::sessions
