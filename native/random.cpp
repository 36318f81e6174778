#include "native/random.h"

#include <sys/random.h>

#include <cerrno>
#include <cstdlib>

namespace tarv::native {

void randomBytes(std::span<unsigned char> bytes) {
  while (!bytes.empty()) {
    auto got = ::getrandom(bytes.data(), bytes.size(), 0);
    if (got < 0 && errno == EINTR) continue;
    // Only a kernel older than the call fails here; going on with guessable bytes would be worse than ending.
    if (got < 0) std::abort();
    bytes = bytes.subspan(static_cast<std::size_t>(got));
  }
}

}  // namespace tarv::native
