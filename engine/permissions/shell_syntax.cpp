/*
 * Finds where words, quotes, substitutions and redirections of a shell command end, without
 * running or expanding anything. readWord drives it: scanWord gives the end of the next piece,
 * hasHereDocument may refuse it, and wordBeforeRedirection cuts it down to the part that is a
 * word. scanWord and skipUnit call each other for nested constructs and pass a depth along, which
 * bounds the recursion. An empty optional means that the text can't be followed, and callers hand
 * it on instead of guessing.
 */
#include "engine/permissions/shell_syntax.h"

#include "engine/base/text/text.h"

namespace tarv::shellSyntax {
namespace {

// Bounds the recursion between scanWord and skipUnit, so that a long run of "$(" gives nothing
// instead of using up the stack.
constexpr int deepest = 32;
constexpr std::size_t maxJoinedBytes = 65536;

using Position = std::optional<std::size_t>;

bool isBlank(char c) {
  return c == ' ' || c == '\t';
}

// After which a word, and so a comment, may begin.
bool isSeparator(char c) {
  return std::string_view(" \t\n;&|()<>").contains(c);
}

// The clamp is needed because substr throws for a start beyond the end, and callers do pass such
// places. The result may lie at or beyond the end too, so it has to be checked before it is used
// as an index.
std::size_t skipJoints(std::string_view text, std::size_t at) {
  while (text.substr(std::min(at, text.size())).starts_with("\\\n")) at += 2;
  return at;
}

// The character at a place, joints skipped; NUL at the end.
char charAt(std::string_view text, std::size_t at) {
  at = skipJoints(text, at);
  return at < text.size() ? text[at] : '\0';
}

// The place of the character before this one; npos at the beginning.
std::size_t before(std::string_view text, std::size_t at) {
  while (at >= 2 && text.substr(at - 2, 2) == "\\\n") at -= 2;
  // For "a", a joint and "b", the place of "b" is 3; the loop goes back to 1 and the answer is 0,
  // the "a".
  return at == 0 ? text.npos : at - 1;
}

// Backslashes pair up from the left, so only an odd number of them directly before the character
// escapes it: one in "\(", none left over in "\\(".
bool isEscaped(std::string_view text, std::size_t at) {
  std::size_t slashes = 0;
  while (slashes < at && text[at - slashes - 1] == '\\') ++slashes;
  return slashes % 2 == 1;
}

// Whether the character ends a redirection operator: < > <& >& >| <<-
bool endsRedirection(std::string_view text, std::size_t at) {
  if (at == text.npos || isEscaped(text, at)) return false;
  if (text[at] == '<' || text[at] == '>') return true;
  const std::size_t previous = before(text, at);
  if (previous == text.npos) return false;
  const char p = text[previous];
  if (text[at] == '&') return p == '<' || p == '>';
  if (text[at] == '|') return p == '>';
  // A dash belongs to the operator only in "<<-". In "<-" it is already the target, hence the look
  // at two characters before it.
  const std::size_t first = before(text, previous);
  return text[at] == '-' && p == '<' && first != text.npos && text[first] == '<';
}

// NAME=( or NAME+=( at the beginning of a word: an array.
bool isArrayAssignment(std::string_view text, std::size_t open) {
  // Walks backwards from the parenthesis over "=", an optional "+" and the name. `first` ends up
  // as the leftmost character of the name: NUL if there is none, and a digit can't begin one.
  std::size_t at = before(text, open);
  if (at == text.npos || text[at] != '=') return false;
  at = before(text, at);
  if (at != text.npos && text[at] == '+') at = before(text, at);
  char first = '\0';
  for (; at != text.npos && text::isWordChar(text[at]); at = before(text, at)) first = text[at];
  if (first == '\0' || text::isDigit(first)) return false;
  if (at == text.npos) return true;
  if (!std::string_view(" \t\n;&|(").contains(text[at]) || isEscaped(text, at)) return false;
  // A name behind a redirection is its target and no assignment, as in "> FOO=(". Blanks may stand
  // between the two, so both the character directly before the name and the last one before the
  // blanks are tested.
  std::size_t target = at;
  while (target != text.npos && isBlank(text[target])) target = before(text, target);
  return !endsRedirection(text, at) && !endsRedirection(text, target);
}

// The place after the next `quote`; with `escapes`, a backslash keeps one from counting.
Position findClosing(std::string_view text, std::size_t at, char quote, bool escapes) {
  for (; at < text.size(); ++at) {
    // Steps over the escaped character as well. If the text ends with the backslash, the place
    // moves past the end and the loop finishes without a result.
    if (escapes && text[at] == '\\')
      ++at;
    else if (text[at] == quote)
      return at + 1;
  }
  return std::nullopt;
}

// What a redirection operator has come to within a word.
enum class Redirect : std::uint8_t {
  none,
  less,
  lessLess,
  greater,
  ampersand,
  ampersandGreater,
  target,
  invalid
};

Redirect nextState(char c, Redirect state) {
  using enum Redirect;
  // Indexed by the state in the order of the enum, so both tables must change with it. From
  // `less`, "<" leads to lessLess and a third one to target; from `ampersand`, ">" leads to
  // ampersandGreater. There is no entry for `invalid`, because scanPlainWord returns as soon as it
  // sees that state.
  constexpr Redirect onLess[] = {less, lessLess, target, invalid, invalid, invalid, invalid};
  constexpr Redirect onGreater[] = {greater, target, invalid, target, ampersandGreater, target, invalid};
  const auto index = static_cast<std::size_t>(state);
  if (c == '<') return onLess[index];
  if (c == '>') return onGreater[index];
  // Any other character is the beginning of the target or plain text, and nothing is pending any
  // more.
  return c == '-' && state == lessLess ? target : none;
}

// Whether the "(" at this place belongs to the word that it stands in.
bool opensWordGroup(std::string_view text, std::size_t at) {
  // Must come first: the last rule below would take "FOO=(a" for a group, as something other than
  // ")" follows the parenthesis.
  if (isArrayAssignment(text, at)) return false;
  const std::size_t previous = before(text, at);
  if (previous != text.npos && std::string_view("!*+?@").contains(text[previous]) &&
      !isEscaped(text, previous))
    return true;
  std::size_t next = skipJoints(text, at + 1);
  while (next < text.size() && isBlank(text[next])) next = skipJoints(text, next + 1);
  // An empty pair, as in "f()", defines a function and is not part of the word.
  return next < text.size() && text[next] != ')';
}

Position scanPlainWord(std::string_view text, std::size_t start, ScanMode mode, int depth) {
  using enum Redirect;
  const bool argument = mode == ScanMode::argumentWord;
  Redirect state = none;
  for (std::size_t i = start; i < text.size();) {
    const char c = text[i];
    // After "<", "&" or "&>", a ">" completes the operator "<>", "&>" or "&>>" and can't open
    // ">(…)".
    const bool substitutes =
        c == '<' || (c == '>' && state != less && state != ampersand && state != ampersandGreater);
    Position end;
    if (isBlank(c)) {
      // A blank ends the word only if no operator waits for its target. Otherwise it is passed
      // over, and `target` then allows no further operator: "a > > b" is refused.
      if (state == none) return i;
      state = target;
      ++i;
      continue;
    }
    if (c == '\\') {
      if (i + 1 == text.size()) return argument ? Position(text.size()) : std::nullopt;
      // A joint changes nothing, but an escaped character is the beginning of the target.
      if (text[i + 1] != '\n') state = none;
      i += 2;
      continue;
    }
    if (argument && substitutes && charAt(text, i + 1) == '(') {
      end = scanWord(text, skipJoints(text, i + 1) + 1, ScanMode::commandSubstitution, depth + 1);
      state = none;
    } else if (c == '(' && state == none && i > start && opensWordGroup(text.substr(start), i - start)) {
      end = scanWord(text, i + 1, ScanMode::group, depth + 1);
    } else if ((c == '|' && state == greater) || (c == '&' && (state == less || state == greater))) {
      // With ">|", "<&" and ">&" the operator is complete, and only the target may follow.
      end = i + 1;
      state = target;
    } else if (c == '&' && state == none && charAt(text, i + 1) == '>') {
      end = i + 1;
      state = ampersand;
    } else if (std::string_view("\n;()|&").contains(c)) {
      // An operator ends the word, but not while a target is due: "ls > ;" gives nothing.
      return state == none ? Position(i) : std::nullopt;
    } else if (c != '#' || state == none) {
      // A "#" inside a word is an ordinary character. Where a target is due it would begin a
      // comment, so `end` stays empty and the scan fails.
      end = skipUnit(text, i, mode, depth);
      // A piece longer than one character is quoted or expanded and thus the target itself; single
      // characters go through the table.
      if (end) state = *end - i > 1 ? none : nextState(c, state);
    }
    if (!end || state == invalid) return std::nullopt;
    i = *end;
  }
  return state == none ? Position(text.size()) : std::nullopt;
}

Position scanSubstitution(std::string_view text, std::size_t start, int depth) {
  bool wordStart = true;
  int levels = 0;
  for (std::size_t i = start; i < text.size();) {
    const char c = text[i];
    Position end = i + 1;
    if (c == '#' && wordStart) {
      // A ")" in a comment doesn't close anything. Without a line break the place becomes npos,
      // the loop ends and the substitution counts as unclosed.
      i = text.find('\n', i);
      continue;
    }
    if (c == ')') {
      if (levels-- == 0) return i + 1;
    } else if (c == '(') {
      // At the beginning of a word the parenthesis opens a subshell, which is counted here so that
      // comments and words in it are still recognised. Within a word it is a group, where "#" has
      // no such meaning.
      if (wordStart || !opensWordGroup(text.substr(start), i - start))
        ++levels;
      else
        end = scanWord(text, i + 1, ScanMode::group, depth + 1);
    } else if ((c == '<' || c == '>') && charAt(text, i + 1) == '(') {
      end = scanWord(text, skipJoints(text, i + 1) + 1, ScanMode::commandSubstitution, depth + 1);
    } else if (c == '\\') {
      end = i + 1 < text.size() ? Position(i + 2) : std::nullopt;
    } else {
      end = skipUnit(text, i, ScanMode::commandSubstitution, depth);
    }
    if (!end) return std::nullopt;
    // Only a separator standing alone lets a word begin. After "<(…)" the piece is longer than one
    // character, so a "#" directly behind it is no comment.
    wordStart = *end == i + 1 && isSeparator(c);
    i = *end;
  }
  return std::nullopt;
}

}  // namespace

Position skipUnit(std::string_view text, std::size_t at, ScanMode mode, int depth) {
  const bool quoted = mode == ScanMode::doubleQuoted;
  switch (text[at]) {
    case '\'':
      return quoted ? at + 1 : findClosing(text, at + 1, '\'', false);
    case '"':
      return scanWord(text, at + 1, ScanMode::doubleQuoted, depth + 1);
    case '`':
      // Backquotes are searched without recursion, but they count as one more level, so the limit
      // holds for them as for "$(".
      return depth < deepest ? findClosing(text, at + 1, '`', true) : std::nullopt;
    case '$': {
      const std::size_t next = skipJoints(text, at + 1);
      const char c = charAt(text, at + 1);
      // Unlike plain single quotes, $'…' knows escapes: in $'n\'o' the middle quote doesn't close
      // it. Within double quotes the quote after "$" is an ordinary character.
      if (c == '\'' && !quoted) return findClosing(text, next + 1, '\'', true);
      if (c == '{') return scanWord(text, next + 1, ScanMode::parameterExpansion, depth + 1);
      if (c == '(') return scanWord(text, next + 1, ScanMode::commandSubstitution, depth + 1);
      // Skips the sign alone; the name after it is read as ordinary characters.
      return at + 1;
    }
    default:
      return at + 1;
  }
}

Position scanWord(std::string_view text, std::size_t start, ScanMode mode, int depth) {
  if (depth > deepest) return std::nullopt;
  if (mode == ScanMode::word || mode == ScanMode::argumentWord)
    return scanPlainWord(text, start, mode, depth);
  if (mode == ScanMode::commandSubstitution) return scanSubstitution(text, start, depth);
  const char closing = mode == ScanMode::doubleQuoted         ? '"'
                       : mode == ScanMode::parameterExpansion ? '}'
                                                              : ')';
  int levels = 0;
  for (std::size_t i = start; i < text.size();) {
    // Comes before skipUnit, which would take the closing quotation mark for the opening of a new
    // string. Only a group raises `levels`, so the other modes end at their first closing
    // character outside nested pieces.
    if (text[i] == closing && levels-- == 0) return i + 1;
    if (mode == ScanMode::group && text[i] == '(') ++levels;
    const Position end = text[i] == '\\' ? Position(i + 2) : skipUnit(text, i, mode, depth);
    if (!end) return std::nullopt;
    i = *end;
  }
  return std::nullopt;
}

bool hasHereDocument(std::string_view text) {
  bool wordStart = true;
  for (std::size_t i = 0; i < text.size();) {
    const char c = text[i];
    Position end;
    if (c == '#' && wordStart) {
      i = text.find('\n', i);
      continue;
    }
    if (c == '<' && charAt(text, i + 1) == '<') {
      const std::size_t third = skipJoints(text, skipJoints(text, i + 1) + 1);
      // A third "<" makes it a here-string, whose text stands on the same line; it is skipped and
      // the search goes on.
      if (third >= text.size() || text[third] != '<') return true;
      end = third + 1;
    } else if ((c == '<' || c == '>') && charAt(text, i + 1) == '(') {
      end = scanWord(text, skipJoints(text, i + 1) + 1, ScanMode::commandSubstitution, 1);
    } else if (c == '\\') {
      end = i + 2;
    } else if (c == '(' && !wordStart && opensWordGroup(text, i)) {
      end = scanWord(text, i + 1, ScanMode::group, 1);
    } else {
      // Quoted and expanded pieces are passed whole, so the "<<" in "'a<<b'" doesn't count.
      end = skipUnit(text, i, ScanMode::word, 0);
    }
    if (!end) return false;
    wordStart = isSeparator(c) && c != '\\';
    i = *end;
  }
  return false;
}

namespace {

// The part of a word before a redirection in it; empty when the word is nothing else.
std::string_view wordBeforeRedirection(std::string_view word, bool multiDigit, bool substitutions) {
  for (std::size_t i = 0; i < word.size();) {
    const char c = word[i];
    // This operator takes no descriptor, so digits before it stay a word: "2&>log" gives "2".
    if (c == '&' && charAt(word, i + 1) == '>') return word.substr(0, i);
    Position end;
    if (c == '<' || c == '>') {
      if (!substitutions || charAt(word, i + 1) != '(') {
        const std::string_view head = word.substr(0, i);
        // Joints are removed before counting, so a "12" broken over two lines still has two
        // digits. An empty head passes the test as well, and the word is then nothing but a
        // redirection.
        const std::string digits = joinWordContinuations(head);
        const bool descriptor =
            std::ranges::all_of(digits, text::isDigit) && (multiDigit || digits.size() <= 1);
        return descriptor ? std::string_view() : head;
      }
      end = scanWord(word, skipJoints(word, i + 1) + 1, ScanMode::commandSubstitution, 1);
    } else if (c == '(' && i > 0 && opensWordGroup(word, i)) {
      end = scanWord(word, i + 1, ScanMode::group, 1);
    } else if (c == '\\') {
      end = i + 2;
    } else {
      end = skipUnit(word, i, ScanMode::word, 0);
    }
    if (!end) return {};
    i = *end;
  }
  return word;
}

std::optional<ShellWord> readWord(std::string_view command, std::size_t at, bool multiDigit, ScanMode mode) {
  for (;;) {
    for (at = skipJoints(command, at); at < command.size() && isBlank(command[at]);)
      at = skipJoints(command, at + 1);
    // Gives an empty word but keeps its place, from which stripWrappers tells the end of the text
    // from a line break or a comment.
    if (at >= command.size() || command[at] == '\n' || command[at] == '#') return ShellWord{{}, at, at};
    const Position end = scanWord(command, at, mode);
    if (!end) return std::nullopt;
    // Nothing was consumed, so an operator such as ";" stands here. It is left for the caller at
    // `start`.
    if (*end == at) return ShellWord{{}, at, at};
    const std::string_view word = command.substr(at, *end - at);
    const bool argument = mode == ScanMode::argumentWord;
    if (!argument && hasHereDocument(word)) return std::nullopt;
    const std::string_view kept = wordBeforeRedirection(word, multiDigit, argument);
    if (!kept.empty()) return ShellWord{kept, at, *end};
    // Only a redirection was found. The loop goes on behind its target, so a redirection before
    // the command's name doesn't hide the name.
    at = *end;
  }
}

}  // namespace

std::optional<ShellWord> nextWord(std::string_view command, std::size_t start, bool multiDigit) {
  return readWord(command, start, multiDigit, ScanMode::word);
}

std::optional<ShellWord> nextArgumentWord(std::string_view command, std::size_t start, bool multiDigit) {
  auto word = readWord(command, start, multiDigit, ScanMode::argumentWord);
  // The end of the arguments and text that can't be followed look the same to the caller.
  return word && word->text.empty() ? std::nullopt : word;
}

std::string joinWordContinuations(std::string_view word) {
  std::string joined;
  for (std::size_t i = skipJoints(word, 0); i < word.size(); i = skipJoints(word, i + 1)) {
    joined += word[i];
    // Copies the escaped character together with its backslash. Otherwise the second of two
    // backslashes before a line break would be taken for a joint.
    if (word[i] == '\\' && i + 1 < word.size()) joined += word[++i];
  }
  return joined;
}

std::string joinContinuations(std::string_view command) {
  std::string unchanged(command), joined;
  if (command.size() > maxJoinedBytes || !command.contains("\\\n")) return unchanged;
  char quote = 0;
  bool wordStart = true;
  for (std::size_t i = 0; i < command.size(); ++i) {
    const char c = command[i];
    // Both still work within double quotes, so only single quotes make them harmless to the
    // joining.
    if (quote != '\'' && (c == '$' || c == '`')) return unchanged;
    if (quote == 0 && c == '<' && command.substr(i).starts_with("<<")) return unchanged;
    if (quote == 0 && c == '#' && wordStart) {
      const std::size_t end = std::min(command.find('\n', i), command.size());
      joined += command.substr(i, end - i);
      // The loop's increment then lands on the line break, which is copied as usual and lets a
      // word begin.
      i = end - 1;
      continue;
    }
    if (quote != '\'' && c == '\\' && i + 1 < command.size()) {
      ++i;
      // Outside quotes a joint is dropped; any other pair is copied whole, so that an escaped
      // quotation mark opens nothing.
      if (quote != 0 || command[i] != '\n') (joined += c) += command[i];
      // A joint leaves `wordStart` as it was: a "#" after a blank and a joint still begins a
      // comment.
      if (quote != 0 || command[i] != '\n') wordStart = false;
      continue;
    }
    // The other kind of quotation mark is plain text inside a quoted piece, so only the same kind
    // closes it.
    if ((c == '\'' || c == '"') && (quote == 0 || quote == c)) quote = quote == 0 ? c : '\0';
    joined += c;
    wordStart = quote == 0 && isSeparator(c);
  }
  return joined;
}

}  // namespace tarv::shellSyntax
