/*
 * Builds a new session from the ended turns of another. forkSession loads the source log,
 * copyRecords takes its lines up to the open turn, and a new folder is published whose log starts
 * with a SessionCreated of its own. The blobs follow, and only then is the copy opened as a
 * journal, which withdrawInputs and setForkTitle need for their commits. What commands have
 * written comes last and may fail without losing the fork.
 */
#include "engine/sessions/fork.h"

#include "engine/base/files/home.h"
#include "engine/base/json/json.h"
#include "engine/sessions/blobs.h"
#include "engine/sessions/history.h"
#include "engine/sessions/line.h"
#include "engine/sessions/log_reader.h"
#include "engine/sessions/session.h"

namespace tarv::sessions {
namespace {

// setForkTitle looks for this ending before it adds it: "Plan" becomes "Plan (fork)", and a fork
// of that keeps the title as it is.
constexpr std::string_view titleEnd = " (fork)";

struct CopiedRecords {
  std::string lines;  // all but the first
  // Starts at 1, the number of the first record, which is not copied but written anew. A source
  // with nothing else to copy therefore gives 1.
  std::uint64_t lastSeq = 1;
};

// As they stand in the log, so that they refer to each other as before. A snapshot knows places in its own
// file: a mark without meaning takes its number.
Result<CopiedRecords> copyRecords(const fs::File& log, const LoadedLog& source) {
  CopiedRecords copied;
  LogReader reader(log, {1, 0}, source.end);
  reader.passOverDamage();
  while (const auto line = TRY(reader.next())) {
    if (line->head.seq == 1) continue;
    // A line of an unknown kind, or one that does not parse, gives an error here and nothing more:
    // both tests below pass it by, and its text is copied unchanged.
    const auto record = line->head.kind ? parseRecord(line->head) : fail(Error::UnsupportedVersion);
    const auto* start = record ? std::get_if<TurnStarted>(&*record) : nullptr;
    // Neither the open turn nor anything logged after its start is copied. Without an open turn
    // the empty optional equals no number, and the loop runs on to the end of the source.
    if (start && start->turn == source.state.openTurn) break;
    if (record && std::holds_alternative<Snapshot>(*record))
      TRY(encodeRecord(copied.lines, line->head.version, line->head.seq, line->head.timeMs, Closed{}));
    else
      copied.lines += line->line;
    copied.lastSeq = line->head.seq;
  }
  return copied;
}

Result<> copyBlobs(const fs::Folder& from, const fs::Folder& to) {
  for (const fs::Entry& blob : TRY(fs::list(from))) {
    if (!blobs::isId(blob.name)) continue;
    const fs::File file = TRY(fs::openRegularFile(from, blob.name, {.severalLinks = true}));
    TRY(blobs::storeFile(to, file, TRY(fs::fileLength(file))));
  }
  return {};
}

// What commands have written, which the conversation may read again.
Result<> copyOutputs(const std::string& from, const std::string& to) {
  // A session without such a folder is no failure. Returning here also keeps an empty folder from
  // being made for the fork.
  const auto source = TRY(fs::ifExists(fs::openDir(fs::here, from)));
  if (!source) return {};
  TRY(fs::makePathRecursive(to));
  const fs::Folder folder = TRY(fs::openDir(fs::here, to));
  TRY(fs::makePrivate(folder));
  for (const fs::Entry& file : TRY(fs::list(*source))) {
    if (file.kind != fs::FileKind::regular) continue;
    const std::string bytes = TRY(fs::readFile(*source, file.name, {.limit = SIZE_MAX, .followLinks = false}));
    TRY(fs::writeFile(folder, file.name, bytes, 0600));
  }
  return {};
}

// What a running turn would have taken in belongs to the session that runs it.
Result<> withdrawInputs(SessionJournal& fork) {
  std::vector<LogRecord> records;
  // The withdrawals are gathered first and go into a single commit, so the loop over the fork's
  // state has ended before the journal is written to.
  for (const OpenInput& input : fork.state().openInputs) records.push_back(InputWithdrawn{input.id});
  if (!records.empty()) TRY(fork.commit(std::move(records)));
  return {};
}

Result<> setForkTitle(SessionJournal& fork) {
  std::string title = fork.state().text(SetKey::title).value_or("");
  if (title.empty() || title.ends_with(titleEnd)) return {};
  TRY(fork.commit({SetValue{SetKey::title, lineString(title += titleEnd), {}}}));
  return {};
}

}  // namespace

Result<ForkedSession> forkSession(const std::shared_ptr<SessionStore>& store, const std::string& id) {
  const auto folder = store->sessionFolder(id);
  // Two cases in one: an error from the store is passed on as it is, while a result without a
  // folder means that there is no such session.
  if (!folder || !*folder) return fail(folder ? Error::SessionNotFound : folder.error());
  const fs::File log = TRY(fs::openRegularFile(**folder, "log.jsonl"));
  const fs::Folder blobs = TRY(fs::openDir(**folder, "blobs"));
  const LoadedLog source = TRY(loadSessionLog(log));
  if (source.created.child) return fail(Error::SessionNotFound);

  // A journal that is never begun only chooses the name.
  ForkedSession forked{.workspace = source.state.text(SetKey::workspace).value_or(source.created.workspace)};
  forked.id = TRY(SessionJournal::create(store, {.workspace = forked.workspace}))->id();
  const CopiedRecords records = TRY(copyRecords(log, source));
  const SessionCreated created{.id = forked.id,
                               .workspace = forked.workspace,
                               .host = SessionHost::ask,
                               .parent = {},
                               .forkedFrom = ForkOrigin{id, records.lastSeq}};
  std::string lines;
  // Takes number 1 and the source's version, because the copied lines behind it keep their own
  // numbers, from 2 on. If the last one copied is 57, forkedFrom names 57 as the place where the
  // two sessions part.
  TRY(encodeRecord(lines, source.version, 1, lineTime(), created));
  SessionFolder files = TRY(publishFolder(*TRY(store->root()), forked.id, lines + records.lines));
  // The result is held back instead of going through TRY, so that the folder is released on both
  // paths: before the tree is deleted on failure, and before the journal is opened on success.
  const Result<> copied = copyBlobs(blobs, files.blobs);
  files.release();
  if (!copied) {
    (void)fs::deleteTree(*TRY(store->root()), forked.id);
    return fail(copied.error());
  }

  auto fork = TRY(SessionJournal::open(store, forked.id, {.host = SessionHost::ask}));
  TRY(withdrawInputs(*fork));
  TRY(setForkTitle(*fork));
  forked.turns = TRY(readHistory(TRY(fork->source()), fork->state())).size();
  const auto outputs = [&](const std::string& name) {
    return resolveHomeFolder(store->userHome(), {"terminal", name});
  };
  // A failure only clears filesComplete. The conversation is already complete in the fork's own
  // log, so the fork is kept.
  forked.filesComplete = copyOutputs(outputs(id), outputs(forked.id)).has_value();
  TRY(fork->close());
  return forked;
}

}  // namespace tarv::sessions
