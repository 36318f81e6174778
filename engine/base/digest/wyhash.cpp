/*
 * Hashes a text to 64 bits by multiplying its words into a running seed. Texts over 16 bytes go
 * through the loops first, in steps of 48 and then 16 bytes; shorter ones are read straight into a
 * and b. Both ways meet in the last two multiplications, which also take in the length.
 */
#include "engine/base/digest/wyhash.h"

#include <cstring>

namespace tarv::digest {
namespace {

constexpr std::uint64_t secret[] = {0xa0761d6478bd642f, 0xe7037ed1a0b428db, 0x8ebc6af09c88c6e3,
                                    0x589965cc75374cc3};

// Folds the 128-bit product by XOR, so its upper half counts as well.
std::uint64_t mix(std::uint64_t a, std::uint64_t b) {
  auto product = static_cast<unsigned __int128>(a) * b;
  return static_cast<std::uint64_t>(product) ^ static_cast<std::uint64_t>(product >> 64);
}

// Copies the bytes, since a text may start at an address that isn't aligned for Word.
template <class Word>
std::uint64_t read(const char* at) {
  Word word;
  std::memcpy(&word, at, sizeof word);
  return word;
}

// A plain char may be signed; without the cast, bytes from 0x80 up would set all the higher bits.
std::uint64_t byte(char c) {
  return static_cast<unsigned char>(c);
}

}  // namespace

std::uint64_t wyhash(std::string_view bytes) {
  const char* at = bytes.data();
  std::size_t left = bytes.size();
  std::uint64_t seed = mix(secret[0], secret[1]);
  std::uint64_t a = 0;
  std::uint64_t b = 0;
  if (left > 16) {
    if (left >= 48) {
      std::uint64_t second = seed;
      std::uint64_t third = seed;
      for (; left >= 48; left -= 48, at += 48) {
        seed = mix(read<std::uint64_t>(at) ^ secret[1], read<std::uint64_t>(at + 8) ^ seed);
        second = mix(read<std::uint64_t>(at + 16) ^ secret[2], read<std::uint64_t>(at + 24) ^ second);
        third = mix(read<std::uint64_t>(at + 32) ^ secret[3], read<std::uint64_t>(at + 40) ^ third);
      }
      seed ^= second ^ third;
    }
    for (; left > 16; left -= 16, at += 16)
      seed = mix(read<std::uint64_t>(at) ^ secret[1], read<std::uint64_t>(at + 8) ^ seed);
    // With 20 bytes, the loop took 16 and left is 4, so a starts at byte 4 and b at byte 12.
    a = read<std::uint64_t>(at + left - 16);  // may go back over bytes that were taken before
    b = read<std::uint64_t>(at + left - 8);
  } else if (left >= 4) {
    // The step is 0 for 4 to 7 bytes, 4 for 8 to 15, and 8 for 16. The four reads overlap but
    // leave out no byte: with 10 bytes they start at 0, 4, 6 and 2.
    std::size_t step = (left >> 3) << 2;
    a = read<std::uint32_t>(at) << 32 | read<std::uint32_t>(at + step);
    b = read<std::uint32_t>(at + left - 4) << 32 | read<std::uint32_t>(at + left - 4 - step);
  } else if (left > 0) {
    // The first, middle and last byte are all there is of up to three; a single byte is taken
    // three times.
    a = byte(at[0]) << 16 | byte(at[left >> 1]) << 8 | byte(at[left - 1]);
  }
  auto product = static_cast<unsigned __int128>(a ^ secret[1]) * (b ^ seed);
  return mix(static_cast<std::uint64_t>(product) ^ secret[0] ^ bytes.size(),
             static_cast<std::uint64_t>(product >> 64) ^ secret[1]);
}

}  // namespace tarv::digest
