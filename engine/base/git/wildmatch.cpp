/*
 * Decides whether a whole text fits a glob by walking pattern and text side by side and recursing
 * where a star leaves a choice. `match` handles single characters, hands a class to `matchBracket`
 * and, once it meets a star, everything from there on to `matchStars`, which calls `match` again
 * at the positions worth trying. The Outcome that comes back tells a star whether to try its next
 * position or give up. One budget, shared by the whole recursion, caps the work.
 */
#include "engine/base/git/wildmatch.h"

#include "engine/base/text/text.h"

namespace tarv::glob {
namespace {

// What an attempt tells the stars around it.
enum class Outcome {
  match,
  noMatch,
  abort,         // no other attempt can succeed
  abortToStars,  // only a "**" further out may still succeed
};

// `matchStars` skips ahead to the next occurrence of a pattern character only if that character
// stands for itself; these four don't.
bool isSpecial(char c) {
  return c == '*' || c == '?' || c == '[' || c == '\\';
}

// `c` arrives already lowered under `ignoreCase`, so only "upper" needs the flag. An unknown name
// gives nullopt, on which `matchBracket` aborts.
std::optional<bool> inClass(std::string_view name, char c, bool ignoreCase) {
  using namespace text;
  const bool graph = c > 32 && c < 127;
  if (name == "alnum") return isLetter(c) || isDigit(c);
  if (name == "alpha") return isLetter(c);
  if (name == "blank") return c == ' ' || c == '\t';
  // Where char is signed, bytes from 0x80 are negative and must not pass for control characters.
  if (name == "cntrl") return (c >= 0 && c < 32) || c == 127;
  if (name == "digit") return isDigit(c);
  if (name == "graph") return graph;
  if (name == "lower") return isLower(c);
  if (name == "print") return graph || c == ' ';
  if (name == "punct") return graph && !isLetter(c) && !isDigit(c);
  if (name == "space") return c == ' ' || c == '\t' || c == '\n' || c == '\r';
  if (name == "upper") return isUpper(c) || (ignoreCase && isLower(c));
  if (name == "xdigit") return hexValue(c) >= 0;
  return std::nullopt;
}

class Matcher {
 public:
  // Both views end at their first NUL, because `matchBracket` reads '\0' as the end of the
  // pattern.
  Matcher(std::string_view pattern, std::string_view text, MatchOptions options)
      : pattern_(pattern.substr(0, pattern.find('\0'))),
        text_(text.substr(0, text.find('\0'))),
        options_(options) {}

  Outcome match(std::size_t p, std::size_t t) {
    if (attempts_ == 0) return Outcome::abort;
    --attempts_;
    for (; p < pattern_.size(); ++p, ++t) {
      // Tested before the end of the text, since a star may stand for nothing: "a*" matches "a".
      if (pattern_[p] == '*') return matchStars(p, t);
      // Moving an outer star forward would leave even less text, so no other attempt can help.
      if (t == text_.size()) return Outcome::abort;
      const char c = folded(text_[t]);
      switch (pattern_[p]) {
        case '\\':
          if (++p == pattern_.size() || pattern_[p] != c) return Outcome::noMatch;
          break;
        case '?':
          if (options_.pathname && c == '/') return Outcome::noMatch;
          break;
        case '[': {
          const Outcome outcome = matchBracket(p, c);
          if (outcome != Outcome::match) return outcome;
          break;
        }
        default:
          if (folded(pattern_[p]) != c) return Outcome::noMatch;
      }
    }
    return t == text_.size() ? Outcome::match : Outcome::noMatch;
  }

 private:
  char folded(char c) const { return options_.ignoreCase ? text::toLower(c) : c; }

  // Leaves `p` at the closing bracket.
  Outcome matchBracket(std::size_t& p, char c) {
    const auto at = [&](std::size_t i) { return i < pattern_.size() ? pattern_[i] : '\0'; };
    const bool negated = at(p + 1) == '!' || at(p + 1) == '^';
    if (negated) ++p;
    bool member = false;
    std::optional<char> rangeStart;
    for (++p;; ++p) {
      char m = at(p);
      if (!m) return Outcome::abort;
      // A '-' makes a range only between two members. In "[a-c-e]" the second one follows a
      // finished range, so it stands for itself.
      if (m == '-' && rangeStart && at(p + 1) && at(p + 1) != ']') {
        m = at(++p);
        if (m == '\\' && !(m = at(++p))) return Outcome::abort;
        const auto within = [&](char tested) {
          const auto byte = [](char x) { return static_cast<unsigned char>(x); };
          return byte(*rangeStart) <= byte(tested) && byte(tested) <= byte(m);
        };
        // `c` is lowered, so a range such as A-Z has to be tried with its upper case too.
        member |= within(c) || (options_.ignoreCase && text::isLower(c) && within(text::toUpper(c)));
        rangeStart.reset();
      } else if (m == '[' && at(p + 1) == ':') {
        const std::size_t end = pattern_.find(']', p + 2);
        if (end == pattern_.npos) return Outcome::abort;
        // In "[[:]" the bracket found directly follows the only colon: no class name, just the
        // members '[' and ':'.
        if (end > p + 2 && pattern_[end - 1] == ':') {
          const auto in = inClass(pattern_.substr(p + 2, end - p - 3), c, options_.ignoreCase);
          if (!in) return Outcome::abort;
          member |= *in;
          rangeStart.reset();
          p = end;
        } else {
          member |= c == '[';
          rangeStart = '[';
        }
      } else {
        if (m == '\\' && !(m = at(++p))) return Outcome::abort;
        member |= m == c;
        rangeStart = m;
      }
      // Looked for only after a first member, so "[]a]" accepts ']' and 'a'.
      if (at(p + 1) == ']') break;
    }
    ++p;
    return member == negated || (options_.pathname && c == '/') ? Outcome::noMatch : Outcome::match;
  }

  Outcome matchStars(std::size_t p, std::size_t t) {
    const std::size_t start = p;
    while (p < pattern_.size() && pattern_[p] == '*') ++p;
    const std::string_view rest = pattern_.substr(p);
    bool crosses = !options_.pathname;
    if (options_.pathname && p - start > 1 && (start == 0 || pattern_[start - 1] == '/') &&
        (rest.empty() || rest.starts_with('/') || rest.starts_with("\\/"))) {
      crosses = true;
      if (rest.starts_with('/') && match(p + 1, t) == Outcome::match) return Outcome::match;
    }
    if (rest.empty()) {
      return crosses || text_.find('/', t) == text_.npos ? Outcome::match : Outcome::noMatch;
    }
    // This star has to end at the next slash, so that is the one position to try.
    if (!crosses && rest[0] == '/') {
      t = text_.find('/', t);
      return t == text_.npos ? Outcome::noMatch : match(p, t);
    }
    for (; t < text_.size(); ++t) {
      if (!isSpecial(rest[0])) {
        while (t < text_.size() && folded(text_[t]) != folded(rest[0]) && (crosses || text_[t] != '/')) ++t;
        if (t == text_.size() || folded(text_[t]) != folded(rest[0]))
          return crosses ? Outcome::abort : Outcome::abortToStars;
      }
      const Outcome outcome = match(p, t);
      if (outcome != Outcome::noMatch) {
        if (!crosses || outcome != Outcome::abortToStars) return outcome;
      } else if (!crosses && text_[t] == '/') {
        return Outcome::abortToStars;
      }
    }
    return Outcome::abort;
  }

  std::string_view pattern_, text_;
  MatchOptions options_;
  // Never refilled: once it is used up, each further `match` aborts at once and the recursion
  // unwinds.
  int attempts_ = 20'000;
};

}  // namespace

bool wildmatch(std::string_view pattern, std::string_view text, MatchOptions options) {
  return Matcher(pattern, text, options).match(0, 0) == Outcome::match;
}

}  // namespace tarv::glob
