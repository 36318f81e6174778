#include "native/birth.h"

#include <fcntl.h>
#include <linux/magic.h>
#include <sys/stat.h>
#include <sys/vfs.h>

namespace tarv::native {

Result<std::int64_t> bornNs(const Handle& file) {
  struct statfs system;
  struct statx found;
  if (::fstatfs(file.fd(), &system) < 0) return lastFailure();
  if (::statx(file.fd(), "", AT_EMPTY_PATH, STATX_BTIME, &found) < 0) return lastFailure();
  // On overlayfs a folder is born again when the first file in it changes.
  if (system.f_type == OVERLAYFS_SUPER_MAGIC || !(found.stx_mask & STATX_BTIME)) return failure(EOPNOTSUPP);
  return found.stx_btime.tv_sec * 1'000'000'000 + found.stx_btime.tv_nsec;
}

}  // namespace tarv::native
