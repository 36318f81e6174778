// When a file or folder was made, for those few who ask.
#pragma once

#include <cstdint>

#include "native/errors.h"
#include "native/handle.h"

namespace tarv::native {

// In nanoseconds since 1970, UTC; EOPNOTSUPP where the file system doesn't say it truly.
Result<std::int64_t> bornNs(const Handle& file);

}  // namespace tarv::native
