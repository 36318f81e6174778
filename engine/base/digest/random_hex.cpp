/*
 * Prints each byte from native::randomBytes as two digits, so the text is twice as long as the
 * number asked for.
 */
#include "engine/base/digest/random_hex.h"

#include <fmt/format.h>

#include "native/random.h"

namespace tarv::digest {

std::string randomHex(std::size_t bytes) {
  std::vector<unsigned char> random(bytes);
  native::randomBytes(random);
  return fmt::format("{:02x}", fmt::join(random, ""));
}

}  // namespace tarv::digest
