/*
 * Reads a stored session from its folder into memory, without a journal. readSession opens the log
 * and the blobs, loads the log and notes its end in the source. That source is what
 * readWholeHistory then replays from the log's start, gathering turns and summaries in the order
 * in which the replay reports them.
 */
#include "engine/sessions/saved_session.h"

#include "engine/base/files/paths.h"
#include "engine/sessions/store_error.h"

namespace tarv::sessions {

Result<SavedSession> readSession(SessionStore& store, const std::string& id) {
  const auto folder = TRY(store.sessionFolder(id));
  if (!folder) return fail(Error::NotFound);
  SavedSession saved;
  saved.source.log = TRY(named(fs::openRegularFile(*folder, "log.jsonl"), lookupFailure));
  saved.source.blobPath = paths::join({store.path(), id, "blobs"});
  // A session without a blobs folder still loads: ifExists turns absence into an empty value, and
  // source.blobs stays unset. Other errors end the read.
  auto blobs = fs::ifExists(fs::open(*folder, "blobs", {.folder = true, .followLinks = false}));
  if (!blobs) return fail(fileFailure(blobs.error()));
  if (*blobs) saved.source.blobs = std::move(**blobs);
  saved.log = TRY(loadSessionLog(saved.source.log));
  IndexFile::restoreLost(*TRY(store.existingRoot()), id, saved.log.created);
  saved.source.end = saved.log.end;
  return saved;
}

Result<WholeHistory> readWholeHistory(const LogSource& source, bool stopped) {
  WholeHistory history;
  const ReplaySink sink{.turn = [&](ConversationFrame frame, std::uint64_t) -> Result<> {
                          history.frames.push_back(std::move(frame));
                          return {};
                        },
                        .compacted = [&](std::string_view data) -> Result<> {
                          auto summary = readSummary(data);
                          // An unreadable summary is left out and the replay goes on. The flag is
                          // shared with replayLog through the sink, hence |=, which can't clear
                          // damage noted earlier.
                          history.damaged |= !summary;
                          if (summary) history.frames.emplace_back(std::move(*summary));
                          return {};
                        },
                        .damaged = &history.damaged,
                        .endsOpenTurn = stopped};
  TRY(replayLog(source, logStart, sink));
  return history;
}

}  // namespace tarv::sessions
