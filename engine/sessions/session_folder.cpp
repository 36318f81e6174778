/*
 * Builds, opens, removes and probes the folders that sessions live in. A new folder is completed
 * under a staging folder, with its log written and its lock held, and then renamed into the root,
 * so a half-built one never appears under its id there. Removal runs the other way, by a rename
 * into a trash folder before anything is deleted. The lock file ties the rest together: takeLock
 * writes the owner's process id into it, release empties it, and probeLive reads both signs.
 */
#include "engine/sessions/session_folder.h"

#include <array>

#include "engine/base/digest/base64.h"
#include "engine/base/files/io.h"
#include "engine/base/text/number.h"
#include "engine/base/text/text.h"
#include "engine/sessions/blobs.h"
#include "engine/sessions/index.h"
#include "engine/sessions/store_error.h"
#include "native/process.h"
#include "native/random.h"

namespace tarv::sessions {
namespace {

constexpr std::string_view stagingName = ".tmp";
constexpr std::string_view trashName = ".trash";
constexpr fs::OpenOptions asFolder{.folder = true, .followLinks = false};

// A folder that already exists is as good as a new one, so callers can repeat this after a crash.
// Links are not followed when it is opened.
Result<fs::Folder> ensureFolder(const fs::Folder& parent, std::string_view name) {
  if (auto made = fs::makeDir(parent, name, 0700); !made && made.error() != Error::PathAlreadyExists)
    return fail(made.error());
  return fs::open(parent, name, asFolder);
}

// Writes first and cuts the length after. Over an old "12345\n" the new "678\n" gives "678\n5\n"
// until the cut to 4 bytes. Cutting to zero first would leave the file empty for a moment, which
// probeLive takes for a closed session.
Result<fs::LockFile> takeLock(const fs::Folder& folder, std::int64_t waitMs) {
  fs::LockFile lock = TRY(fs::acquireLockFile(folder, "lock", waitMs, {.ownerOnly = false}));
  std::string owner = std::to_string(native::ownPid()) + "\n";
  TRY(fs::writeAllAt(lock.file(), owner, 0));
  TRY(runtime::io().setLength(lock.file(), owner.size()));
  return lock;
}

Result<SessionFolder> stage(const fs::Folder& staging, const std::string& id, std::string_view log,
                            const fs::Folder* copied) {
  TRY(fs::deleteTree(staging, id));  // what a crash left
  fs::Folder folder = TRY(ensureFolder(staging, id));
  fs::Folder blobs = TRY(ensureFolder(folder, "blobs"));
  if (copied) TRY(blobs::copyAll(*copied, blobs));
  fs::File file =
      TRY(fs::open(folder, "log.jsonl",
                   {.access = native::Access::readWrite, .create = native::Create::newOnly, .mode = 0600}));
  TRY(fs::writeAllAt(file, log, 0));
  // Synced while still in staging, so that the log's content is on the disk before the folder can
  // be published.
  TRY(fs::sync(file));
  fs::LockFile lock = TRY(takeLock(folder, 0));
  return SessionFolder{std::move(folder), std::move(blobs), std::move(file), std::move(lock)};
}

}  // namespace

// 9 random bytes are 72 bits, which base64 turns into exactly 12 characters without padding. An id
// with a leading dash, about one in 64, is drawn again, so that it can't look like a command
// option.
std::string newSessionId() {
  std::string id;
  do {
    std::array<unsigned char, 9> random;
    native::randomBytes(random);
    id = base64::encodeUrl({reinterpret_cast<const char*>(random.data()), random.size()});
  } while (id[0] == '-');
  return id;
}

// The file is emptied while the lock is still held. After the lock is given back, another process
// might have written its own id there, and the cut would erase it.
void SessionFolder::release() {
  if (lock.file()) (void)runtime::io().setLength(lock.file(), 0);
  lock.release();
  log.close();
  blobs.close();
  folder.close();
}

Result<SessionFolder> publishFolder(const fs::Folder& root, const std::string& id, std::string_view log,
                                    const fs::Folder* blobs) {
  SessionFolder made = TRY(stageFolder(root, id, log, blobs));
  TRY(publishStaged(root, id));  // the handles and the lock stay with the folder when it moves
  return made;
}

Result<SessionFolder> stageFolder(const fs::Folder& root, const std::string& id, std::string_view log,
                                  const fs::Folder* blobs) {
  const fs::Folder staging = TRY(named(ensureFolder(root, stagingName)));
  return named(stage(staging, id, log, blobs));
}

Result<> publishStaged(const fs::Folder& root, const std::string& id) {
  const fs::Folder staging = TRY(named(ensureFolder(root, stagingName)));
  const auto moved = runtime::io().rename(staging, id, root, id, false);
  // A taken id gets an error of its own. The staged folder then stays where it is until
  // discardStaged or the next staging of that id deletes it.
  if (!moved && moved.error() == Error::PathAlreadyExists) return fail(Error::Exists);
  return named(moved);
}

Result<> discardStaged(const fs::Folder& root, const std::string& id) {
  const fs::Folder staging = TRY(named(ensureFolder(root, stagingName)));
  return named(fs::deleteTree(staging, id));
}

Result<SessionFolder> openFolder(const fs::Folder& root, const std::string& id, std::int64_t waitMs) {
  auto folder = fs::open(root, id, asFolder);
  if (!folder) return fail(lookupFailure(folder.error()));
  auto lock = takeLock(*folder, waitMs);
  if (!lock) return fail(lock.error() == Error::LockBusy ? Error::Busy : fileFailure(lock.error()));
  // Wrapped in a lambda so that a failure of either step leaves through the one mapping below. A
  // missing blobs folder is made anew, a missing log is an error.
  auto opened = [&]() -> Result<SessionFolder> {
    fs::Folder blobs = TRY(ensureFolder(*folder, "blobs"));
    fs::File log =
        TRY(fs::open(*folder, "log.jsonl", {.access = native::Access::readWrite, .followLinks = false}));
    return SessionFolder{std::move(*folder), std::move(blobs), std::move(log), std::move(*lock)};
  }();
  return named(std::move(opened), lookupFailure);
}

Result<> removeFolder(const fs::Folder& root, const std::string& id) {
  const fs::Folder folder = TRY(named(fs::open(root, id, asFolder), lookupFailure));
  // Doesn't wait: a session in use answers Busy. The lock is held until the function returns.
  const auto lock = takeLock(folder, 0);
  if (!lock) return fail(lock.error() == Error::LockBusy ? Error::Busy : fileFailure(lock.error()));
  return named([&]() -> Result<> {
    const fs::Folder trash = TRY(ensureFolder(root, trashName));
    // Clears an older leftover of the same id, so that the rename finds its target free.
    TRY(fs::deleteTree(trash, id));
    TRY(fs::renameEntry(root, id, trash, id));
    // The rename is synced before the deletion starts. If that is cut short, the remains lie in
    // the trash, where the next removal of any session clears them.
    TRY(fs::sync(root));
    // With what crashes have left there.
    for (const fs::Entry& entry : TRY(fs::list(trash))) TRY(fs::deleteTree(trash, entry.name));
    return {};
  }());
}

// Tells whether a process holds the session, going from the cheapest sign to the surest: no lock
// file, an empty one, then the lock itself.
Result<Liveness> probeLive(const fs::Folder& root, std::string_view id) {
  if (!isSessionId(id)) return fail(Error::NotFound);
  auto folder = fs::open(root, id, asFolder);
  if (!folder) return fail(folder.error() == Error::FileNotFound ? Error::NotFound : Error::Io);
  auto file = fs::ifExists(fs::openRegularFile(*folder, "lock", {.access = native::Access::readWrite}));
  if (!file) return fail(fileFailure(file.error()));
  if (!*file) return Liveness{};

  std::string text(32, '\0');
  auto length = fs::readAllAt(**file, text, 0);
  // A failed read also leaves the text empty, which is why the test below asks for length as well:
  // only a read that worked may prove the session closed.
  text.resize(length.value_or(0));
  // A closed session's lock file is empty; only after a crash must the lock itself be tried.
  if (length && text.empty()) return Liveness{};
  auto free = runtime::io().tryLock(**file, native::LockKind::shared);
  if (!free) return fail(fileFailure(free.error()));
  // The lock could be had, so the process id in the file is a leftover of a crash.
  if (*free) return Liveness{};

  Liveness found{.live = true};
  // "4711\n" is trimmed and gives 4711. Text that is no positive number leaves the pid unset, but
  // the session still counts as live.
  const auto pid = text::parseNumber<std::int64_t>(text::trim(text));
  if (pid && *pid > 0) found.pid = static_cast<std::uint64_t>(*pid);
  return found;
}

}  // namespace tarv::sessions
