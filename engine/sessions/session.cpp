/*
 * Keeps a session's settings, title and token usage in memory and in its journal. create commits
 * the first settings in one batch, and open fills the members again from the journal's state. The
 * setters lock mutex_ and then go through set, which commits a single record and doesn't lock.
 * Usage is the exception: while a turn is open it is only marked as due. A proposed title stays in
 * memory here and serves until a real one is set.
 */
#include "engine/sessions/session.h"

#include "engine/base/system/trace.h"
#include "engine/sessions/cancel_marks.h"
#include "engine/sessions/history.h"
#include "engine/sessions/line.h"
#include "engine/sessions/stored_values.h"
#include "engine/sessions/title.h"

namespace tarv::sessions {

Session::Session(std::unique_ptr<SessionJournal> journal) : journal_(std::move(journal)) {}

// A destructor can't report a failure, so the result is dropped; callers who need it call close
// themselves.
Session::~Session() {
  (void)close();
}

Result<std::unique_ptr<Session>> Session::create(std::shared_ptr<SessionStore> store, NewSession session,
                                                 const SessionSettings& settings) {
  auto journal = TRY(SessionJournal::create(std::move(store), std::move(session)));
  std::unique_ptr<Session> created(new Session(std::move(journal)));
  Records first;
  if (settings.binding)
    first.push_back(SetValue{SetKey::prefs, TRY(writeBinding(*settings.binding, settings.instructions))});
  if (settings.permissions && !settings.permissions->rules.empty())
    first.push_back(SetValue{SetKey::permissions, TRY(writePermissions(*settings.permissions))});
  if (settings.clientPrompt)
    first.push_back(SetValue{SetKey::clientPrompt, lineString(*settings.clientPrompt)});
  if (settings.title) first.push_back(SetValue{SetKey::title, lineString(*settings.title)});
  created->titled_ = settings.title.has_value();
  // One commit for all settings; with none given, nothing is committed.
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
    // Unreadable names don't keep the session from opening: saved_ stays empty and the trace tells
    // why.
    auto names = readSavedNames(source.blobs, *records);
    if (names)
      opened->saved_ = std::move(*names);
    else
      log::trace("session", "event=saved_names_unreadable session={} error={}", id, errorName(names.error()));
  }
  return opened;
}

Result<LoadedSession> Session::load() {
  LoadedSession loaded = TRY(loadSession(TRY(journal_->source()), journal_->state()));
  if (loaded.workspace.empty()) loaded.workspace = journal_->workspace();
  // A crash in the first turn leaves none: the next turn's end names the session after what it began with.
  Lock lock(mutex_);
  // The first input that yields a real title wins; frames without input, or whose title is the
  // untitled placeholder, are passed over. A title that is set or already proposed ends the search
  // at once.
  for (const ConversationFrame& frame : loaded.history) {
    if (titled_ || !proposedTitle_.empty()) break;
    const auto title = inputOf(frame) ? displayTitle(*inputOf(frame)) : std::nullopt;
    if (title && title->title != untitled) proposedTitle_ = title->title;
  }
  return loaded;
}

SessionInfo Session::info() const {
  const SessionLogState state = journal_->state();
  auto title = state.text(SetKey::title);
  const Lock lock(mutex_);
  if (!title && !proposedTitle_.empty()) title = proposedTitle_;
  return {std::move(title), state.turns(), journal_->updatedMs()};
}

// Callers hold mutex_, which isn't recursive, so locking here would deadlock. usageDue_ is cleared
// only after the commit succeeds; after an error the usage is still owed.
Result<> Session::set(SetKey key, std::string value) {
  Records records;
  records.push_back(SetValue{key, std::move(value)});
  TRY(journal_->commit(std::move(records)));
  if (key == SetKey::usage) usageDue_ = false;
  return {};
}

// usage_ must have a value: it is dereferenced unchecked. addUsage sees to that by filling it
// first.
std::string Session::usageText() const {
  std::string text;
  json::JsonWriter writer(text);
  writeUsage(writer, *usage_, UsageForm::log);
  return text;
}

// Records the running total, not the increment, so the latest record is enough for open to restore
// it. An empty usage changes nothing and writes nothing.
Result<> Session::addUsage(const TokenUsage& usage) {
  if (usage == TokenUsage()) return {};
  Lock lock(mutex_);
  if (!usage_) usage_.emplace();
  usage_->add(usage);
  usageDue_ = true;
  return turn_ ? Result<>() : set(SetKey::usage, usageText());
}

// Reading the old instructions and writing the new record happen under one lock, so no other
// setter here can come between them. If the earlier binding is missing or can't be parsed, there
// is nothing to carry over.
Result<> Session::setBinding(const SessionBinding& binding, std::optional<std::string> instructions) {
  Lock lock(mutex_);
  auto before = journal_->state().value(SetKey::prefs);
  auto stored = before ? parseBinding(*before) : fail(Error::NotFound);
  if (!instructions && stored) instructions = std::move(stored->instructions);
  return set(SetKey::prefs, TRY(writeBinding(binding, instructions)));
}

Result<> Session::setPermissions(const PermissionState& permissions) {
  Lock lock(mutex_);
  return set(SetKey::permissions, TRY(writePermissions(permissions)));
}

Result<> Session::setWorkspace(std::string_view folder) {
  Lock lock(mutex_);
  return set(SetKey::workspace, lineString(folder));
}

Result<> Session::setTitle(std::string_view title) {
  Lock lock(mutex_);
  TRY(set(SetKey::title, lineString(title)));
  // Reached only once the title is committed; after an error proposals are still accepted.
  titled_ = true;
  return {};
}

// A later proposal replaces an earlier one. Once titled_ is set, proposals are ignored.
void Session::proposeTitle(std::string_view title) {
  const Lock lock(mutex_);
  if (!titled_) proposedTitle_ = title;
}

Result<> Session::setToolIdentities(std::string json) {
  Lock lock(mutex_);
  return set(SetKey::toolIdentities, std::move(json));
}

Result<> Session::recordChildren(std::vector<LogRecord> records) {
  TRY(journal_->commit(std::move(records)));
  return {};
}

// The turn's end is held before mutex_ is waited for, so a thread still busy with the turn meets
// the hold. Dropping turn_ writes no ending record, which leaves the turn open in the log.
Result<> Session::close() {
  cancelMarks::forget(*this);
  holdTurnEnd();
  Lock lock(mutex_);
  turn_.reset();
  return journal_->close();
}

}  // namespace tarv::sessions
