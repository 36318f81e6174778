/*
 * Appends one JSON line for an event and its outcome to a log in the user's home folder. The line
 * is built and written under a mutex for threads and a lock file for processes, so moving a full
 * log aside and appending to it are one step for all writers. A failure ends in a trace message,
 * and the caller is not told.
 */
#include "engine/hooks/hook_log.h"

#include "engine/base/files/durable.h"
#include "engine/base/files/home.h"
#include "engine/base/files/lock_file.h"
#include "engine/base/json/json.h"
#include "engine/base/system/clock.h"
#include "engine/base/system/trace.h"

namespace tarv::hooks {
namespace {

constexpr const char* fileName = "hooks.jsonl";
// 1,048,576 bytes, checked before a write, so the last line may carry the file past it.
constexpr std::uint64_t fullBytes = 1u << 20;

// Cancellation outranks any decision. The table is indexed by the decision's value, so its order
// must follow the enum.
std::string_view decisionWord(const Outcome& outcome) {
  if (outcome.cancelled) return "cancelled";
  if (outcome.decision == Decision::none) return outcome.goOn ? "continue" : "proceed";
  constexpr std::string_view words[] = {"", "allow", "ask", "deny"};
  return words[static_cast<std::size_t>(outcome.decision)];
}

std::string lineFor(const EventInput& input, const Outcome& outcome) {
  std::string line;
  json::JsonWriter out(line);
  out.beginObject()
      .member("time_ms", clock::nowMs())
      .member("event", eventName(input.event))
      .textOrNull("match", input.subject)
      .member("surface", surfaceName(input.surface))
      .textOrNull("session_id", input.sessionId)
      .member("ran", static_cast<std::uint64_t>(outcome.ran))
      .member("decision", decisionWord(outcome))
      .textOrNull("decided_by", outcome.cancelled ? "" : outcome.decidedBy)
      .key("reason");
  // A cancelled outcome logs neither reason nor decider, even if it holds them.
  if (outcome.reason && !outcome.cancelled)
    out.value(firstCharacters(*outcome.reason, 200));
  else
    out.null();
  out.key("changed").beginArray();
  for (const Notice& notice : outcome.notices) {
    if (notice.kind == Notice::Kind::changed) out.value(notice.hook);
  }
  out.endArray().member("notices", static_cast<std::uint64_t>(outcome.notices.size())).endObject();
  return line += '\n';
}

Result<> append(std::string_view userHome, std::string_view line) {
  const HomeDir home = TRY(HomeDir::open(userHome, HomeDir::Access::own));
  const fs::Folder logs = TRY(durable::openPrivateDir(home.folder, "logs"));
  // A file of its own, since the log is renamed while the lock is held. It stays locked until this
  // function returns.
  const fs::LockFile lock = TRY(fs::acquireLockFile(logs, std::string(fileName) + ".lock", 0));
  const auto now = fs::statPath(logs, fileName);
  // A failed stat skips this step, as at the first write, when no log exists yet. The open below
  // then creates a fresh one.
  if (now && now->size > fullBytes) TRY(fs::renameEntry(logs, fileName, logs, std::string(fileName) + ".1"));
  const fs::File file = TRY(fs::open(logs, fileName,
                                     {.access = native::Access::append,
                                      .create = native::Create::ifMissing,
                                      .followLinks = false,
                                      .mode = 0600}));
  return fs::writeAll(file, line);
}

}  // namespace

std::string logPath(std::string_view userHome) {
  return resolveHomeFolder(userHome, {"logs", fileName});
}

void writeLog(std::string_view userHome, const EventInput& input, const Outcome& outcome) {
  static std::mutex writing;  // of this process; others are kept out by the lock file
  std::lock_guard guard(writing);
  if (const auto written = append(userHome, lineFor(input, outcome)); !written)
    log::trace("hooks", "event=log_skipped error={}", errorName(written.error()));
}

}  // namespace tarv::hooks
