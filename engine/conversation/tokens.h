// Estimated token counts: a token is taken for four bytes.
#pragma once

#include <cstdint>

namespace tarv {

namespace tokens {

constexpr std::uint64_t fromBytes(std::uint64_t bytes) {
  return bytes / 4 + (bytes % 4 != 0);
}

// A sum that stays at the largest value.
constexpr std::uint64_t add(std::uint64_t a, std::uint64_t b) {
  std::uint64_t sum = 0;
  return __builtin_add_overflow(a, b, &sum) ? UINT64_MAX : sum;
}

}  // namespace tokens

// The output of a call as far as it has streamed in, before the provider reports its own count.
struct TokenEstimate {
  struct Part {
    std::uint64_t tokens = 0;
    std::uint64_t pendingBytes = 0;  // not counted yet

    constexpr std::uint64_t total() const { return tokens::add(tokens, tokens::fromBytes(pendingBytes)); }
  };
  Part text;
  Part reasoning;
  Part toolInput;

  constexpr std::uint64_t total() const {
    return tokens::add(text.total(), tokens::add(reasoning.total(), toolInput.total()));
  }
};

}  // namespace tarv
