/*
 * Converts a session with its subagents in four stages: it holds the earlier folders, stages a
 * copy of each subagent and then of the session itself, publishes the copies in that order, and
 * moves the earlier folders to the trash. The session is published last and its earlier folder
 * goes last, so its presence in the store marks a finished conversion, and its earlier folder
 * marks cleaning up that is still to be done. An attempt that was cut off is taken up by the next
 * call, which reuses the subagents already stored. What can't be converted is collected as
 * left-out files, and these keep the earlier folders from being deleted.
 */
#include "engine/sessions/conversion/convert.h"

#include <fmt/format.h>

#include <algorithm>
#include <ranges>

#include "engine/base/files/home.h"
#include "engine/base/system/clock.h"
#include "engine/base/system/trace.h"
#include "engine/sessions/child_data.h"
#include "engine/sessions/conversion/convert_session.h"
#include "engine/sessions/conversion/previous_folders.h"
#include "engine/sessions/conversion/trash.h"
#include "engine/sessions/saved_session.h"
#include "engine/sessions/session_folder.h"

namespace tarv::sessions {
namespace {

// A folder that can't be looked up counts as not stored, just like one that isn't there.
bool isStored(SessionStore& store, const std::string& id) {
  const auto folder = store.sessionFolder(id);
  return folder && folder->has_value();
}

// Empty when the session can't be read, was not converted, or has a source record that doesn't
// parse. For removeEarlier each of these is a reason to keep the earlier folder.
std::optional<SourceRecord> sourceOf(SessionStore& store, const std::string& id) {
  const auto saved = readSession(store, id);
  const auto text = saved ? saved->log.state.value(SetKey::v1Source) : std::nullopt;
  return text ? parseSourceRecord(*text, id) : std::nullopt;
}

// Deletes a folder if the store has all of it, as it is now. False when that should be tried again: then the
// folder of the session itself stays, too, since sweepEarlierFolders begins there.
bool removeEarlier(SessionStore& store, const fs::Folder& previous, const HeldPrevious& earlier) {
  // Three things must hold: nothing was left out, the log has the size it had, and the fingerprint
  // is still the same.
  const auto source = sourceOf(store, earlier.id);
  // The fingerprint takes long where the log is; its size shows most changes.
  if (source && source->leftOutCount() == 0 && source->logBytes == logBytes(earlier.folder)) {
    const auto now = fingerprintPrevious(earlier.folder);
    if (now && *now == source->fingerprint) return moveToTrash(previous, earlier.id, "converted");
  }
  log::trace("convert", "event=folder_kept session={} left_out={}", earlier.id,
             source ? source->leftOutCount() : 0);
  // Keeping the folder is the final answer here, not a failure, so the caller goes on to the next
  // one.
  return true;
}

// How the parent's log tells of a subagent whose work is over. Nobody gives work to one that isn't there.
void addChildRecords(std::vector<LogRecord>& to, SessionTreeNode node, bool isThere) {
  // Work that was still active can't go on after the conversion, so it is recorded as interrupted,
  // with its request as the summary.
  const bool wasCutOff = node.active.has_value();
  const ChildOutcome outcome =
      wasCutOff ? ChildOutcome::interrupted : node.lastOutcome.value_or(ChildOutcome::ok);
  // Without active work the last one stands in, since both records need a work id. A node that has
  // nothing but the id c1 gives spawned and finished records for the work "c1", with the outcome
  // ok.
  if (wasCutOff)
    node.summary = summarizeRequest(node.active->text).text;
  else
    node.active = AgentMessage{.id = node.lastWorkId.value_or(node.id),
                               .fingerprint = node.lastRequestFingerprint.value_or(digest::Bytes32())};
  node.report.reset();
  // A subagent whose copy isn't in the store is closed, whatever its phase was. One that is there
  // is closed only if it was persistent and had finished.
  const bool closed = !isThere || (node.persistent && node.phase == ChildPhase::finished);
  to.push_back(ChildSpawned{node.id, node.active->id, writeSpawnData(node)});
  to.push_back(
      ChildFinished{node.id, node.active->id, outcome,
                    writeCloseRecord({.failure = node.lastFailure, .report = false, .closed = closed})});
}

class TreeConversion {
 public:
  TreeConversion(std::shared_ptr<SessionStore> store, fs::Folder previous, const ConversionOptions& options)
      : store_(std::move(store)), previous_(std::move(previous)), options_(options) {}

  Result<Conversion> run(const std::string& id, std::string& reason);

 private:
  Result<> convertChild(const HeldPrevious& child);
  Result<> convertRoot(std::string& reason);
  Result<> publish();
  void tellIfSlow();

  // A session of which the store has a copy, or will have one.
  struct Member {
    StagedSession copy;
    // False for a copy that an earlier attempt has published: it is neither published again nor
    // discarded when this attempt fails.
    bool isNew = true;
  };

  const std::shared_ptr<SessionStore> store_;
  const fs::Folder previous_;
  const ConversionOptions& options_;
  const std::int64_t startMs_ = clock::monotonicMs();
  bool told_ = false;
  PreviousTree tree_;              // held to the end
  std::vector<Member> members_;    // subagents first
  std::vector<LeftOutFile> lost_;  // conversations of subagents
};

// Called before each entry that is staged, so the user hears of it at the first entry after 150
// ms, and only once. A short conversion stays silent.
void TreeConversion::tellIfSlow() {
  constexpr std::int64_t noticeableMs = 150;
  if (told_ || !options_.tell || clock::monotonicMs() - startMs_ < noticeableMs) return;
  told_ = true;
  options_.tell("Converting this session from the previous session format…");
}

Result<> TreeConversion::convertChild(const HeldPrevious& child) {
  // The files left out back then come from the stored source record, so that the result names them
  // again.
  if (isStored(*store_, child.id)) {  // by an attempt that went no further
    const auto source = sourceOf(*store_, child.id).value_or(SourceRecord());
    members_.push_back({{.id = child.id, .leftOut = source.leftOut}, false});
    return {};
  }
  const SessionTreeNode* node = tree_.records.find(child.id);
  StagingPlan plan{.id = child.id, .parent = tree_.sessions[0].id, .onProgress = [this] { tellIfSlow(); }};
  if (node && node->persistent) plan.instructions = node->persistent->instructions;
  std::string reason;
  // An id that the new store can't keep is treated like an unreadable conversation: the subagent
  // is left out and the rest goes on.
  auto staged = isSessionId(child.id) ? stageSession(store_, previous_, child, std::move(plan), reason)
                                      : fail(Error::InvalidSessionFormat);
  if (staged) {
    members_.push_back({std::move(*staged)});
    return {};
  }
  // Other errors, such as those of the disk, say nothing about the subagent's data. They end the
  // whole conversion, so that a later attempt can still take it.
  if (staged.error() != Error::InvalidSessionFormat) return fail(staged.error());
  log::trace("convert", "event=subagent_left_out session={} reason={}", child.id, reason);
  lost_.push_back({child.id, "the conversation", LeftOutCause::unreadable});
  return {};
}

Result<> TreeConversion::convertRoot(std::string& reason) {
  const HeldPrevious& root = tree_.sessions[0];
  StagingPlan plan{.id = root.id, .onProgress = [this] { tellIfSlow(); }};
  // In the session's own source record a lost subagent c2 appears as the file "subagent c2" of the
  // session. That makes its leftOutCount more than zero, which removeEarlier checks.
  for (const LeftOutFile& lost : lost_)  // its own folder stays, too, since it names them
    plan.leftOut.push_back(lost.session == root.id
                               ? lost
                               : LeftOutFile{root.id, "subagent " + lost.session, LeftOutCause::unreadable});
  const auto isThere = [&](const std::string& id) {
    return std::ranges::any_of(members_, [&](const Member& member) { return member.copy.id == id; });
  };
  for (const SessionTreeNode& node : tree_.records.nodes)
    if (isSessionId(node.id)) addChildRecords(plan.children, node, isThere(node.id));
  // Subagents that were found although the records don't list them get a bare node, so that the
  // new log names them, too.
  for (const Member& member : members_)
    if (!tree_.records.find(member.copy.id)) addChildRecords(plan.children, {.id = member.copy.id}, true);
  StagedSession staged = TRY(stageSession(store_, previous_, root, std::move(plan), reason));
  // The plan's entries come first in the staged list, in the order of lost_. They are put back in
  // their first form, with the subagent's own id, because describeLeftOut names the owner and the
  // folder by it.
  std::ranges::copy(lost_, staged.leftOut.begin());
  members_.push_back({std::move(staged)});
  return {};
}

// The session itself comes last: until it is there, the next attempt begins anew and finds its subagents.
Result<> TreeConversion::publish() {
  const fs::Folder& root = *TRY(store_->root());
  for (const Member& member : members_)
    if (member.isNew) TRY(publishStaged(root, member.copy.id));
  // Comes before any earlier folder is removed, so that a power cut can't take both the new copy
  // and the old one.
  return fs::sync(root);
}

Result<Conversion> TreeConversion::run(const std::string& id, std::string& reason) {
  bool subagentsLost = false;
  // The sessions stay held in tree_ until this object is destroyed, so no one who respects the
  // hold changes them between the copying and the removal.
  tree_ = TRY(holdWithSubagents(previous_, id, options_.lockWaitMs, subagentsLost));
  if (subagentsLost) lost_.push_back({id, "its subagents", LeftOutCause::unreadable});
  for (const std::string& child : tree_.unreadable)
    lost_.push_back({child, "the conversation", LeftOutCause::unreadable});
  // Must follow the wait for the hold, since the other process may have finished in the meantime.
  // The empty result has 0 members.
  if (isStored(*store_, id)) return Conversion();  // by another tarv, while this one waited
  emptyTrash(previous_);
  // A lambda, so that a TRY in it returns to this point and the staged copies can be discarded
  // below.
  const auto converted = [&]() -> Result<> {
    for (const HeldPrevious& child : std::span(tree_.sessions).subspan(1)) TRY(convertChild(child));
    TRY(convertRoot(reason));
    return publish();
  }();
  if (!converted) {
    if (const auto root = store_->root())
      for (const Member& member : members_)
        if (member.isNew) (void)discardStaged(**root, member.copy.id);
    return fail(converted.error());
  }
  bool finished = true;
  // Runs from the last subagent to the session itself. The first false stops all further removals,
  // so the session's folder is still there for sweepEarlierFolders. The conversion counts as done
  // either way.
  for (const HeldPrevious& earlier : std::views::reverse(tree_.sessions))
    finished = finished && removeEarlier(*store_, previous_, earlier);
  // Counts subagents stored by an earlier attempt, too; they add no turns or files, as only their
  // ids and left-out files are known here.
  Conversion result{.members = members_.size()};
  for (Member& member : members_) {
    result.turns += member.copy.turns;
    result.files += member.copy.files;
    std::ranges::move(member.copy.leftOut, std::back_inserter(result.leftOut));
  }
  log::trace("convert", "action=Converted session={} members={} turns={} files={} ms={}", id, result.members,
             result.turns, result.files, clock::monotonicMs() - startMs_);
  return result;
}

}  // namespace

Result<Conversion> convertSession(const std::shared_ptr<SessionStore>& store, const std::string& id,
                                  const ConversionOptions& options, std::string& reason) {
  auto previous = TRY(store->previousStore());
  if (!isPreviousSession(*store, id))
    return fail(Error::SessionNotFound);  // a subagent's comes with its parent's
  if (!isSessionId(id)) {
    reason = fmt::format("the session id {} is not one the new store can keep", id);
    return fail(Error::InvalidSessionFormat);
  }
  const SessionIndex index = TRY(IndexFile::read(*TRY(store->root())));
  // A session that the user deleted must not come back from an earlier folder. One that the index
  // knows as not deleted, but whose copy is gone, may be converted again.
  if (const IndexedSession* known = index.find(id); known && known->deleted && !isStored(*store, id)) {
    reason = fmt::format("the session {} was deleted from the new store", id);
    return fail(Error::InvalidSessionFormat);
  }
  return TreeConversion(store, std::move(*previous), options).run(id, reason);
}

void sweepEarlierFolders(SessionStore& store, const std::string& id) {
  // A cheap test that ends most calls: the session's own earlier folder is removed last, so
  // without it there is nothing left to sweep.
  if (!fs::exists(fs::here, resolveHomeFolder(store.userHome(), {"sessions", id}))) return;
  const auto saved = readSession(store, id);
  if (!saved || !saved->log.state.value(SetKey::v1Source)) return;
  const auto previous = store.previousStore();
  if (!previous || !*previous) return;
  std::vector<std::string> ids;
  for (const ChildRecord& child : saved->log.state.children) ids.push_back(child.id);
  // The session goes last, as in the conversion: if a subagent's folder can't be removed now, the
  // return below leaves the session's folder as the mark for the next sweep.
  ids.push_back(id);
  for (const std::string& member : ids) {
    if (!isPreviousId(member)) continue;
    // Waits for nobody: a folder that someone holds ends the sweep until another time. An empty
    // hold has nothing to remove and is passed over.
    const auto held = holdPrevious(**previous, member, 0);
    if (!held || (*held && !removeEarlier(store, **previous, **held))) return;
  }
}

std::string describeLeftOut(const LeftOutFile& file, std::string_view opened) {
  // For the opened session s1, the file "the conversation" of c2 reads "without the conversation
  // of its subagent c2", and the folder named is that of c2.
  const std::string owner = file.session == opened ? "" : fmt::format(" of its subagent {}", file.session);
  return fmt::format(
      "This session was converted without {}{} because {}. Its earlier folder {}/sessions/{} keeps it.",
      file.file, owner, reasonOf(file), home::homeWord(), file.session);
}

}  // namespace tarv::sessions
