// Lock files: one store's writers, in all processes, one after another. The file stays; the lock on it
// counts, and ends with its holder.
#pragma once

#include "engine/base/cancel.h"
#include "engine/base/files/files.h"
#include "native/file_lock.h"

namespace tarv::fs {

// A held lock; letting go of it unlocks.
class LockFile {
 public:
  explicit LockFile(File file) : file_(std::move(file)) {}
  LockFile(LockFile&&) = default;
  LockFile& operator=(LockFile&& other) noexcept;
  ~LockFile() { release(); }

  const File& file() const { return file_; }
  void release();

 private:
  File file_;
};

struct LockOptions {
  native::LockKind kind = native::LockKind::exclusive;
  bool ownerOnly = true;  // refuse a lock file that others may touch
  CancelToken cancel;
  // Called once, before the first wait.
  std::function<void()> onBusy;
};

// Makes the file when missing. LockBusy after `limitMs` (0: one try), LockUnsupported, Cancelled,
// DurablePathUnsafe, PrivateStatePermissionsUnsupported.
Result<LockFile> acquireLockFile(const Folder& folder, std::string_view name, std::int64_t limitMs,
                                 const LockOptions& options = {});

// One try on an open file; false when another handle holds a lock.
Result<bool> lockFile(const File& file, native::LockKind kind = native::LockKind::exclusive);

}  // namespace tarv::fs
