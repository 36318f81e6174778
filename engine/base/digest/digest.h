// SHA-256 (FIPS 180-4), for fingerprints of files, connections and stored values.
#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <string_view>

namespace tarv::digest {

using Bytes32 = std::array<std::uint8_t, 32>;

class Sha256 {
 public:
  Sha256();
  Sha256& update(std::string_view bytes);
  // The digest of all bytes so far; more may follow.
  Bytes32 finish() const;

 private:
  void blocks(const std::uint8_t* bytes, std::size_t count);
  void block(const std::uint8_t* bytes);

  std::array<std::uint32_t, 8> state_;
  std::array<std::uint8_t, 64> pending_;
  std::uint64_t size_ = 0;
};

Bytes32 sha256(std::string_view bytes);
// 64 lowercase hexadecimal digits.
std::string sha256Hex(std::string_view bytes);

}  // namespace tarv::digest
