// The 64-bit Wyhash with its published constants and seed 0: for fingerprints that stored sessions hold, and
// for tables of texts. Not against forgery.
#pragma once

#include <cstdint>
#include <string_view>

namespace tarv::digest {

std::uint64_t wyhash(std::string_view bytes);

}  // namespace tarv::digest
