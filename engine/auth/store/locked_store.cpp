/*
 * Takes a lock file in the home folder and keeps it, with the folder, in a LockedStore. take() and
 * make() open the folder and hand it to lock(), which tries again every 10 ms until it has the
 * lock, is cancelled or gives up. The holder writes the time into the lock file with stamp();
 * waiters read it there and so tell a slow holder from a stuck one.
 */
#include "engine/auth/store/locked_store.h"

#include "engine/base/system/clock.h"
#include "engine/base/system/env.h"
#include "engine/base/system/trace.h"

namespace tarv::auth {
namespace {

// The holder's last sign of life stands in the first 8 bytes of the lock file, little-endian, in milliseconds
// of the clock that all processes share.
std::optional<std::int64_t> readStamp(const fs::Folder& home, std::string_view name) {
  const auto file = fs::openFile(home, name);
  std::array<char, 8> bytes;
  // A file of fewer than 8 bytes holds no stamp; lock() then counts from its own start.
  if (!file || fs::readAllAt(*file, bytes, 0) != bytes.size()) return {};
  std::uint64_t value = 0;
  // From the last byte down, as writeStamp() puts the lowest first: 258 is stored as 2, 1 and six
  // zeros. The cast keeps a byte from 128 up from turning negative and spoiling the higher ones.
  for (int i = 7; i >= 0; --i)
    value = value << 8 | static_cast<unsigned char>(bytes[static_cast<std::size_t>(i)]);
  return static_cast<std::int64_t>(value);
}

void writeStamp(const fs::File& file, std::int64_t stamp) {
  std::string bytes;
  for (int i = 0; i < 8; ++i) bytes += static_cast<char>(static_cast<std::uint64_t>(stamp) >> (8 * i));
  if (const auto written = fs::writeAllAt(file, bytes, 0); !written)
    log::trace("auth", "lock stamp not written err={}", errorName(written.error()));
}

// Tells a test that somebody waits here.
void noteContention(const fs::Folder& home, std::string_view lock) {
  if (lock == "auth.lock" && env::get("TARV_TEST_AUTH_LOCK_CONTENTION") == "1")
    (void)fs::writeFile(home, "auth-lock-contention", "contended\n", 0600);
}

}  // namespace

Result<LockedStore> LockedStore::lock(HomeDir home, const StoreNames& names, const CancelToken& cancel) {
  const std::int64_t start = clock::monotonicMs();
  for (bool waited = false;; waited = true) {
    auto lock = fs::acquireLockFile(home.folder, names.lock, 0);
    if (lock) {
      // The folder is moved away only now, since every further try would still need it.
      LockedStore store(std::move(home), std::move(*lock), names);
      store.stamp();
      return store;
    }
    if (lock.error() != Error::LockBusy) return fail(storageError(names.file, lock.error()));
    const std::int64_t now = clock::monotonicMs();
    const std::int64_t stamp = readStamp(home.folder, names.lock).value_or(start);
    // Only a stamp made during this wait counts; an older one, or one ahead of the clock, says
    // nothing about the holder. With start 1000, limit 17000 and a last stamp of 9000 the wait
    // ends at 26000, without a stamp at 18000.
    const std::int64_t alive = stamp > start && stamp <= now ? stamp : start;
    if (now - alive >= names.limitMs) {
      log::trace("auth", "{} lock given up stamp={} started={} at={}", names.label, stamp, start, now);
      return fail(Error::LockBusy);
    }
    if (!waited) {
      log::trace("auth", "{} lock waiting started={}", names.label, start);
      noteContention(home.folder, names.lock);
    }
    // Looked at only after a failed try, so even a cancelled caller gets a lock that is free.
    if (cancel.waitFor(10)) return fail(Error::Cancelled);
  }
}

Result<std::optional<LockedStore>> LockedStore::take(const StoreNames& names, const CancelToken& cancel) {
  auto home = openHome(HomeDir::Access::repair);
  if (!home && home.error() == Error::HomeNotSet) return fail(Error::HomeNotSet);
  if (!home) return fail(storageError(names.file, home.error()));
  if (!*home) return std::nullopt;
  return TRY(lock(std::move(*home), names, cancel));
}

Result<LockedStore> LockedStore::make(const StoreNames& names, const CancelToken& cancel) {
  auto home = openHome(HomeDir::Access::own);
  if (!home && home.error() == Error::HomeNotSet) return fail(Error::HomeNotSet);
  if (!home) return fail(storageError(names.file, home.error()));
  return lock(std::move(*home), names, cancel);
}

void LockedStore::stamp() const {
  const std::int64_t now = clock::monotonicMs();
  writeStamp(lock_.file(), now);
  log::trace("auth", "{} lock stamped stamp={}", names_.label, now);
}

}  // namespace tarv::auth
