/*
 * Takes and ends flock() locks on whole files, without waiting for another holder.
 */
#include "native/file_lock.h"

#include <sys/file.h>

namespace tarv::native {

namespace {

int operation(LockKind kind) {
  return kind == LockKind::shared ? LOCK_SH : LOCK_EX;
}

std::unexpected<SystemError> lockFailure() {
  // Both codes mean that locks aren't supported here.
  return errno == EOPNOTSUPP || errno == ENOSYS ? failure(ENOLCK) : lastFailure();
}

}  // namespace

Result<bool> tryLock(const Handle& file, LockKind kind) {
  if (::flock(file.fd(), operation(kind) | LOCK_NB) == 0) return true;
  // An interrupted try gives false as well, so false doesn't prove that another handle holds the
  // lock.
  if (errno == EWOULDBLOCK || errno == EINTR) return false;
  return lockFailure();
}

void unlock(const Handle& file) {
  ::flock(file.fd(), LOCK_UN);
}

}  // namespace tarv::native
