// Finds one literal text in many others, fast.
#pragma once

#include <string>
#include <string_view>

namespace tarv {

class LiteralSearch {
 public:
  // Where case is ignored and the literal holds letters beyond ASCII, find() wants a folded text
  // (fold_case.h).
  LiteralSearch(std::string_view literal, bool ignoreCase);

  // The first place at or after `from`, or npos. An empty literal is everywhere.
  std::size_t find(std::string_view text, std::size_t from = 0) const;

  const std::string& literal() const { return literal_; }
  bool wantsFoldedText() const { return folded_; }

 private:
  bool isAt(const char* place) const;

  std::string literal_;  // lower case when case is ignored
  bool ignoreCase_;
  bool folded_;
  // The two bytes that texts hold least: both must stand at their places before the rest is compared.
  std::size_t rare_ = 0;
  std::size_t secondRare_ = 0;
};

}  // namespace tarv
