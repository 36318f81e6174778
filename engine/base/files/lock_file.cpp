/*
 * Takes a lock on a file, creating the file if needed, and ties the lock to an object that gives
 * it up when destroyed. acquireLockFile opens and checks the file once, then keeps trying the lock
 * on that same handle until it succeeds, time runs out or the caller cancels. An early return
 * closes the handle but leaves the file in place.
 */
#include "engine/base/files/lock_file.h"

#include "engine/base/files/io.h"
#include "native/paths.h"

namespace tarv::fs {

using native::Access;
using native::Create;

LockFile& LockFile::operator=(LockFile&& other) noexcept {
  // Without this test, assigning an object to itself would release the lock it should keep.
  if (this != &other) {
    release();
    file_ = std::move(other.file_);
  }
  return *this;
}

void LockFile::release() {
  // The destructor comes here again after an explicit release, and for objects that were moved
  // from.
  if (!file_) return;
  native::unlock(file_);
  file_.close();
}

namespace {

Result<File> openLockFile(const Folder& folder, std::string_view name, bool ownerOnly) {
  if (!paths::isEntryName(name)) return fail(Error::DurablePathUnsafe);
  auto opened = runtime::io().open(
      folder, name,
      {.access = Access::readWrite, .create = Create::ifMissing, .followLinks = false, .mode = 0600});
  if (!opened) {
    Error error = opened.error();
    bool unsafe = error == Error::SymLinkLoop || error == Error::NotDir || error == Error::IsDir;
    return fail(unsafe ? Error::DurablePathUnsafe : error);
  }
  // The open handle is examined, not the name, so the file that passes is the very one that gets
  // locked.
  FileInfo info = TRY(runtime::io().stat(*opened));
  if (!info.isFile() || (ownerOnly && info.links != 1)) return fail(Error::DurablePathUnsafe);
  if (ownerOnly && (!info.isPrivate() || info.readOnly()))
    return fail(Error::PrivateStatePermissionsUnsupported);
  return opened;
}

}  // namespace

Result<LockFile> acquireLockFile(const Folder& folder, std::string_view name, std::int64_t limitMs,
                                 const LockOptions& options) {
  constexpr std::int64_t millisecond = 1'000'000;
  auto& io = runtime::io();
  File file = TRY(openLockFile(folder, name, options.ownerOnly));
  std::int64_t start = io.monotonic();
  // The try comes before the look at the clock, so a limit of 0 still gets one try, and a free
  // lock is taken even by a cancelled caller.
  for (bool waited = false; !TRY(io.tryLock(file, options.kind)); waited = true) {
    if (io.monotonic() - start >= limitMs * millisecond) return fail(Error::LockBusy);
    TRY(checkCancelled(options.cancel));
    if (!waited && options.onBusy) options.onBusy();
    // Sleeps at most 10 ms, so a limit of 4 sleeps 4 ms. Only a limit above 0 gets this far.
    io.sleep(std::min<std::int64_t>(limitMs, 10) * millisecond);
  }
  return LockFile(std::move(file));
}

Result<bool> lockFile(const File& file, native::LockKind kind) {
  return runtime::io().tryLock(file, kind);
}

}  // namespace tarv::fs
