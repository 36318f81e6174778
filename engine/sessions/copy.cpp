/*
 * Builds a new session from the records of another, for a fork or a recovery. The source's log is
 * read and cut before a turn that still runs; then its subagents are copied and published, and
 * after them the session that names them. Files of tools and lines of the index follow once the
 * logs are in place. A subagent that can't be copied is passed over, but if the session itself
 * can't be published, the copied subagents are removed again. A source in the previous format is
 * converted before a fork, while its recovery is done elsewhere.
 */
#include "engine/sessions/copy.h"

#include "engine/base/system/trace.h"
#include "engine/sessions/child_data.h"
#include "engine/sessions/conversion/convert.h"
#include "engine/sessions/conversion/previous_sessions.h"
#include "engine/sessions/line.h"
#include "engine/sessions/log_copy.h"
#include "engine/sessions/saved_session.h"
#include "engine/sessions/session_folder.h"
#include "engine/sessions/store_error.h"
#include "engine/sessions/tool_files.h"

namespace tarv::sessions {
namespace {

constexpr std::string_view forkTitleEnd = " (fork)";

// What waited for a turn belongs to the session that runs it.
std::vector<LogRecord> withdrawInputs(const SessionLogState& state) {
  std::vector<LogRecord> records;
  for (const OpenInput& input : state.openInputs) records.push_back(InputWithdrawn{input.id});
  return records;
}

// The new log can refer to blobs of the source, which are handed over along with it.
Result<> publish(SessionStore& store, const std::string& id, std::string_view log, const LogSource& source) {
  const fs::Folder& root = *TRY(store.root());
  SessionFolder files = TRY(publishFolder(root, id, log, source.blobs ? &source.blobs : nullptr));
  // The result waits until the folder is released, so that this happens after a failed sync, too.
  // The root is synced last, as that makes the new folder's name durable.
  const Result<> kept = named(fs::sync(files.folder));
  files.release();
  TRY(kept);
  return named(fs::sync(root));
}

// Its work is over in the copy, and nobody waits for a report.
CloseRecord closeRecordOf(const ChildRecord& child, ChildOutcome outcome) {
  CloseRecord end = readCloseData(child.finishData, outcome, Sender::parent, false);
  end.report = false;
  end.unrun.reset();
  // A reason for failure stays only with the outcome it explains: a subagent that still worked
  // becomes cancelled and loses it, a failed one keeps its "no luck".
  if (outcome != ChildOutcome::failed) end.failure.reset();
  if (!end.closed) end.by.reset();
  return end;
}

// One whose parent has yet to hear of it, or that was lost, is of no use to the copy.
bool isWorthCopying(const ChildRecord& child) {
  // A missing outcome counts as ok, and a missing report as none pending. A subagent that is still
  // open is copied whatever its data says.
  const ChildOutcome outcome = child.outcome.value_or(ChildOutcome::ok);
  return child.open ||
         (outcome != ChildOutcome::lost &&
          !readCloseData(child.finishData, outcome, Sender::parent, false).report.value_or(false));
}

// Good for one run: it collects its answer in copy_ and moves it out at the end. The id and
// workspace in there must be set before subagents are copied, since their first records take both
// over.
class Copier {
 public:
  Copier(std::shared_ptr<SessionStore> store, std::string source)
      : store_(std::move(store)), source_(std::move(source)) {}

  Result<SessionCopy> run(bool isFork);

 private:
  std::vector<LogRecord> copyAgents(const CopiedRecords& parent);
  Result<std::string> copyAgent(const ChildRecord& agent, std::uint64_t untilMs);
  Result<> addToIndex(const std::string& id, std::optional<std::string> parent) const;

  const std::shared_ptr<SessionStore> store_;
  const std::string source_;
  SessionCopy copy_;
  std::vector<std::pair<std::string, std::string>> agents_;  // of the source, and its copy
};

// As the subagent was when the last of the copied records was written.
Result<std::string> Copier::copyAgent(const ChildRecord& agent, std::uint64_t untilMs) {
  const SavedSession saved = TRY(readSession(*store_, agent.id));
  const CopiedRecords records = TRY(copyRecords(saved.source.log, saved.log, {.timeMs = untilMs}));
  std::vector<LogRecord> own = withdrawInputs(records.state);
  // No engine runs this turn in the copy, so it is closed as interrupted there.
  if (records.state.openTurn)
    own.push_back(TurnInterrupted{*records.state.openTurn, InterruptReason::cancel});
  const SessionCreated created{.id = newSessionId(),
                               .workspace = copy_.workspace,
                               .child = true,
                               .host = SessionHost::child,
                               .parent = copy_.id,
                               .forkedFrom = ForkOrigin{agent.id}};
  TRY(publish(*store_, created.id, TRY(writeCopiedLog(records, saved.log.version, created, own)),
              saved.source));
  return created.id;
}

std::vector<LogRecord> Copier::copyAgents(const CopiedRecords& parent) {
  std::vector<LogRecord> records;
  for (const ChildRecord& agent : parent.state.children) {
    if (!isWorthCopying(agent)) continue;
    // The limit is the time of the parent's last copied record, so a subagent's copy holds nothing
    // from the part of the parent that was cut off.
    const auto id = copyAgent(agent, parent.lastMs);
    if (!id) {  // the conversation is worth more
      log::trace("session", "event=agent_not_copied agent={} error={}", agent.id, errorName(id.error()));
      continue;
    }
    agents_.emplace_back(agent.id, *id);
    // What was still open has no outcome of its own and ends as cancelled; the others keep theirs.
    const ChildOutcome outcome =
        agent.open ? ChildOutcome::cancelled : agent.outcome.value_or(ChildOutcome::cancelled);
    // The copied log names the new id instead of the source's, so that removing or continuing the
    // copy doesn't touch the source's subagents.
    records.push_back(ChildSpawned{*id, agent.workId, agent.spawnData});
    records.push_back(
        ChildFinished{*id, agent.workId, outcome, writeCloseRecord(closeRecordOf(agent, outcome))});
  }
  return records;
}

// Whoever opens a session writes its line of the index when it closes it.
Result<> Copier::addToIndex(const std::string& id, std::optional<std::string> parent) const {
  const auto host = parent ? SessionHost::child : SessionHost::ask;
  // Opening and closing at once is done just for that line.
  return TRY(SessionJournal::open(store_, id, {.host = host, .parent = std::move(parent)}))->close();
}

Result<SessionCopy> Copier::run(bool isFork) {
  const SavedSession saved = TRY(readSession(*store_, source_));
  if (saved.log.created.child) return fail(Error::NotFound);
  // An open turn sets the limit, and its records stay out. Without one, the copy goes to the end
  // of the log.
  const CopiedRecords records =
      TRY(copyRecords(saved.source.log, saved.log, {.turn = saved.log.state.openTurn}));
  // A fork of a session without an ended turn is allowed, a recovery isn't.
  if (!isFork && records.state.turns() == 0) return fail(Error::InvalidForkPoint);
  copy_.turns = TRY(readHistory(saved.source, saved.log.state, nullptr, &copy_.damagedTurns)).size();
  copy_.workspace = records.state.text(SetKey::workspace).value_or(saved.log.created.workspace);
  // Has to come before copyAgents, which writes this id as the parent.
  copy_.id = newSessionId();

  std::vector<LogRecord> own = withdrawInputs(records.state);
  std::ranges::move(copyAgents(records), std::back_inserter(own));
  // What the user allowed or denied since holds here, too.
  const auto& permissions = saved.log.state.value(SetKey::permissions);
  // Read from the whole source, not from the cut records: a permission given during the running
  // turn would be lost otherwise. Equal values need no record.
  if (permissions && permissions != records.state.value(SetKey::permissions))
    own.push_back(SetValue{SetKey::permissions, *permissions, {}});
  const std::string title = records.state.text(SetKey::title).value_or("");
  // "Lamp" becomes "Lamp (fork)", and a fork of that keeps the name as it is. A recovery never
  // changes the title.
  if (isFork && !title.empty() && !title.ends_with(forkTitleEnd))
    own.push_back(SetValue{SetKey::title, lineString(title + std::string(forkTitleEnd)), {}});

  const SessionCreated created{.id = copy_.id,
                               .workspace = copy_.workspace,
                               .host = SessionHost::ask,
                               .parent = {},
                               .forkedFrom = ForkOrigin{source_}};
  const auto log = writeCopiedLog(records, saved.log.version, created, own);
  const Result<> published = log ? publish(*store_, copy_.id, *log, saved.source) : fail(log.error());
  if (!published) {
    // These were published before the session that would name them, so without it they would be
    // left behind with no parent.
    for (const auto& [agent, copied] : agents_) (void)removeFolder(*TRY(store_->root()), copied);
    return fail(published.error());
  }
  copy_.filesComplete = copyToolFiles(*store_, source_, copy_.id);
  for (const auto& [agent, copied] : agents_) {
    // With &= the files of each subagent are copied even after an earlier copy was incomplete; a
    // plain && would skip them.
    copy_.filesComplete &= copyToolFiles(*store_, agent, copied);
    (void)addToIndex(copied, copy_.id);
  }
  copy_.agents = agents_.size();
  TRY(addToIndex(copy_.id, {}));
  return std::move(copy_);
}

}  // namespace

Result<SessionCopy> forkSession(const std::shared_ptr<SessionStore>& store, const std::string& id) {
  // Only a session without a folder in today's store is converted. If the conversion doesn't find
  // it either, the Copier goes on and gives the error when it reads the source.
  if (!TRY(store->sessionFolder(id))) {
    std::string reason;
    const auto converted = convertSession(store, id, {}, reason);
    if (!converted && converted.error() != Error::SessionNotFound) return fail(converted.error());
  }
  return Copier(store, id).run(true);
}

Result<SessionCopy> recoverSession(const std::shared_ptr<SessionStore>& store, const std::string& id) {
  if (!TRY(store->sessionFolder(id))) return recoverPreviousSession(store, id);
  return Copier(store, id).run(false);
}

}  // namespace tarv::sessions
