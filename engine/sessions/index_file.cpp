/*
 * Keeps the session index in one file that grows by a line for each change and is now and then
 * rewritten with one line per session. append and repair do their work under underLock; the steps
 * below them, appendLocked, compactIfLarge and rewrite, count on that lock being held. read takes
 * none, which works because an unfinished last line is ignored and a rewrite swaps in a complete
 * file by renaming. liveBytes_ carries the size estimate from one append to the next and is
 * touched only under the mutex.
 */
#include "engine/sessions/index_file.h"

#include <algorithm>

#include "engine/base/files/io.h"
#include "engine/base/files/lock_file.h"
#include "engine/base/system/trace.h"
#include "engine/sessions/log_reader.h"
#include "engine/sessions/store_error.h"

namespace tarv::sessions {
namespace {

constexpr std::string_view fileName = "index.jsonl";
constexpr std::string_view newFileName = "index.jsonl.tmp";
constexpr std::uint64_t compactionMinimum = 1'048'576;
constexpr std::int64_t lockWaitMs = 2000;

fs::OpenOptions forWriting(native::Create create) {
  return {.access = native::Access::readWrite, .create = create, .followLinks = false, .mode = 0600};
}

// What a rewrite of the file would leave of `size` bytes.
std::uint64_t liveBytes(const SessionIndex& index, std::uint64_t size) {
  // An index without applied lines would otherwise divide by zero.
  if (index.applied == 0) return 0;
  auto live = std::min<std::uint64_t>(index.entries().size(), index.applied);
  // The share of lines still needed, by average length: 2,000,000 bytes, 1000 lines and 400
  // sessions give 800,000. The wide type keeps the product from overflowing.
  return static_cast<std::uint64_t>(static_cast<unsigned __int128>(size) * live / index.applied);
}

}  // namespace

// Block by block: fresh memory for the whole file would cost more than reading it.
Result<SessionIndex> IndexFile::read(const fs::Folder& root) {
  SessionIndex index;
  const auto file = fs::ifExists(fs::openRegularFile(root, fileName, {.severalLinks = true}));
  if (!file) return fail(fileFailure(file.error()));
  if (!*file) return index;
  index.expect(TRY(named(fs::fileLength(**file))));
  std::string block;
  for (std::uint64_t at = 0;;) {
    const std::size_t kept = block.size();
    // The start of a line cut off by the last block stays in front, and the new bytes go behind
    // it. A line longer than a block just lets the buffer grow until its line feed arrives.
    block.resize(kept + 65'536);
    const std::size_t got = TRY(named(fs::readAllAt(**file, std::span(block).subspan(kept), at)));
    block.resize(kept + got);
    // What is left in block here is an unfinished line, which does not count.
    if (got == 0) return index;
    at += got;
    block.erase(0, index.add(block));
  }
}

template <class Change>
Result<> IndexFile::underLock(const fs::Folder& root, Change change) {
  // The mutex orders the threads that share this object, the lock file the processes. Both are
  // held until the change has returned.
  std::scoped_lock lock(mutex_);
  auto held = fs::acquireLockFile(root, "index.lock", lockWaitMs, {.ownerOnly = false});
  if (!held) return fail(held.error() == Error::LockBusy ? Error::Busy : fileFailure(held.error()));
  return named<void>(change());
}

void IndexFile::restoreLost(const fs::Folder& root, const std::string& id, SessionCreated& created) {
  // A log that still names its workspace is believed, and the index is not even read. An index
  // that can't be read counts as empty here.
  if (!created.workspace.empty()) return;
  const SessionIndex index = read(root).value_or(SessionIndex());
  const IndexedSession* entry = index.find(id);
  if (!entry) return;
  created.workspace = entry->origin.value_or(entry->workspace);
  created.parent = entry->parent;
  created.child = entry->child;
}

Result<> IndexFile::append(const fs::Folder& root, const IndexedSession& entry) {
  std::string line;
  // Written before the lock is taken, so an entry that is too long fails without touching the
  // file.
  TRY(writeIndexLine(line, entry));
  return underLock(root, [&] { return appendLocked(root, line); });
}

Result<> IndexFile::appendLocked(const fs::Folder& root, std::string_view line) {
  fs::File file = TRY(fs::open(root, fileName, forWriting(native::Create::ifMissing)));
  std::uint64_t end = TRY(completeLength(file));
  // Without the cut, a leftover longer than the new line would stick out behind it.
  if (end != TRY(fs::fileLength(file))) TRY(runtime::io().setLength(file, end));
  TRY(fs::writeAllAt(file, line, end));
  return compactIfLarge(root, end + line.size());
}

Result<> IndexFile::compactIfLarge(const fs::Folder& root, std::uint64_t size) {
  // liveBytes_ starts at 0, so the first append that takes the file past the minimum reads it. A
  // file of 1.5 million bytes that is not worth rewriting is next looked at beyond 3 million.
  if (size <= compactionMinimum || size <= 2 * liveBytes_) return {};
  SessionIndex index = TRY(read(root));
  if (size >= 2 * liveBytes(index, size)) return rewrite(root, index);
  liveBytes_ = size;  // look again once it has doubled
  return {};
}

Result<> IndexFile::repair(const fs::Folder& root) {
  return underLock(root, [&]() -> Result<> {
    SessionIndex index = TRY(read(root));
    if (index.skipped == 0) return {};
    TRY(rewrite(root, index));
    log::trace("session", "event=index_healed lines={}", index.skipped);
    return {};
  });
}

Result<> IndexFile::rewrite(const fs::Folder& root, const SessionIndex& index) {
  std::string text;
  // Deleted sessions get their line too, so the rewrite doesn't forget them. All text is ready
  // before any file is changed.
  for (const IndexedSession& entry : index.entries()) TRY(writeIndexLine(text, entry));
  // A crash may have left the temporary file, and newOnly would refuse to open over it.
  if (auto removed = fs::deleteFile(root, newFileName); !removed && removed.error() != Error::FileNotFound)
    return removed;
  {
    fs::File file = TRY(fs::open(root, newFileName, forWriting(native::Create::newOnly)));
    TRY(fs::writeAllAt(file, text, 0));
    // The contents must be on the disk before the name points to them, or a crash could leave an
    // incomplete index. Syncing the folder then makes the rename itself last.
    TRY(fs::sync(file));
  }
  TRY(fs::renameEntry(root, newFileName, root, fileName));
  TRY(fs::sync(root));
  liveBytes_ = text.size();
  return {};
}

}  // namespace tarv::sessions
