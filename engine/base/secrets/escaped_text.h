// Text that was escaped once or more, as in a JSON string or a quoted command, read as it stands: "\n" ends a
// line there, and a quote is told apart by the backslashes before it.
#pragma once

#include <string_view>

namespace tarv::redact {

class EscapedText {
 public:
  explicit EscapedText(std::string_view text) : text_(text) {}

  struct Quote {
    char mark = '\0';  // none
    std::size_t slashes = 0;
    std::size_t length() const { return mark == '\0' ? 0 : slashes + 1; }
    bool operator==(const Quote&) const = default;
  };
  struct Span {
    std::size_t start = 0, end = 0;
  };

 protected:
  // What stands at a position.
  char at(std::size_t i) const { return i < text_.size() ? text_[i] : '\0'; }
  bool startsAt(std::size_t i, std::string_view word) const {
    return text_.substr(std::min(i, text_.size())).starts_with(word);
  }
  std::size_t blankAt(std::size_t i) const;    // the length of a blank, which may be an escape; or 0
  std::size_t lineEndAt(std::size_t i) const;  // likewise
  std::size_t skipBlanks(std::size_t i) const;
  Quote quoteAt(std::size_t i) const;
  Quote quoteBefore(std::size_t i) const;
  // Whether the character before is an escaped blank rather than a letter.
  bool followsEscape(std::size_t i) const { return i > 1 && text_[i - 2] == '\\' && blankAt(i - 2) == 2; }
  // Whether an argument of a command begins here: at the start, or behind a blank, a quote or one of `more`.
  bool startsArgument(std::size_t i, std::string_view more) const;

  // What ends at a position.
  std::size_t wordStart(std::size_t end) const;
  std::string_view lineBefore(std::size_t i) const;     // its last 1024 bytes at most
  std::string_view commandBefore(std::size_t i) const;  // with the lines that a backslash joins to it

  // What begins at a position. None of these goes on over a secret that was masked before.
  bool isMasked(std::size_t i) const;
  // From behind an opening quote to its match or the end of the line; a key in PEM form has several lines.
  Span quoted(std::size_t start, Quote quote) const;
  std::size_t behindQuoted(std::size_t start, Quote quote) const;  // the same, closing quote included
  Span word(std::size_t start) const;                              // to the first blank or quote
  Span quotedOrWord(std::size_t start) const;
  // One argument of a command: quoted pieces in it belong to it, but not the quote that ends the command.
  Span shellWord(std::size_t start) const;
  // $NAME or ${NAME} and nothing else.
  bool isVariable(std::size_t start, Quote quote) const;

  std::string_view text_;

 private:
  bool endsShellWord(std::size_t i) const;
};

// Whether only blanks, the bars of a drawn box and a list marker stand there.
bool isLineStart(std::string_view before, bool allowMarker);

}  // namespace tarv::redact
