/*
 * Adds up a quarter of each word's bytes, rounded up; `word_` carries an unfinished word from one
 * `add` to the next.
 */
#include "engine/base/text/tokens.h"

namespace tarv::text {

void TokenCounter::add(std::string_view text) {
  std::uint64_t word = word_;
  for (const char c : text) {
    if (c == ' ' || (c >= '\t' && c <= '\r')) {
      // A second blank in a row adds (0 + 3) / 4 = 0.
      tokens_ += (word + 3) / 4;
      word = 0;
    } else {
      ++word;
    }
  }
  word_ = word;
}

std::uint64_t estimateTokens(std::string_view text) {
  TokenCounter counter;
  counter.add(text);
  return counter.total();
}

}  // namespace tarv::text
