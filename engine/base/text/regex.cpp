/*
 * Checks patterns of a restricted language, rewrites them for RE2 and runs them. Translator is a
 * recursive descent parser: alternatives() calls atom(), atom() calls bareAtom(), and a group
 * leads back to alternatives(). All of them move `position_` forward and append to `out_`, and the
 * first refusal ends the parse. diagnose() stops after that step; compile() hands the translation
 * to RE2 and wraps the result in a Program.
 */
#include "engine/base/text/regex.h"

#include <fmt/format.h>
#include <re2/re2.h>

#include "engine/base/text/text.h"
#include "engine/base/text/utf8.h"

namespace tarv::regex {

namespace {

constexpr int maxInstructions = 4096;

// What stands for characters between the brackets of a class, as RE2 reads it.
struct Characters {
  std::string ranges;
  // Empty for named classes and for real ranges, which therefore can't be the end of a range in
  // brackets.
  std::optional<char32_t> single;  // it is this one
};

void writeRange(std::string& out, char32_t first, char32_t last) {
  fmt::format_to(std::back_inserter(out), "\\x{{{:x}}}-\\x{{{:x}}}", static_cast<std::uint32_t>(first),
                 static_cast<std::uint32_t>(last));
}

// \d \w \s and their complements. RE2's own \s lacks a blank.
std::string_view namedClass(char name) {
  switch (name) {
    case 'd':
      return R"(\d)";
    case 'D':
      return R"(\D)";
    case 'w':
      return R"(\w)";
    case 'W':
      return R"(\W)";
    case 's':
      return R"(\s\v)";
    case 'S':
      // Everything except 0x9 to 0xd and 0x20, spelled out because it may stand inside brackets
      // beside other items, where a part can't be negated.
      return R"(\x{0}-\x{8}\x{e}-\x{1f}\x{21}-\x{10ffff})";
    default:
      return {};
  }
}

// Reads a pattern of our language, notes the first thing that is wrong, and writes the same pattern for RE2.
// There it spells out every character, because RE2 has more syntax and folds the case of more letters.
class Translator {
 public:
  Translator(std::string_view pattern, bool ignoreCase) : pattern_(pattern), ignoreCase_(ignoreCase) {}

  bool run() {
    if (!alternatives()) return false;
    // alternatives() also stops at a ")", and out here no group is open that it could close.
    return position_ == pattern_.size() || refuse(position_, 1, ErrorKind::unmatchedClose);
  }

  const std::optional<SyntaxError>& error() const { return error_; }
  const std::string& translated() const { return out_; }

 private:
  // Answers false so that callers can return it directly.
  bool refuse(std::size_t position, std::size_t length, ErrorKind kind) {
    error_ = SyntaxError{position, length, kind};
    return false;
  }

  // '\0' past the end lets callers look ahead without checking the length first.
  char at(std::size_t position) const { return position < pattern_.size() ? pattern_[position] : '\0'; }
  bool isAt(std::size_t position, std::string_view chars) const {
    return position < pattern_.size() && chars.contains(pattern_[position]);
  }

  // Up to a ")" or the end.
  bool alternatives() {
    while (position_ < pattern_.size() && at(position_) != ')') {
      if (at(position_) == '|') {
        // Nothing is required on either side, so empty alternatives such as "a|" are accepted.
        out_ += '|';
        ++position_;
      } else if (!atom()) {
        return false;
      }
    }
    return true;
  }

  bool atom() {
    std::size_t written = out_.size();
    if (!bareAtom()) return false;
    if (!isAt(position_, "*+?")) return true;
    // The atom is wrapped only now that a repetition is known to follow: "a*" becomes
    // "(?:[\x{61}-\x{61}])*". `written` marks where the atom began in the output.
    out_.insert(written, "(?:").append(")").append(1, at(position_++));
    // Program::find() reports only where a match begins, and laziness doesn't change that either.
    if (at(position_) == '?') ++position_;  // lazy: all the same for a test
    // Refuses "a**" and "a*?+", so a repetition is never applied directly to another.
    return !isAt(position_, "*+?") || refuse(position_, 1, ErrorKind::nothingToRepeat);
  }

  bool bareAtom() {
    std::size_t start = position_;
    switch (at(start)) {
      case '(':
        return group();
      case '[':
        return bracketClass();
      case '*':
      case '+':
      case '?':
        return refuse(start, 1, ErrorKind::nothingToRepeat);
      case '{':
      case '}':
        return refuseBrace();
      case '\\': {
        const auto escaped = escape(false);
        if (escaped) write(*escaped);
        return escaped.has_value();
      }
      case '.':
      case '^':
      case '$':
        out_ += at(position_++);
        return true;
      default:
        break;
    }
    // A "]" outside brackets also comes here and stands for itself; ")" and "|" don't, as
    // alternatives() takes them first.
    write(takeCharacter());
    return true;
  }

  bool group() {
    constexpr int deepest = 32;
    std::size_t start = position_++;
    if (at(position_) == '?') {
      if (at(start + 2) != ':') return refuseGroupForm(start);
      position_ += 2;
    }
    // Groups are parsed by recursion, so the depth limit also bounds the call stack. The 33rd
    // group inside one another is refused.
    if (open_ == deepest) return refuse(start, 1, ErrorKind::needsEscape);
    ++open_;
    out_ += "(?:";
    if (!alternatives()) return false;
    // alternatives() succeeds at the end of the pattern as well, so the ")" has to be checked
    // here.
    if (position_ == pattern_.size()) return refuse(start, 1, ErrorKind::unclosedGroup);
    out_ += ')';
    ++position_;
    --open_;
    return true;
  }

  // "(?" without the ":" of a plain group.
  bool refuseGroupForm(std::size_t start) {
    std::size_t left = pattern_.size() - start;
    if (left == 2) return refuse(start, left, ErrorKind::needsEscape);
    if (isAt(start + 2, "=!")) return refuse(start, 3, ErrorKind::lookaround);
    if (at(start + 2) == '<') {
      return isAt(start + 3, "=!") ? refuse(start, 4, ErrorKind::lookaround)
                                   : refuse(start, 3, ErrorKind::needsEscape);
    }
    // Marks the whole flag group when its end is near: in "(?i)abc" the ")" is at 3, so 4 bytes
    // are marked. The search begins at 2, after the "(?", and looks no further than 12 bytes.
    std::size_t end = pattern_.substr(start, 12).find_first_of("):", 2);
    return refuse(start, end == std::string_view::npos ? std::min<std::size_t>(4, left) : end + 1,
                  ErrorKind::inlineFlags);
  }

  // Refuses in every case; the only question is how much to mark. "{2}", "{2,}" and "{2,5}" are
  // marked whole as counted repetitions, any other brace alone.
  bool refuseBrace() {
    std::size_t start = position_, end = start + 1;
    auto digits = [&] {
      std::size_t first = end;
      while (text::isDigit(at(end))) ++end;
      return end > first;
    };
    if (at(start) == '{' && digits()) {
      if (at(end) == ',') {
        ++end;
        digits();
      }
      if (at(end) == '}') return refuse(start, end + 1 - start, ErrorKind::countedRepetition);
    }
    return refuse(start, 1, ErrorKind::needsEscape);
  }

  Characters takeCharacter() {
    const auto [length, point] = utf8::decodeAt(pattern_, position_);
    position_ += length;
    return range(point, point);
  }

  // What a backslash and the character after it stand for.
  std::optional<Characters> escape(bool inBrackets) {
    const std::size_t start = position_++;
    if (position_ == pattern_.size()) return refuse(start, 1, ErrorKind::needsEscape), std::nullopt;
    const char name = at(position_);
    // Before anything but an ASCII letter or digit the backslash is simply removed, and the
    // character is taken whole even if it has several bytes.
    if (!text::isLetterOrDigit(name)) return takeCharacter();
    ++position_;
    if (const auto known = namedClass(name); !known.empty()) return Characters{std::string(known), {}};
    // In brackets \b and \1 have no meaning as boundary or backreference, so the advice there is
    // the general one. \0 gets it everywhere.
    ErrorKind kind = inBrackets                          ? ErrorKind::needsEscape
                     : name == 'b' || name == 'B'        ? ErrorKind::wordBoundary
                     : text::isDigit(name) && name > '0' ? ErrorKind::backreference
                                                         : ErrorKind::needsEscape;
    return refuse(start, 2, kind), std::nullopt;
  }

  bool bracketClass() {
    std::size_t start = position_++;
    out_ += '[';
    if (at(position_) == '^') out_ += at(position_++);
    // `first` lets a "]" directly after "[" or "[^" stand for itself: "[]a]" holds two characters.
    for (bool first = true; first || at(position_) != ']'; first = false) {
      auto item = classItem(start);
      if (!item) return false;
      // A "-" makes a range only between two items and after a single character. In "[a-]" and
      // "[\d-x]" it falls through and is read as an ordinary character in the next round.
      if (at(position_) == '-' && position_ + 1 < pattern_.size() && at(position_ + 1) != ']' &&
          item->single) {
        ++position_;
        const auto last = classItem(start);
        if (!last) return false;
        // Refuses "[a-\d]" and the reversed "[z-a]", and marks the opening bracket.
        if (!last->single || *last->single < *item->single) return refuse(start, 1, ErrorKind::needsEscape);
        item = range(*item->single, *last->single);
      }
      out_ += item->ranges;
    }
    ++position_;
    out_ += ']';
    return true;
  }

  std::optional<Characters> classItem(std::size_t classStart) {
    // Running out of pattern is reported at the opening bracket, where the mistake can be seen.
    if (position_ >= pattern_.size()) return refuse(classStart, 1, ErrorKind::unclosedClass), std::nullopt;
    return at(position_) == '\\' ? escape(true) : takeCharacter();
  }

  Characters range(char32_t first, char32_t last) const {
    Characters characters;
    if (first == last) characters.single = first;
    writeRange(characters.ranges, first, last);
    if (!ignoreCase_) return characters;
    // The letters in it, in their other case.
    const auto writeOther = [&](char32_t a, char32_t z) {
      const char32_t from = std::max(first, a), to = std::min(last, z);
      // ASCII letters differ from their other case only in bit 0x20. For X to c, the part X to Z
      // adds x to z, and a to c adds A to C. Being part of the class, they are excluded along with
      // the rest after "[^".
      if (from <= to) writeRange(characters.ranges, from ^ 0x20, to ^ 0x20);
    };
    writeOther('A', 'Z');
    writeOther('a', 'z');
    return characters;
  }

  void write(const Characters& characters) { out_.append("[").append(characters.ranges).append("]"); }

  std::string_view pattern_;
  bool ignoreCase_;
  std::size_t position_ = 0;
  int open_ = 0;
  std::string out_;
  std::optional<SyntaxError> error_;
};

}  // namespace

std::optional<SyntaxError> diagnose(std::string_view pattern) {
  // Case doesn't affect what is refused. A pattern without an error here can still fail in
  // compile(), which also limits its length and size.
  Translator translator(pattern, false);
  translator.run();
  return translator.error();
}

std::string_view explanation(ErrorKind kind) {
  // Indexed by the value of ErrorKind, so the sentences must keep the order of its members, and a
  // new kind needs a sentence at its place.
  constexpr std::string_view sentences[] = {
      "Inline flags are not supported; pass case_insensitive=true instead.",
      "\\b is not supported; use a class such as [^A-Za-z0-9_] or drop it.",
      "{n} bounds are not supported; repeat the atom, such as [0-9][0-9] for [0-9]{2}.",
      "Lookaround is not supported; match the text you want directly.",
      "Backreferences are not supported.",
      "This ) has no matching (; escape it as \\) to match it literally.",
      "This ( is never closed; close it or escape it as \\(.",
      "This [ is never closed; close it or escape it as \\[.",
      "There is nothing before this to repeat; escape it with a backslash to match it literally.",
      "Escape a literal ( ) [ ] { } * + ? . | ^ $ or \\ with a backslash."};
  return sentences[static_cast<std::size_t>(kind)];
}

Program::Program(std::unique_ptr<re2::RE2> compiled) : compiled_(std::move(compiled)) {}
Program::Program(Program&&) noexcept = default;
Program& Program::operator=(Program&&) noexcept = default;
// Defined here, where re2.h is included, because destroying the RE2 object needs its complete
// type.
Program::~Program() = default;

bool Program::matches(std::string_view text) const {
  re2::StringPiece piece(text.data(), text.size());
  // Asking for no submatch spares RE2 the work of finding where the match lies.
  return compiled_->Match(piece, 0, piece.size(), re2::RE2::UNANCHORED, nullptr, 0);
}

std::size_t Program::find(std::string_view text, std::size_t from) const {
  const re2::StringPiece piece(text.data(), text.size());
  re2::StringPiece found;
  // The whole text is passed along with `from`, not a piece cut off there, so "^" doesn't match at
  // `from` just because the search starts there. An empty match counts: "x*" in "abc" from 1 gives
  // 1, so a caller that loops has to step forward itself.
  if (!compiled_->Match(piece, from, piece.size(), re2::RE2::UNANCHORED, &found, 1)) return text.npos;
  return static_cast<std::size_t>(found.data() - text.data());
}

Result<Program> compile(std::string_view pattern, bool ignoreCase, Scope scope) {
  if (pattern.size() > 1024) return fail(Error::PatternTooLong);
  // The case is already folded in the translation, so RE2 keeps its case-sensitive default.
  Translator translator(pattern, ignoreCase);
  if (!translator.run()) return fail(Error::InvalidPattern);
  re2::RE2::Options options;
  options.set_log_errors(false);
  options.set_dot_nl(scope == Scope::text);
  // Without this a class such as [^a] would match a line feed and run on into the next line. The
  // "(?m:" below makes "^" and "$" match at each line.
  options.set_never_nl(scope == Scope::line);
  auto compiled = std::make_unique<re2::RE2>(
      scope == Scope::line ? "(?m:" + translator.translated() + ")" : translator.translated(), options);
  // Where RE2 has to follow every way at once, each instruction costs time for each byte.
  if (!compiled->ok() || compiled->ProgramSize() > maxInstructions) return fail(Error::PatternTooLong);
  return Program(std::move(compiled));
}

}  // namespace tarv::regex
