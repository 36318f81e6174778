#include "engine/sessions/session.h"

#include <fmt/format.h>

#include "engine/base/digest.h"
#include "engine/base/home.h"
#include "engine/base/json.h"
#include "engine/base/paths.h"
#include "engine/base/trace.h"
#include "engine/sessions/blobs.h"
#include "engine/sessions/history.h"
#include "engine/sessions/saved_result.h"
#include "engine/sessions/stored_values.h"
#include "engine/sessions/title.h"
#include "engine/sessions/turn_items.h"

namespace tarv::sessions {

namespace {

using items::Records;

constexpr auto lockLimit = std::chrono::seconds(1);

std::string jsonString(std::string_view text) {
  std::string out;
  json::writeString(out, text);
  return out;
}

LogRecord setting(SetKey key, std::string value) {
  return SetValue{.key = key, .value = std::move(value)};
}

Error blobFailure(Error error) {
  switch (error) {
    case Error::TooLarge:
      return Error::BlobTooLarge;
    case Error::SessionClosed:
      return Error::BlobStoreClosed;
    case Error::NotFound:
    case Error::InvalidArgument:
      return Error::BlobNotFound;
    case Error::Corrupt:
      return Error::BlobDamaged;
    case Error::Io:
    case Error::InvalidTransition:
      return Error::BlobStoreFailed;
    default:
      return error;
  }
}

}  // namespace

Session::Session(std::unique_ptr<SessionJournal> journal) : journal_(std::move(journal)) {}

Session::~Session() {
  (void)close();
}

Result<std::unique_ptr<Session>> Session::create(std::shared_ptr<SessionStore> store, NewSession session,
                                                 const SessionSettings& settings) {
  auto journal = TRY(SessionJournal::create(std::move(store), std::move(session)));
  std::unique_ptr<Session> created(new Session(std::move(journal)));
  Records first;
  if (settings.binding)
    first.push_back(setting(SetKey::prefs, TRY(writeBinding(*settings.binding, settings.instructions))));
  if (settings.permissions && !settings.permissions->rules.empty())
    first.push_back(setting(SetKey::permissions, TRY(writePermissions(*settings.permissions))));
  if (settings.clientPrompt)
    first.push_back(setting(SetKey::clientPrompt, jsonString(*settings.clientPrompt)));
  if (settings.title) first.push_back(setting(SetKey::title, jsonString(*settings.title)));
  created->titled_ = settings.title.has_value();
  if (!first.empty()) TRY(created->journal_->commit(std::move(first)));
  return created;
}

Result<std::unique_ptr<Session>> Session::open(std::shared_ptr<SessionStore> store, const std::string& id,
                                               const OpenOptions& options) {
  auto journal = TRY(SessionJournal::open(std::move(store), id, options));
  std::unique_ptr<Session> opened(new Session(std::move(journal)));
  SessionLogState state = opened->journal_->state();
  opened->titled_ = state.value(SetKey::title).has_value();
  opened->language_ = state.text(SetKey::language).value_or("");
  if (const auto& usage = state.value(SetKey::usage)) opened->usage_ = parseUsage(*usage);
  if (const auto& records = state.value(SetKey::compactionRecords)) {
    LogSource source = TRY(opened->journal_->source());
    opened->saved_ = TRY(readSavedNames(source.blobs, *records));
  }
  return opened;
}

Result<LoadedSession> Session::load() const {
  LoadedSession loaded = TRY(loadSession(TRY(journal_->source()), journal_->state()));
  if (loaded.workspace.empty()) loaded.workspace = journal_->workspace();
  return loaded;
}

Result<> Session::openTurn() {
  if (turn_) return {};
  return write({});
}

// Writes records of the turn, which opens it when none is open.
Result<> Session::write(Records records, Records ending) {
  Records batch = TRY(namesToRecord());
  RecordedTurn opened;
  bool opens = !turn_;
  if (opens) {
    batch.push_back(TurnStarted{});
    if (continues_)
      batch.push_back(
          Item{.type = "turn_continued",
               .data = *continues_ == 0 ? "{}" : fmt::format(R"({{"crashes":{}}})", *continues_)});
  }
  RecordedTurn& turn = opens ? opened : *turn_;
  for (; turn.captures < captures_.size(); ++turn.captures)
    records.push_back(Item{.type = "workspace_capture", .data = captures_[turn.captures]});

  auto isLarge = [](const LogRecord& record) {
    const auto* item = std::get_if<Item>(&record);
    return item && item->data.size() > blobs::maxInlineBytes;
  };
  if (opens && std::ranges::any_of(records, isLarge)) {  // blobs need the session's folder
    TRY(journal_->commit(std::move(batch)));
    batch = {};
    turn_.emplace();  // it is open, even when a blob can't be stored now
    continues_.reset();
  }
  for (LogRecord& record : records) {
    if (isLarge(record)) {
      auto& item = std::get<Item>(record);
      std::string blob = TRY(journal_->storeBlob(item.data, true));
      item.blobs = {std::move(blob)};
      item.data = blobs::reference(item.blobs[0]);
    }
    batch.push_back(std::move(record));
  }
  auto first =
      std::ranges::find_if(batch, [](const LogRecord& r) { return std::holds_alternative<Item>(r); });
  bool attached = first != batch.end();
  if (attached)
    for (const std::string& id : pendingBlobs_)
      if (auto& ids = std::get<Item>(*first).blobs; std::ranges::find(ids, id) == ids.end())
        ids.push_back(id);
  if (ending.empty() && cancelled_ && !turn.cancelMarked) {
    batch.push_back(TurnCancelling{});
    turn.cancelMarked = true;
  }
  if (usageDue_) batch.push_back(setting(SetKey::usage, writeUsage(*usage_)));
  std::ranges::move(ending, std::back_inserter(batch));
  if (!batch.empty()) TRY(journal_->commit(std::move(batch)));
  if (attached) pendingBlobs_.clear();
  usageDue_ = false;
  savedDue_.clear();
  if (opens) {
    turn_ = opened;
    continues_.reset();
  }
  return {};
}

// What of the turn is not in the log yet; then how it ended.
Result<> Session::writeNew(const UserInput& user, const TurnRecord& turn, Records end, Records marks) {
  RecordedTurn next = turn_ ? *turn_ : RecordedTurn();
  Records records = next.takeNew(user, turn);
  std::ranges::move(end, std::back_inserter(records));
  if (records.empty() && marks.empty() && turn_) return {};
  std::size_t captures = captures_.size();
  TRY(write(std::move(records), std::move(marks)));
  next.captures = captures;
  next.cancelMarked = turn_->cancelMarked;
  turn_ = std::move(next);
  return {};
}

// The turn as it stands in the log doesn't hold any more: readers leave it out, and it is written again.
Result<> Session::restartTurn() {
  log::trace("session", "event=turn_restarted session={}", id());
  Records reset;
  reset.push_back(Item{.type = "superseded", .data = "{}"});
  reset.push_back(TurnInterrupted{.reason = InterruptReason::failed});
  TRY(journal_->commit(std::move(reset)));
  turn_.reset();
  return {};
}

// Whole outputs and images of results that nobody has saved yet.
Result<> Session::saveOutputs(const TurnRecord& turn) {
  std::size_t finished = finishedSteps(turn);
  for (std::size_t step = turn_ ? turn_->steps() : 0; step < finished; ++step)
    for (const ToolResult& result : turn.steps[step].results) {
      if (result.outputHandle.empty()) TRY(storeBlob(result.output));
      if (result.imageHandle.empty() && !result.images.empty()) TRY(storeBlob(imageBlocks(result.images)));
    }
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
  if (turn_ && turn_->steps() > finishedSteps(checkpoint.turn)) TRY(restartTurn());
  TRY(saveOutputs(checkpoint.turn));
  return writeNew(checkpoint.user, checkpoint.turn);
}

Result<> Session::commitTurn(const ConversationFrame& frame, std::string_view language) {
  if (std::holds_alternative<CompactedSummary>(frame)) return fail(Error::InvalidConversationFrame);
  if (held_) return fail(Error::TurnEndHeld);
  const UserInput& user = *inputOf(frame);
  const TurnRecord& turn = *recordOf(frame);
  Lock lock(mutex_);
  if (turn_ && !turn_->fits(user, turn)) TRY(restartTurn());
  TRY(saveOutputs(turn));

  Records end;
  Records marks;
  if (const auto* answered = std::get_if<AnsweredTurn>(&frame)) {
    items::addEnd(end, *answered);
    marks.push_back(TurnCommitted{});
  } else {
    const auto& interrupted = std::get<InterruptedTurn>(frame);
    items::addEnd(end, interrupted);
    marks.push_back(
        TurnInterrupted{.reason = interrupted.failed ? InterruptReason::failed : InterruptReason::cancel});
  }
  bool newLanguage = !language.empty() && language != language_;
  if (newLanguage) marks.push_back(setting(SetKey::language, jsonString(language)));
  auto title = titled_ ? std::nullopt : displayTitle(user);
  bool newTitle = title && title->title != untitled;
  if (newTitle) marks.push_back(setting(SetKey::title, jsonString(title->title)));
  TRY(writeNew(user, turn, std::move(end), std::move(marks)));
  if (newLanguage) language_ = language;
  titled_ = titled_ || newTitle;
  forgetTurn();
  return {};
}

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
  cancelled_ = true;
  Lock lock(mutex_, lockLimit);
  if (!lock || !turn_) {
    // Without a turn there is nothing to cancel; a turn that is being written takes the mark along.
    if (lock) cancelled_ = false;
    return;
  }
  if (!turn_->cancelMarked)
    if (auto marked = write({}); !marked)
      log::trace("session", "event=cancel_mark_failed session={} error={}", id(), errorName(marked.error()));
}

void Session::holdTurnEnd() {
  held_ = true;
  Lock lock(mutex_, lockLimit);
  if (!lock || !turn_ || turn_->closing || turn_->cancelMarked) return;
  Records closing;
  closing.push_back(Item{.type = "turn_closing", .data = "{}"});
  turn_->closing = write(std::move(closing)).has_value();
}

void Session::continueInterrupted(unsigned crashes) {
  Lock lock(mutex_);
  continues_ = crashes;
}

Result<> Session::set(SetKey key, std::string value) {
  Records records;
  records.push_back(setting(key, std::move(value)));
  TRY(journal_->commit(std::move(records)));
  if (key == SetKey::usage) usageDue_ = false;
  return {};
}

Result<> Session::addUsage(const TokenUsage& usage) {
  if (usage == TokenUsage()) return {};
  Lock lock(mutex_);
  if (!usage_) usage_.emplace();
  usage_->add(usage);
  usageDue_ = true;
  return turn_ ? Result<>() : set(SetKey::usage, writeUsage(*usage_));
}

Result<> Session::setBinding(const SessionBinding& binding) {
  Lock lock(mutex_);
  auto before = journal_->state().value(SetKey::prefs);
  auto stored = before ? parseBinding(*before) : fail(Error::NotFound);
  return set(SetKey::prefs, TRY(writeBinding(binding, stored ? stored->instructions : std::nullopt)));
}

Result<> Session::setPermissions(const PermissionState& permissions) {
  Lock lock(mutex_);
  return set(SetKey::permissions, TRY(writePermissions(permissions)));
}

Result<> Session::setWorkspace(std::string_view folder) {
  Lock lock(mutex_);
  return set(SetKey::workspace, jsonString(folder));
}

Result<> Session::setTitle(std::string_view title) {
  Lock lock(mutex_);
  TRY(set(SetKey::title, jsonString(title)));
  titled_ = true;
  return {};
}

Result<> Session::recordChildren(std::vector<LogRecord> records) {
  TRY(journal_->commit(std::move(records)));
  return {};
}

Result<std::string> Session::saveResult(std::string_view text) {
  Lock lock(mutex_);
  auto blob = storeBlob(text);
  if (!blob) return fail(blobFailure(blob.error()));
  return fmt::format("result-{}.txt", *blob);
}

Result<> Session::saveNamed(const std::string& name, std::string_view text) {
  Lock lock(mutex_);
  auto blob = storeBlob(text);
  if (!blob) return fail(blobFailure(blob.error()));
  saved_[name] = *blob;
  savedDue_.push_back(std::move(*blob));
  return {};
}

// Which blob each saved name stands for. The map is a blob itself; the records refer to all blobs that are
// new.
Result<Session::Records> Session::namesToRecord() {
  Records records;
  if (savedDue_.empty()) return records;
  std::string map;
  json::JsonWriter writer(map);
  writer.beginObject();
  for (const auto& [name, blob] : saved_) writer.member(name, blob);
  writer.endObject();
  std::string mapBlob = TRY(journal_->storeBlob(map, true));
  std::vector<std::string> ids = savedDue_;
  ids.push_back(mapBlob);
  constexpr std::size_t mostIds = 4096;
  for (std::size_t at = 0; at < ids.size(); at += mostIds)
    records.push_back(
        SetValue{.key = SetKey::compactionRecords,
                 .value = fmt::format(R"({{"map":"{}"}})", mapBlob),
                 .blobs = {ids.begin() + static_cast<std::ptrdiff_t>(at),
                           ids.begin() + static_cast<std::ptrdiff_t>(std::min(at + mostIds, ids.size()))}});
  return records;
}

Result<std::string> Session::readSaved(std::string_view name) const {
  std::optional<std::string> blob = blobOfFile(name);
  {
    Lock lock(mutex_);
    if (auto saved = saved_.find(std::string(name)); saved != saved_.end()) blob = saved->second;
  }
  if (!blob) return fail(Error::BlobNotFound);
  auto source = journal_->source();
  if (!source) return fail(blobFailure(source.error()));
  auto text = blobs::read(source->blobs, *blob);
  if (!text) return fail(blobFailure(text.error()));
  return text;
}

std::vector<std::string> Session::savedNames() const {
  Lock lock(mutex_);
  std::vector<std::string> names;
  for (const auto& [name, blob] : saved_) names.push_back(name);
  return names;
}

std::string Session::toolFolder() const {
  return resolveHomeFolder(journal_->store().userHome(), {"terminal", id()});
}

Result<> Session::close() {
  holdTurnEnd();
  Lock lock(mutex_);
  turn_.reset();
  return journal_->close();
}

}  // namespace tarv::sessions
