// How a running turn gets into the session's log.
#include <fmt/format.h>

#include "engine/base/digest/digest.h"
#include "engine/base/files/files.h"
#include "engine/base/files/paths.h"
#include "engine/base/system/env.h"
#include "engine/base/system/trace.h"
#include "engine/base/text/text.h"
#include "engine/sessions/blobs.h"
#include "engine/sessions/cancel_marks.h"
#include "engine/sessions/line.h"
#include "engine/sessions/saved_result.h"
#include "engine/sessions/session.h"
#include "engine/sessions/stored_values.h"
#include "engine/sessions/title.h"
#include "engine/sessions/turn_items.h"

namespace tarv::sessions {
namespace {

constexpr auto lockLimit = std::chrono::seconds(1);

// Data of exactly maxInlineBytes still stays in the line; records other than items don't count as
// large.
bool isLarge(const LogRecord& record) {
  const auto* item = std::get_if<Item>(&record);
  return item && item->data.size() > blobs::maxInlineBytes;
}

}  // namespace

// An empty write is enough, because write puts TurnStarted into the batch itself when no turn is
// open.
Result<> Session::openTurn() {
  if (turn_) return {};
  return write({});
}

// Writes records of the turn, which opens it when none is open.
Result<> Session::write(Records records, Records ending) {
  Records batch = TRY(namesToRecord());
  // Built aside from turn_, so that a failed opening commit leaves the turn unopened and the next
  // write starts it again.
  OpenTurn opened;
  bool opens = !turn_;
  if (opens) {
    opened.continues = continues_;
    batch.push_back(TurnStarted{});
    // A count of 0 gives {"extends":true}, a count of 2 gives {"extends":true,"crashes":2}.
    if (continues_)
      batch.push_back(Item{.type = "turn_continued",
                           .data = *continues_ == 0
                                       ? R"({"extends":true})"
                                       : fmt::format(R"({{"extends":true,"crashes":{}}})", *continues_)});
  }
  OpenTurn& turn = opens ? opened : *turn_;
  // Goes on from the count of the last write: with 3 captures and a count of 1, the second and
  // third are added. A restarted turn counts from the start, so all of them are written again.
  for (; turn.captures < captures_.size(); ++turn.captures)
    records.push_back(Item{.type = "workspace_capture", .data = captures_[turn.captures]});
  // A restart skips this early commit: its log exists already, and the reset must share one commit
  // with the rewritten turn.
  if (opens && !restarts_ && std::ranges::any_of(records, isLarge)) {  // blobs need the session's folder
    TRY(journal_->commit(std::move(batch)));
    batch = {};
    // The reference turn still points to opened, so captures counted there are not yet counted in
    // turn_. If storing a blob fails, the next write adds them again.
    turn_.emplace().continues = continues_;  // it is open, even when a blob can't be stored now
    continues_.reset();
  }
  TRY(storeLarge(records));
  std::ranges::move(records, std::back_inserter(batch));
  // Must come before the reset is put in front: otherwise the blobs would hang on the superseded
  // item of the old turn instead of an item of the new one.
  bool attached = attachBlobs(batch);
  if (ending.empty() && cancelled_ && !turn.cancelMarked && !isMarkDeferred()) {
    batch.push_back(TurnCancelling{});
    turn.cancelMarked = true;
  }
  if (usageDue_) batch.push_back(SetValue{SetKey::usage, usageText()});
  std::ranges::move(ending, std::back_inserter(batch));
  // Goes to the very front, to close the old turn before the new one starts. A restart thus
  // commits superseded, TurnInterrupted, the names, TurnStarted, the items, usage if due, then the
  // ending.
  if (restarts_) {
    const LogRecord reset[] = {Item{.type = "superseded", .data = "{}"},
                               TurnInterrupted{.reason = InterruptReason::failed}};
    batch.insert(batch.begin(), std::begin(reset), std::end(reset));
  }
  if (!batch.empty()) TRY(journal_->commit(std::move(batch)));
  // From here on the batch is in the log. A failed commit returns above, so a restart, pending
  // blobs and due usage are left for the next write.
  restarts_ = false;
  if (attached) pendingBlobs_.clear();
  usageDue_ = false;
  savedDue_.clear();
  if (opens) {
    turn_ = opened;
    continues_.reset();
  }
  return {};
}

// Data too long for a line goes into blobs.
Result<> Session::storeLarge(Records& records) {
  for (LogRecord& record : records) {
    if (!isLarge(record)) continue;
    auto& item = std::get<Item>(record);
    std::string blob = TRY(journal_->storeBlob(item.data, true));
    item.blobs = {std::move(blob)};
    item.data = blobs::reference(item.blobs[0]);
  }
  return {};
}

// The first item refers to all blobs that no record has named yet. False without an item.
bool Session::attachBlobs(Records& batch) const {
  auto first =
      std::ranges::find_if(batch, [](const LogRecord& r) { return std::holds_alternative<Item>(r); });
  if (first == batch.end()) return false;
  std::vector<std::string>& ids = std::get<Item>(*first).blobs;
  for (const std::string& id : pendingBlobs_)
    if (std::ranges::find(ids, id) == ids.end()) ids.push_back(id);
  return true;
}

// What of the turn is not in the log yet; then how it ended.
Result<> Session::writeNew(const UserInput& user, const TurnRecord& turn, Records end, Records marks) {
  // Works on a copy: if the write fails, turn_ still has the old account and the next call takes
  // the same records again. After restartTurn it starts empty, so the whole turn is taken.
  RecordedTurn next = turn_ ? turn_->recorded : RecordedTurn();
  Records records = next.takeNew(user, turn);
  std::ranges::move(end, std::back_inserter(records));
  if (records.empty() && marks.empty() && turn_) return {};
  TRY(write(std::move(records), std::move(marks)));
  turn_->recorded = std::move(next);
  return {};
}

// The turn as it stands in the log doesn't hold any more: readers leave it out, and it is written again. Both
// in one write, so that a crash leaves one of the two.
void Session::restartTurn() {
  log::trace("session", "event=turn_restarted session={}", id());
  restarts_ = true;
  continues_ = turn_->continues;
  turn_.reset();
}

// Whole outputs and images of results that nobody has saved yet.
Result<> Session::saveOutputs(const TurnRecord& turn) {
  std::size_t finished = finishedSteps(turn);
  // Applies to the first step of the loop, then exchange sets it to 0. With 2 steps and 1 result
  // recorded, step 2 is saved from its second result on and step 3 from its first.
  std::size_t saved = turn_ ? turn_->recorded.resultsOfRunningStep() : 0;
  for (std::size_t step = turn_ ? turn_->recorded.steps() : 0; step < finished; ++step)
    for (const ToolResult& result : std::span(turn.steps[step].results).subspan(std::exchange(saved, 0)))
      TRY(saveOutput(result));
  return {};
}

// The returned ids are not needed here, as storeBlob leaves them in pendingBlobs_ for the next
// write to attach.
Result<> Session::saveOutput(const ToolResult& result) {
  if (result.outputHandle.empty()) TRY(storeBlob(result.output));
  if (result.imageHandle.empty() && !result.images.empty()) TRY(storeBlob(imageBlocks(result.images)));
  return {};
}

Result<std::string> Session::storeBlob(std::string_view bytes) {
  if (!journal_->exists()) TRY(openTurn());
  std::string blob = TRY(journal_->storeBlob(bytes, false));
  if (std::ranges::find(pendingBlobs_, blob) == pendingBlobs_.end()) pendingBlobs_.push_back(blob);
  return blob;
}

Result<> Session::saveStep(const RecoveryCheckpoint& checkpoint) {
  Lock lock(mutex_);
  // What is logged can't be taken back, so a checkpoint that doesn't match it forces a restart: 3
  // recorded steps against 2 finished ones, say, or a running step that no longer fits.
  if (turn_ && (turn_->recorded.steps() > finishedSteps(checkpoint.turn) ||
                !turn_->recorded.runningStepFits(checkpoint.turn)))
    restartTurn();
  TRY(saveOutputs(checkpoint.turn));
  Records partial;
  if (!text::trim(checkpoint.assistant).empty()) items::addRunningText(partial, checkpoint.assistant);
  return writeNew(checkpoint.user, checkpoint.turn, std::move(partial));
}

Result<> Session::saveToolResult(const ToolResult& result) {
  Lock lock(mutex_);
  if (!turn_) return {};
  TRY(saveOutput(result));
  RecordedTurn next = turn_->recorded;
  Records records = next.takeResult(result);
  if (records.empty()) return {};
  TRY(write(std::move(records)));
  turn_->recorded = std::move(next);
  return {};
}

Result<> Session::commitTurn(const ConversationFrame& frame, std::string_view language) {
  // The branches below dereference interrupted for whatever is not an AnsweredTurn, so a summary
  // has to be refused here.
  if (std::holds_alternative<CompactedSummary>(frame)) return fail(Error::InvalidConversationFrame);
  if (held_) return fail(Error::TurnEndHeld);
  const UserInput& user = *inputOf(frame);
  const TurnRecord& turn = *recordOf(frame);
  Lock lock(mutex_);
  const auto* interrupted = std::get_if<InterruptedTurn>(&frame);
  if (turn_ && !(turn_->recorded.fits(user, turn) && turn_->recorded.runningStepFits(turn, interrupted)))
    restartTurn();
  TRY(saveOutputs(turn));

  Records end;
  Records marks;
  if (const auto* answered = std::get_if<AnsweredTurn>(&frame)) {
    items::addEnd(end, *answered);
    marks.push_back(TurnCommitted{});
  } else if (interrupted->stopped) {  // history that is brought in: readers know it by the missing end
    if (interrupted->assistant) items::addRunningText(end, *interrupted->assistant);
    if (interrupted->call) items::addRunning(end, *interrupted->call);
    marks.push_back(TurnInterrupted{.reason = InterruptReason::crash});
  } else {
    items::addEnd(end, *interrupted, turn_ && turn_->recorded.holdsCall(interrupted->call));
    marks.push_back(
        TurnInterrupted{.reason = interrupted->failed ? InterruptReason::failed : InterruptReason::cancel});
  }
  bool newLanguage = !language.empty() && language != language_;
  if (newLanguage) marks.push_back(SetValue{SetKey::language, lineString(language)});
  // An untitled result is not stored and leaves titled_ false, so a later turn can still give the
  // title. A proposed title is used just when displayTitle returns something to replace.
  auto title = titled_ ? std::nullopt : displayTitle(user);
  if (title && !proposedTitle_.empty()) title->title = proposedTitle_;
  bool newTitle = title && title->title != untitled;
  if (newTitle) marks.push_back(SetValue{SetKey::title, lineString(title->title)});
  TRY(writeNew(user, turn, std::move(end), std::move(marks)));
  // language_ and titled_ change after the write has succeeded, so after a failure the next commit
  // offers both values again.
  if (newLanguage) language_ = language;
  titled_ = titled_ || newTitle;
  forgetTurn();
  return {};
}

// Captures and the cancel request belong to one turn; if they were kept, the next turn would log
// them.
void Session::forgetTurn() {
  turn_.reset();
  captures_.clear();
  cancelled_ = false;
}

Result<> Session::storeImages(UserInput& input) {
  Lock lock(mutex_);
  for (ImageEntry& image : input.images) {
    if (!image.data || image.snapshotSha256.empty()) continue;
    auto stored = digest::sha256Hex(*image.data) == image.snapshotSha256 ? storeBlob(*image.data)
                                                                         : fail(Error::ImageDigestMismatch);
    // One image that can't be stored doesn't stop the others; it keeps its bytes and gets no
    // blobPath.
    if (!stored) {
      log::trace("session", "event=image_not_stored session={} image={} error={}", id(), image.id,
                 errorName(stored.error()));
      continue;
    }
    LogSource source = TRY(journal_->source());
    image.blobPath = paths::join({source.blobPath, *stored});
    image.data.reset();
  }
  return {};
}

Result<> Session::saveCallStatus(const StatusRecord& status) {
  Lock lock(mutex_);
  if (!turn_) return {};
  Records records;
  items::addRetries(records, status);
  return write(std::move(records));
}

Result<> Session::recordRecovery(const ModelRecovery& recovery) {
  Lock lock(mutex_);
  if (!turn_) return fail(Error::NoOpenTurn);
  Records records;
  records.push_back(Item{.type = "model_recovery", .data = writeRecoveryState(recovery)});
  return write(std::move(records));
}

void Session::addCapture(std::string capture) {
  Lock lock(mutex_);
  captures_.push_back(std::move(capture));
}

void Session::markCancelled() {
  // Set before the attempt and without mutex_, so that a write already under way can still add the
  // mark. tryCancelMark doesn't wait for the mutex; when it fails, the mark is owed.
  cancelled_ = true;
  if (!tryCancelMark()) cancelMarks::owe(*this);
}

bool Session::tryCancelMark() {
  if (isMarkDeferred()) return false;
  Lock lock(mutex_, std::try_to_lock);
  if (!lock) return false;
  if (!turn_) cancelled_ = false;  // there is nothing to cancel
  if (isTurnSuperseded() && !turn_->cancelMarked) markCancelSynced();
  return true;
}

bool Session::isMarkDeferred() const {
  return !held_ && env::get("TARV_TEST_CANCEL_MARK_DEFERRED") == "1";
}

// The empty write adds TurnCancelling by itself, because cancelled_ is set and the turn has no
// mark yet.
void Session::markCancelSynced() {
  if (auto marked = write({}); !marked)
    return log::trace("session", "event=cancel_mark_failed session={} error={}", id(),
                      errorName(marked.error()));
  if (auto path = env::get("TARV_TEST_CANCEL_MARK_SYNCED"); path && path->starts_with('/'))
    (void)fs::writeFile(fs::here, *path, "cancel_mark_synced");
}

void Session::holdTurnEnd() {
  // Set before the lock is tried, so commitTurn refuses to end the turn even when the mutex isn't
  // free within lockLimit.
  held_ = true;
  Lock lock(mutex_, lockLimit);
  if (!lock || !turn_ || turn_->closing || turn_->cancelMarked) return;
  if (isTurnSuperseded()) return markCancelSynced();
  Records closing;
  closing.push_back(Item{.type = "turn_closing", .data = "{}"});
  // Stays false after a failed write, so that a repeated call tries again.
  turn_->closing = write(std::move(closing)).has_value();
}

void Session::continueInterrupted(unsigned crashes) {
  Lock lock(mutex_);
  continues_ = crashes;
}

}  // namespace tarv::sessions
