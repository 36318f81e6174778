/*
 * Computes SHA-256 over pieces or in one call, with native::mixSha256 where that does the work and
 * portable rounds where it doesn't. update() hands runs of full blocks to blocks(), which chooses
 * between the two, and keeps an unfinished block in pending_. The fill of pending_ isn't stored
 * but follows from size_ modulo 64. finish() pads a copy, so a running digest can be read at any
 * point.
 */
#include "engine/base/digest/digest.h"

#include <algorithm>
#include <bit>
#include <cstring>

#include "native/sha256.h"

namespace tarv::digest {
namespace {

std::uint32_t readBig(const std::uint8_t* bytes) {
  return std::uint32_t{bytes[0]} << 24 | std::uint32_t{bytes[1]} << 16 | std::uint32_t{bytes[2]} << 8 |
         bytes[3];
}

}  // namespace

// pending_ stays unset: with size_ at 0, none of it counts as held.
Sha256::Sha256()
    : state_{0x6a09e667, 0xbb67ae85, 0x3c6ef372, 0xa54ff53a, 0x510e527f, 0x9b05688c, 0x1f83d9ab, 0x5be0cd19} {
}

void Sha256::blocks(const std::uint8_t* bytes, std::size_t count) {
  // On false the loop below mixes all the blocks from the first on, so this relies on state_ being
  // unchanged then.
  if (native::mixSha256(state_, bytes, count)) return;
  for (; count > 0; --count, bytes += 64) block(bytes);
}

void Sha256::block(const std::uint8_t* bytes) {
  std::uint32_t w[64];
  for (int i = 0; i < 16; ++i) w[i] = readBig(bytes + 4 * i);
  for (int i = 16; i < 64; ++i) {
    const std::uint32_t s0 = std::rotr(w[i - 15], 7) ^ std::rotr(w[i - 15], 18) ^ (w[i - 15] >> 3);
    const std::uint32_t s1 = std::rotr(w[i - 2], 17) ^ std::rotr(w[i - 2], 19) ^ (w[i - 2] >> 10);
    w[i] = w[i - 16] + s0 + w[i - 7] + s1;
  }
  auto [a, b, c, d, e, f, g, h] = state_;
  for (int i = 0; i < 64; ++i) {
    const std::uint32_t s1 = std::rotr(e, 6) ^ std::rotr(e, 11) ^ std::rotr(e, 25);
    const std::uint32_t t1 = h + s1 + ((e & f) ^ (~e & g)) + native::sha256Rounds[i] + w[i];
    const std::uint32_t s0 = std::rotr(a, 2) ^ std::rotr(a, 13) ^ std::rotr(a, 22);
    const std::uint32_t t2 = s0 + ((a & b) ^ (a & c) ^ (b & c));
    h = g, g = f, f = e, e = d + t1, d = c, c = b, b = a, a = t1 + t2;
  }
  // The rounds worked on copies of the eight words; their result is added to the old state, not
  // put in its place.
  const std::uint32_t added[8] = {a, b, c, d, e, f, g, h};
  for (int i = 0; i < 8; ++i) state_[i] += added[i];
}

Sha256& Sha256::update(std::string_view bytes) {
  const auto* data = reinterpret_cast<const std::uint8_t*>(bytes.data());
  std::size_t left = bytes.size();
  std::size_t held = size_ % 64;
  size_ += left;
  if (held > 0) {
    const std::size_t taken = std::min(left, 64 - held);
    std::memcpy(pending_.data() + held, data, taken);
    data += taken, left -= taken, held += taken;
    // The block is still not full; the new bytes wait in pending_ and are already counted in
    // size_.
    if (held < 64) return *this;
    blocks(pending_.data(), 1);
  }
  if (left >= 64) blocks(data, left / 64);
  // data must move before left is cut down: with 150 bytes left, two blocks are mixed, data moves
  // by 128, and 22 bytes stay for pending_.
  data += left / 64 * 64, left %= 64;
  if (left > 0) std::memcpy(pending_.data(), data, left);
  return *this;
}

Bytes32 Sha256::finish() const {
  Sha256 last = *this;
  const std::uint64_t bits = size_ * 8;
  // The padding takes a further block when the length no longer fits: after 55 bytes the tail is 1
  // long (55 + 1 + 8 = 64), after 60 bytes it is 60 long (60 + 60 + 8 = 128).
  std::string tail(size_ % 64 < 56 ? 56 - size_ % 64 : 120 - size_ % 64, '\0');
  tail[0] = '\x80';
  for (int shift = 56; shift >= 0; shift -= 8) tail.push_back(static_cast<char>(bits >> shift));
  last.update(tail);
  Bytes32 out;
  for (int i = 0; i < 32; ++i) out[i] = static_cast<std::uint8_t>(last.state_[i / 4] >> (24 - 8 * (i % 4)));
  return out;
}

Bytes32 sha256(std::string_view bytes) {
  return Sha256().update(bytes).finish();
}

std::string sha256Hex(std::string_view bytes) {
  std::string out;
  for (const std::uint8_t byte : sha256(bytes)) {
    out.push_back("0123456789abcdef"[byte >> 4]);
    out.push_back("0123456789abcdef"[byte & 15]);
  }
  return out;
}

}  // namespace tarv::digest
