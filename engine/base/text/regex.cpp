#include "engine/base/text/regex.h"

#include <fmt/format.h>
#include <re2/re2.h>

#include <bitset>

#include "engine/base/text/text.h"
#include "engine/base/text/utf8.h"

namespace tarv::regex {

namespace {

using Bytes = std::bitset<256>;

void addRange(Bytes& set, int first, int last) {
  for (int byte = first; byte <= last; ++byte) set.set(static_cast<std::size_t>(byte));
}

// \d \w \s and their complements.
std::optional<Bytes> namedClass(char name) {
  Bytes set;
  switch (text::toLower(name)) {
    case 'd':
      addRange(set, '0', '9');
      break;
    case 's':
      addRange(set, '\t', '\r');
      set.set(' ');
      break;
    case 'w':
      addRange(set, '0', '9');
      addRange(set, 'A', 'Z');
      addRange(set, 'a', 'z');
      set.set('_');
      break;
    default:
      return {};
  }
  return text::isUpper(name) ? ~set : set;
}

// Reads a pattern of our language, notes the first thing that is wrong, and writes the same pattern for RE2.
// There it spells out every byte, because RE2 has more syntax and folds the case of more letters.
class Translator {
 public:
  Translator(std::string_view pattern, bool ignoreCase) : pattern_(pattern), ignoreCase_(ignoreCase) {}

  bool run() {
    if (!alternatives()) return false;
    return position_ == pattern_.size() || refuse(position_, 1, ErrorKind::unmatchedClose);
  }

  const std::optional<SyntaxError>& error() const { return error_; }
  const std::string& translated() const { return out_; }

 private:
  bool refuse(std::size_t position, std::size_t length, ErrorKind kind) {
    error_ = SyntaxError{position, length, kind};
    return false;
  }

  char at(std::size_t position) const { return position < pattern_.size() ? pattern_[position] : '\0'; }
  bool isAt(std::size_t position, std::string_view chars) const {
    return position < pattern_.size() && chars.contains(pattern_[position]);
  }

  // Up to a ")" or the end.
  bool alternatives() {
    while (position_ < pattern_.size() && at(position_) != ')') {
      if (at(position_) == '|') {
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
    out_.insert(written, "(?:").append(")").append(1, at(position_++));
    if (at(position_) == '?') ++position_;  // lazy: all the same for a test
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
        auto set = escape(false);
        if (set) writeSet(*set);
        return set.has_value();
      }
      case '.':
      case '^':
      case '$':
        out_ += at(position_++);
        return true;
      default:
        break;
    }
    for (std::size_t left = utf8::decodeAt(pattern_, start).length; left > 0; --left) {
      Bytes byte;
      writeSet(byte.set(static_cast<unsigned char>(at(position_++))));
    }
    return true;
  }

  bool group() {
    constexpr int deepest = 32;
    std::size_t start = position_++;
    if (at(position_) == '?') {
      if (at(start + 2) != ':') return refuseGroupForm(start);
      position_ += 2;
    }
    if (open_ == deepest) return refuse(start, 1, ErrorKind::needsEscape);
    ++open_;
    out_ += "(?:";
    if (!alternatives()) return false;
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
    std::size_t end = pattern_.substr(start, 12).find_first_of("):", 2);
    return refuse(start, end == std::string_view::npos ? std::min<std::size_t>(4, left) : end + 1,
                  ErrorKind::inlineFlags);
  }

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

  // What a backslash and the character after it stand for; one byte or a class.
  std::optional<Bytes> escape(bool inBrackets) {
    std::size_t start = position_;
    position_ += 2;
    char name = at(start + 1);
    if (position_ > pattern_.size()) return refuse(start, 1, ErrorKind::needsEscape), std::nullopt;
    if (auto set = namedClass(name)) return set;
    if (!text::isLetterOrDigit(name)) return Bytes().set(static_cast<unsigned char>(name));
    ErrorKind kind = inBrackets                          ? ErrorKind::needsEscape
                     : name == 'b' || name == 'B'        ? ErrorKind::wordBoundary
                     : text::isDigit(name) && name > '0' ? ErrorKind::backreference
                                                         : ErrorKind::needsEscape;
    return refuse(start, 2, kind), std::nullopt;
  }

  bool bracketClass() {
    std::size_t start = position_++;
    bool negated = at(position_) == '^';
    if (negated) ++position_;
    Bytes set;
    for (bool first = true; first || at(position_) != ']'; first = false) {
      auto low = classItem(start);
      if (!low) return false;
      if (at(position_) == '-' && position_ + 1 < pattern_.size() && at(position_ + 1) != ']' &&
          low->count() == 1) {
        ++position_;
        auto high = classItem(start);
        if (!high) return false;
        if (high->count() != 1 || high->_Find_first() < low->_Find_first())
          return refuse(start, 1, ErrorKind::needsEscape);
        addRange(set, static_cast<int>(low->_Find_first()), static_cast<int>(high->_Find_first()));
      } else {
        set |= *low;
      }
    }
    ++position_;
    if (ignoreCase_) set = withBothCases(set);
    writeSet(negated ? ~set : set);
    return true;
  }

  std::optional<Bytes> classItem(std::size_t classStart) {
    if (position_ >= pattern_.size()) return refuse(classStart, 1, ErrorKind::unclosedClass), std::nullopt;
    if (at(position_) == '\\') return escape(true);
    return Bytes().set(static_cast<unsigned char>(at(position_++)));
  }

  static Bytes withBothCases(Bytes set) {
    for (std::size_t upper = 'A'; upper <= 'Z'; ++upper) {
      if (set[upper] || set[upper + 32]) set.set(upper).set(upper + 32);
    }
    return set;
  }

  void writeSet(Bytes set) {
    if (ignoreCase_ && set.count() == 1) set = withBothCases(set);
    auto out = std::back_inserter(out_);
    if (set.count() == 1) {
      fmt::format_to(out, "\\x{:02x}", set._Find_first());
      return;
    }
    out_ += set.none() ? "[^\\x00-\\xff" : "[";
    for (std::size_t first = set._Find_first(); first < 256; first = set._Find_next(first)) {
      std::size_t last = first;
      while (last < 255 && set[last + 1]) ++last;
      fmt::format_to(out, "\\x{:02x}-\\x{:02x}", first, last);
      first = last;
    }
    out_ += ']';
  }

  std::string_view pattern_;
  bool ignoreCase_;
  std::size_t position_ = 0;
  int open_ = 0;
  std::string out_;
  std::optional<SyntaxError> error_;
};

}  // namespace

std::optional<SyntaxError> diagnose(std::string_view pattern) {
  Translator translator(pattern, false);
  translator.run();
  return translator.error();
}

std::string_view explanation(ErrorKind kind) {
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
Program::~Program() = default;

bool Program::matches(std::string_view text) const {
  re2::StringPiece piece(text.data(), text.size());
  return compiled_->Match(piece, 0, piece.size(), re2::RE2::UNANCHORED, nullptr, 0);
}

Result<Program> compile(std::string_view pattern, bool ignoreCase) {
  if (pattern.size() > 1024) return fail(Error::PatternTooLong);
  Translator translator(pattern, ignoreCase);
  if (!translator.run()) return fail(Error::InvalidPattern);
  re2::RE2::Options options(re2::RE2::Latin1);
  options.set_dot_nl(true);
  options.set_log_errors(false);
  auto compiled = std::make_unique<re2::RE2>(translator.translated(), options);
  if (!compiled->ok()) return fail(Error::PatternTooLong);
  return Program(std::move(compiled));
}

}  // namespace tarv::regex
