// Locks on open files. Two handles exclude each other, in one process or in two; a lock ends when its handle
// is closed, however its process ends. The file stays readable meanwhile.
#pragma once

#include <cstdint>

#include "native/errors.h"
#include "native/handle.h"

namespace tarv::native {

enum class LockKind : std::uint8_t { exclusive, shared };

// False when another handle holds it. ENOLCK: this file system has no locks.
Result<bool> tryLock(const Handle& file, LockKind kind);
// Also ends the lock where a child that is just being started still holds the handle.
void unlock(const Handle& file);

}  // namespace tarv::native
