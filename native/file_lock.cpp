#include "native/file_lock.h"

#include <sys/file.h>

namespace tarv::native {

namespace {

int operation(LockKind kind) {
  return kind == LockKind::shared ? LOCK_SH : LOCK_EX;
}

std::unexpected<SystemError> lockFailure() {
  return errno == EOPNOTSUPP || errno == ENOSYS ? failure(ENOLCK) : lastFailure();
}

}  // namespace

Result<bool> tryLock(const Handle& file, LockKind kind) {
  if (::flock(file.fd(), operation(kind) | LOCK_NB) == 0) return true;
  if (errno == EWOULDBLOCK || errno == EINTR) return false;
  return lockFailure();
}

Result<> lock(const Handle& file, LockKind kind) {
  while (::flock(file.fd(), operation(kind)) < 0) {
    if (errno != EINTR) return lockFailure();
  }
  return {};
}

void unlock(const Handle& file) {
  ::flock(file.fd(), LOCK_UN);
}

}  // namespace tarv::native
