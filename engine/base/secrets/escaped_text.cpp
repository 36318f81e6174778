/*
 * Reads quotes, blanks, words and lines in text that may have been escaped several times, without
 * unescaping it, so that positions stay those of the original text. blankAt, lineEndAt and quoteAt
 * recognise what stands at a position and give its length, where an escape takes more than one
 * character. The functions for spans build on them and return the start and the end, closing quote
 * excluded. The functions that look backwards find the word, line or command before a position,
 * within limits that keep the search short.
 */
#include "engine/base/secrets/escaped_text.h"

#include <algorithm>

#include "engine/base/secrets/secret_tokens.h"
#include "engine/base/text/text.h"

namespace tarv::redact {

// Each escaping doubles the backslashes before a quote and adds one: 1, 3, 7, 15.
constexpr std::size_t mostSlashes = 15;  // text escaped four times over

std::size_t EscapedText::blankAt(std::size_t i) const {
  if (text::isSpace(at(i))) return 1;
  return at(i) == '\\' && std::string_view("nrt").contains(at(i + 1)) && at(i + 1) != '\0' ? 2 : 0;
}

std::size_t EscapedText::lineEndAt(std::size_t i) const {
  if (at(i) == '\n' || at(i) == '\r') return 1;
  return at(i) == '\\' && (at(i + 1) == 'n' || at(i + 1) == 'r') ? 2 : 0;
}

// Stays on the line: a line end also counts as a blank, so it is tested first.
std::size_t EscapedText::skipBlanks(std::size_t i) const {
  while (!lineEndAt(i) && blankAt(i)) i += blankAt(i);
  return i;
}

EscapedText::Quote EscapedText::quoteAt(std::size_t i) const {
  std::size_t mark = i;
  while (at(mark) == '\\' && mark - i < mostSlashes) ++mark;
  return at(mark) == '"' || at(mark) == '\'' ? Quote{text_[mark], mark - i} : Quote{};
}

EscapedText::Quote EscapedText::quoteBefore(std::size_t i) const {
  if (i == 0 || (text_[i - 1] != '"' && text_[i - 1] != '\'')) return {};
  Quote quote{text_[i - 1], 0};
  // The first test keeps the index i - 2 - slashes from falling below zero.
  while (i > quote.slashes + 1 && text_[i - 2 - quote.slashes] == '\\' && quote.slashes < mostSlashes)
    ++quote.slashes;
  return quote;
}

std::size_t EscapedText::wordStart(std::size_t end) const {
  std::size_t start = end;
  while (start > 0 && text::isWordChar(text_[start - 1])) --start;
  // In a written-out "\ntoken" the walk back also takes the "n", so the start moves on to "token".
  if (start > 0 && start < end && blankAt(start - 1) == 2) ++start;  // the "n" of "\n"
  return start;
}

std::string_view EscapedText::lineBefore(std::size_t i) const {
  constexpr std::size_t furthest = 1024;
  std::size_t start = i;
  // An escaped "\n" or "\r" just before ends the walk, while an escaped tab belongs to the line.
  while (start > 0 && i - start < furthest && !lineEndAt(start - 1) &&
         !(followsEscape(start) && text_[start - 1] != 't')) {
    --start;
  }
  return text_.substr(start, i - start);
}

bool EscapedText::isMasked(std::size_t i) const {
  return at(i) == '[' && startsAt(i, mark);
}

EscapedText::Span EscapedText::quoted(std::size_t start, Quote quote) const {
  bool severalLines = startsAt(start, "-----BEGIN");
  for (std::size_t i = start; i < text_.size(); ++i) {
    if (((text_[i] == '\n' || text_[i] == '\r') && !severalLines) || isMasked(i)) return {start, i};
    if (text_[i] != '\\' && text_[i] != quote.mark) continue;
    std::size_t run = i;
    while (at(run) == '\\') ++run;
    // With s backslashes before the opening quote, a run of n before the same mark closes it if n
    // / (s + 1) is even. For s = 1, a run of 1 gives 0 and closes; a run of 3 gives 1 and is a
    // quote nested inside.
    std::size_t slashes = run - i;
    bool isMark = at(run) == quote.mark;
    // A double quote with fewer backslashes than the opening one belongs to the string around this
    // one, so the quoted text cannot go on past it.
    bool isOuterEnd = slashes < quote.slashes && at(run) == '"';
    if ((isMark && slashes / (quote.slashes + 1) % 2 == 0) || isOuterEnd) return {start, i};
    // The loop then steps over the character behind the run too, so a backslash before a line
    // break keeps the quoted text open.
    i = run;
  }
  return {start, text_.size()};
}

std::size_t EscapedText::behindQuoted(std::size_t start, Quote quote) const {
  std::size_t end = quoted(start, quote).end;
  // quoted may also stop at a line end or a mask, where there is no closing quote to step over.
  return quoteAt(end) == quote ? end + quote.length() : end;
}

EscapedText::Span EscapedText::word(std::size_t start) const {
  std::size_t end = start;
  while (end < text_.size() && !blankAt(end) && quoteAt(end).mark == '\0' && !isMasked(end)) ++end;
  return {start, end};
}

EscapedText::Span EscapedText::quotedOrWord(std::size_t start) const {
  Quote quote = quoteAt(start);
  return quote.mark == '\0' ? word(start) : quoted(start + quote.length(), quote);
}

EscapedText::Span EscapedText::shellWord(std::size_t start) const {
  if (Quote quote = quoteAt(start); quote.mark != '\0') return quoted(start + quote.length(), quote);
  std::size_t end = start;
  while (end < text_.size() && !blankAt(end) && !std::string_view("&();<>|").contains(text_[end]) &&
         !isMasked(end)) {
    Quote quote = quoteAt(end);
    if (quote.mark == '\0') {
      ++end;
      continue;
    }
    std::size_t after = end + quote.length();
    // A quote followed by a blank, an operator, a closing bracket or the end closes the command
    // around the word. Otherwise it opens a piece of the word: a"b c"d is one argument.
    if (after == text_.size() || blankAt(after) || std::string_view("&();<>|,]}\"'").contains(text_[after]))
      break;
    end = behindQuoted(after, quote);
  }
  return {start, end};
}

bool EscapedText::endsShellWord(std::size_t i) const {
  char c = at(i);
  if (i >= text_.size() || blankAt(i) || c == '&' || c == ')' || c == ';' || c == '|') return true;
  // "<(" and ">(" begin a process substitution, which continues the word.
  return (c == '<' || c == '>') && at(i + 1) != '(';
}

bool EscapedText::isVariable(std::size_t start, Quote quote) const {
  // The shell expands nothing between single quotes, so "$NAME" is literal text there.
  if (quote.mark == '\'' || at(start) != '$') return false;
  bool braces = at(start + 1) == '{';
  std::size_t name = start + (braces ? 2 : 1), end = name;
  while (text::isWordChar(at(end))) ++end;
  // Refuses an empty name, one that starts with a digit, and a missing "}"; the increment steps
  // over the brace.
  if (end == name || text::isDigit(text_[name]) || (braces && at(end++) != '}')) return false;
  if (quote.mark != '\0') {
    if (quoteAt(end) != quote) return false;
    end += quote.length();
  }
  return endsShellWord(end) || quoteAt(end).mark != '\0';
}

std::string_view EscapedText::commandBefore(std::size_t i) const {
  std::string_view line = lineBefore(i);
  std::size_t start = i - line.size();
  // The length is tested before each join, so the result may exceed 1024: at most 1023 + 2 + 1024
  // = 2049 bytes.
  while (start > 1 && i - start < 1024 && text_[start - 1] == '\n' && text_[start - 2] == '\\') {
    start = start - 2 - lineBefore(start - 2).size();
  }
  return text_.substr(start, i - start);
}

bool EscapedText::startsArgument(std::size_t i, std::string_view more) const {
  if (i == 0 || followsEscape(i)) return true;
  char c = text_[i - 1];
  return text::isSpace(c) || std::string_view("\"'`&(;|").contains(c) || more.contains(c);
}

bool isLineStart(std::string_view before, bool allowMarker) {
  constexpr std::string_view bar = "│";
  while (!before.empty()) {
    if (text::isSpace(before[0])) {
      before.remove_prefix(1);
    } else if (before.starts_with(bar)) {
      before.remove_prefix(bar.size());
    } else if (allowMarker && before[0] == '-') {
      before.remove_prefix(1);
      // One marker is allowed, so a second "-" makes this no line start.
      allowMarker = false;
    } else {
      return false;
    }
  }
  return true;
}

}  // namespace tarv::redact
