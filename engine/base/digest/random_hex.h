// Names that nobody else has or guesses.
#pragma once

#include <cstddef>
#include <string>

namespace tarv::digest {

// So many random bytes, each as two lowercase hexadecimal digits.
std::string randomHex(std::size_t bytes);

}  // namespace tarv::digest
