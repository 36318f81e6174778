// How many tokens a model will count, before it says so: a quarter of each word's bytes, rounded up.
#pragma once

#include <cstdint>
#include <string_view>

namespace tarv::text {

// For a text that comes in pieces: words go on across them.
class TokenCounter {
 public:
  void add(std::string_view text);
  std::uint64_t total() const { return tokens_ + (word_ + 3) / 4; }

 private:
  std::uint64_t tokens_ = 0;
  std::uint64_t word_ = 0;  // bytes of the one that has not ended
};

std::uint64_t estimateTokens(std::string_view text);

}  // namespace tarv::text
