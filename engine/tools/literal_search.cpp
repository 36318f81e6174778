/*
 * Looks for a literal by its two least common bytes and compares the rest only where both stand.
 * The constructor picks those bytes with frequency(). find() tests 16 places at once where SSE2 is
 * there, and goes place by place through what remains. isAt() makes the final comparison and
 * lowers the text's letters one byte at a time, so letters beyond ASCII must come folded.
 */
#include "engine/tools/literal_search.h"

#include "engine/base/text/fold_case.h"
#include "engine/base/text/text.h"

namespace tarv {
namespace {

// How common a byte is in source texts; 0 for the rest.
std::size_t frequency(char c) {
  constexpr std::string_view common = "kvwyxgbf-:\"/;=_,.)(mhupdc\nlsirnaote ";
  // For a byte that is not in the list, npos + 1 wraps to 0, which makes it the rarest.
  return common.find(text::toLower(c)) + 1;
}

#ifdef __SSE2__
using Block = char __attribute__((vector_size(16)));
using Unaligned = char __attribute__((vector_size(16), aligned(1), may_alias));

Block load(const char* from) {
  return *reinterpret_cast<const Unaligned*>(from);
}
#endif

}  // namespace

LiteralSearch::LiteralSearch(std::string_view literal, bool ignoreCase)
    : literal_(ignoreCase ? text::foldCase(literal) : std::string(literal)),
      ignoreCase_(ignoreCase),
      folded_(ignoreCase && std::ranges::any_of(literal, [](char c) { return (c & 0x80) != 0; })) {
  for (std::size_t i = 1; i < literal_.size(); ++i) {
    if (frequency(literal_[i]) < frequency(literal_[rare_])) rare_ = i;
  }
  // The two places must differ if the literal has two bytes. For "the", h becomes rare_ and t
  // secondRare_, since t stands before e in the list.
  secondRare_ = rare_ == 0 && literal_.size() > 1 ? 1 : 0;
  for (std::size_t i = 0; i < literal_.size(); ++i) {
    if (i != rare_ && frequency(literal_[i]) < frequency(literal_[secondRare_])) secondRare_ = i;
  }
}

bool LiteralSearch::isAt(const char* place) const {
  if (!ignoreCase_) return std::memcmp(place, literal_.data(), literal_.size()) == 0;
  return std::equal(literal_.begin(), literal_.end(), place,
                    [](char a, char b) { return a == text::toLower(b); });
}

std::size_t LiteralSearch::find(std::string_view text, std::size_t from) const {
  if (from > text.size() || text.size() - from < literal_.size()) return text.npos;
  if (literal_.empty()) return from;
  const char* place = text.data() + from;
  const char* const last = text.data() + text.size() - literal_.size();
#ifdef __SSE2__
  const auto all = [](char c) { return Block{} + c; };
  const char first = literal_[rare_], second = literal_[secondRare_];
  const Block a = all(first), A = all(ignoreCase_ ? text::toUpper(first) : first);
  const Block b = all(second), B = all(ignoreCase_ ? text::toUpper(second) : second);
  // With 15 more places up to `last`, all 16 candidates have room for the literal, and both loads
  // stay inside the text.
  for (; last - place >= 15; place += 16) {
    const Block x = load(place + rare_), y = load(place + secondRare_);
    const auto both = ((x == a) | (x == A)) & ((y == b) | (y == B));
    // The lowest bit is the earliest place, so the first one that isAt() confirms is the answer.
    for (unsigned mask = static_cast<unsigned>(__builtin_ia32_pmovmskb128(Block(both))); mask;
         mask &= mask - 1) {
      const char* candidate = place + __builtin_ctz(mask);
      if (isAt(candidate)) return static_cast<std::size_t>(candidate - text.data());
    }
  }
#endif
  for (; place <= last; ++place) {
    if (isAt(place)) return static_cast<std::size_t>(place - text.data());
  }
  return text.npos;
}

}  // namespace tarv
