/*
 * Splits the block between two "---" lines off the head of a SKILL.md and reads the name and the
 * description from it, in a small part of YAML. The block's end is found first, then a parser goes
 * through its lines; the reader of a value takes the lines that belong to it and leaves the next
 * key to the main loop. A problem doesn't stop the parsing, but the first one is kept and handed
 * out with the values. A file without such a block takes its name from its folder.
 */
#include "engine/skills/front_matter.h"

#include <vector>

#include "engine/base/text/text.h"
#include "engine/base/text/utf8.h"
#include "native/paths.h"

namespace tarv::skills {
namespace {

using Cause = FrontmatterCause;
constexpr std::size_t longestName = 256;
constexpr std::string_view spaces = " \t";

std::string_view trimmed(std::string_view text) {
  return text::trim(text, spaces);
}

bool isBlank(char c) {
  return c == ' ' || c == '\t';
}

// Takes a line off the text, without its end.
std::string_view nextLine(std::string_view& rest) {
  std::string_view line = text::next(rest, '\n');
  // Files with CRLF line ends are read like those with LF.
  if (line.ends_with('\r')) line.remove_suffix(1);
  return line;
}

std::optional<Cause> fieldProblem(std::string_view text) {
  if (!utf8::isValid(text)) return Cause::invalidUtf8;
  if (!text::isOneLine(text)) return Cause::controlByte;
  return std::nullopt;
}

std::optional<Cause> nameProblem(std::string_view name) {
  // One problem is told, so the order counts: a name that is too long is called that, whatever
  // else is wrong with it.
  if (name.empty()) return Cause::missingName;
  if (name.size() > longestName) return Cause::nameTooLong;
  if (auto problem = fieldProblem(name)) return problem;
  if (!isSkillName(name)) return Cause::invalidName;
  return std::nullopt;
}

// Where a comment begins: a "#" at the start or after a blank.
std::size_t commentAt(std::string_view text) {
  for (std::size_t at = 0; at < text.size(); ++at) {
    // "a #b" has a comment at 2, "a#b" has none.
    if (text[at] == '#' && (at == 0 || isBlank(text[at - 1]))) return at;
  }
  return text.npos;
}

// Stops at the first character that is no hex digit, so fewer digits will do: "\x4" followed by a
// quote gives 4. `at` ends behind the digits read.
char32_t readHex(std::string_view text, std::size_t& at, std::size_t digits) {
  char32_t value = 0;
  for (; digits > 0 && at < text.size() && text::isHexDigit(text[at]); --digits)
    value = value * 16 + static_cast<char32_t>(text::hexValue(text[at++]));
  return value;
}

// The character that a backslash in double quotes stands for. `at` is behind the backslash, and then behind
// the escape.
void unescapeInto(std::string& out, std::string_view text, std::size_t& at) {
  // The two go together by position. The length has to be given, because `meanings` begins with a
  // zero byte and would otherwise be empty.
  constexpr std::string_view plain = "0abtnvfre", meanings("\0\a\b\t\n\v\f\r\x1b", 9);
  // The caller makes sure that something follows the backslash.
  const char sign = text[at++];
  if (const std::size_t place = plain.find(sign); place != plain.npos) {
    out += meanings[place];
    return;
  }
  const std::size_t digits = sign == 'x' ? 2 : sign == 'u' ? 4 : sign == 'U' ? 8 : 0;
  // Any other sign stands for itself, as in \" and \\.
  if (digits == 0) {
    out += sign;
    return;
  }
  constexpr char32_t unknown = 0xfffd;
  char32_t point = readHex(text, at, digits);
  if (point >= 0xd800 && point < 0xe000) {  // half a character, as JSON writes those above U+FFFF
    std::size_t next = at + 2;
    const char32_t low = point < 0xdc00 && text.substr(at).starts_with("\\u") ? readHex(text, next, 4) : 0;
    const bool whole = low >= 0xdc00 && low < 0xe000;
    point = whole ? 0x10000 + ((point - 0xd800) << 10) + (low - 0xdc00) : unknown;
    // `at` moves over the second escape only if it was the other half; otherwise that one is read
    // on its own next.
    if (whole) at = next;
  }
  utf8::append(out, point > 0x10ffff ? unknown : point);
}

// The text between quotes, its escapes undone; nothing while the closing quote is missing. `behind` is what
// follows it.
std::optional<std::string> unquoted(std::string_view text, std::string_view& behind) {
  const char quote = text[0];
  std::string out;
  for (std::size_t at = 1; at < text.size();) {
    const char c = text[at++];
    // In single quotes a doubled quote stands for one, as in 'it''s', and a backslash is plain
    // text.
    if (c == quote && quote == '\'' && text.substr(at).starts_with('\'')) {
      out += text[at++];
    } else if (c == quote) {
      behind = text.substr(at);
      return out;
    } else if (c == '\\' && quote == '"' && at < text.size()) {
      unescapeInto(out, text, at);
    } else {
      out += c;
    }
  }
  return std::nullopt;
}

bool isQuote(char c) {
  return c == '"' || c == '\'';
}

// "|", ">-", "|2+" and the like.
bool opensBlock(std::string_view value) {
  value = trimmed(value.substr(0, commentAt(value)));
  // The sign and at most two more characters. "> # note" is a block too, since the comment is cut
  // off first, but "> text" is not.
  return !value.empty() && value.size() <= 3 && (value[0] == '|' || value[0] == '>') &&
         value.find_first_not_of("+-123456789", 1) == value.npos;
}

// `at_` is the next line that nobody has taken. Whoever reads a value over several lines leaves it
// on the first line that isn't part of it.
class Parser {
 public:
  explicit Parser(std::string_view content) {
    while (!content.empty()) lines_.push_back(nextLine(content));
  }

  void parse(SkillFrontmatter& out) {
    bool oneLineValue = false;  // the last key can't go on below
    while (at_ < lines_.size()) {
      const std::string_view line = lines_[at_++];
      const std::string_view text = trimmed(line);
      // Blank lines and comments leave `oneLineValue` as it is: an indented line behind them still
      // counts as going on with the key above.
      if (text.empty() || text[0] == '#') continue;
      if (isBlank(line[0])) {
        // Noted once per key. Indented lines below other keys are passed over, as their values
        // don't matter here.
        if (std::exchange(oneLineValue, false)) note(Cause::unsupportedMultiline);
        continue;
      }
      oneLineValue = false;
      const std::size_t colon = line.find(':');
      if (colon == line.npos) continue;
      const std::string_view key = trimmed(line.substr(0, colon));
      const std::string_view value = trimmed(line.substr(colon + 1));
      if (key == "name") {
        // The later value replaces the earlier one, but the problem is noted.
        if (std::exchange(named_, true)) note(Cause::duplicateRecognizedKey);
        out.name = inlineValue(value);
        oneLineValue = true;
      } else if (key == "description") {
        if (std::exchange(described_, true)) note(Cause::duplicateRecognizedKey);
        out.description = description(value, oneLineValue);
      }
    }
    // After the loop, because the name may stand anywhere in the block. It is told only if nothing
    // was noted before.
    if (auto problem = nameProblem(out.name)) note(*problem);
    out.problem = problem_;
  }

 private:
  // The first problem is the one that is told.
  void note(Cause cause) {
    if (!problem_) problem_ = cause;
  }
  void check(std::string_view field) {
    if (auto problem = fieldProblem(field)) note(*problem);
  }

  std::string inlineValue(std::string_view value) {
    if (value.starts_with('>') || value.starts_with('|')) note(Cause::unsupportedMultiline);
    if (value.empty() || !isQuote(value[0])) return std::string(value);
    std::string_view behind;
    auto text = unquoted(value, behind);
    behind = trimmed(behind);
    // Behind the closing quote there may be a comment and nothing else.
    if (!text || (!behind.empty() && behind[0] != '#')) note(Cause::malformedQuote);
    return std::move(text).value_or("");
  }

  std::string description(std::string_view value, bool& oneLineValue) {
    if (opensBlock(value)) return block(value);
    if (!value.empty() && isQuote(value[0])) return quoted(value, oneLineValue);
    // Looks ahead without moving `at_`, to see whether the first line with text below is indented.
    std::size_t next = at_;
    while (next < lines_.size() && (trimmed(lines_[next]).empty() || trimmed(lines_[next])[0] == '#')) ++next;
    // A tab doesn't count as going on. The value is then taken as one line, and the main loop
    // notes the indented line below it.
    if (next < lines_.size() && lines_[next][0] == ' ') {
      // Nothing on the key's own line, and quotes below it.
      if (value.empty() && isQuote(trimmed(lines_[next])[0])) {
        // `quoted` goes on from `at_`, which must be behind the line it is given.
        at_ = next + 1;
        return quoted(trimmed(lines_[next]), oneLineValue);
      }
      return plain(value);
    }
    oneLineValue = true;
    check(value);
    return inlineValue(value);
  }

  // Lines below a "|" or ">", as far as they are indented.
  std::string block(std::string_view header) {
    const bool literal = header[0] == '|';
    // A "-" in the header drops the line end after the last line.
    const bool endsWithLine = header.find('-') == header.npos;
    std::string out;
    std::size_t indentation = 0, blankLines = 0;
    for (; at_ < lines_.size(); ++at_) {
      const std::string_view line = lines_[at_];
      if (trimmed(line).empty()) {
        // Counted and not written yet, so blank lines at the end of the block vanish.
        ++blankLines;
        continue;
      }
      if (!isBlank(line[0])) break;
      const std::size_t leading = line.find_first_not_of(' ');
      // The first line with text sets the indentation. Deeper lines keep their extra blanks, less
      // deep ones are a problem.
      if (indentation == 0) indentation = leading;
      if (line[leading] == '\t' || leading < indentation) {
        note(Cause::unsupportedMultiline);
        continue;
      }
      const std::string_view text = line.substr(indentation);
      check(text);
      // Under ">", the lines "a", "b", a blank one and "c" give "a b", two line ends and "c";
      // under "|", "a" and "b" are parted by a line end as well.
      if (!out.empty()) out.append(blankLines, '\n') += literal || blankLines > 0 ? '\n' : ' ';
      out += text;
      blankLines = 0;
    }
    if (endsWithLine && !out.empty()) out += '\n';
    return out;
  }

  // Text in quotes, which may go on over several lines.
  std::string quoted(std::string_view first, bool& oneLineValue) {
    std::string text(first);
    std::string_view behind;
    check(first);
    auto value = unquoted(text, behind);
    // Closed on its first line, the value can't go on, and an indented line below it is a problem.
    oneLineValue = value.has_value();
    if (!value) {
      std::size_t blankLines = 0;
      // Takes all indented lines and then undoes the quotes once more from the start. If the quote
      // closes early, the rest ends up in `behind` and is noted.
      for (; at_ < lines_.size(); ++at_) {
        const std::string_view piece = trimmed(lines_[at_]);
        if (piece.empty()) {
          ++blankLines;
          continue;
        }
        if (!isBlank(lines_[at_][0])) break;
        check(piece);
        // A single line break becomes a blank, and n blank lines become n line ends.
        text.append(std::max<std::size_t>(blankLines, 1), blankLines > 0 ? '\n' : ' ').append(piece);
        blankLines = 0;
      }
      value = unquoted(text, behind);
    }
    behind = trimmed(behind);
    if (!value || (!behind.empty() && behind[0] != '#')) note(Cause::malformedQuote);
    std::string_view lines = value ? *value : std::string_view();
    while (!lines.empty()) check(nextLine(lines));  // escapes may stand for anything
    return std::move(value).value_or("");
  }

  // Text without quotes over several lines.
  std::string plain(std::string_view first) {
    std::string out;
    bool commented = false;
    std::size_t blankLines = 0;
    const auto add = [&](std::string_view piece) {
      const std::size_t comment = commentAt(piece);
      const std::string_view text = trimmed(piece.substr(0, comment));
      check(text);
      // Text behind a comment would be a problem, so a comment is remembered once there is text.
      // One before all text doesn't count.
      commented |= comment != piece.npos && !(text.empty() && out.empty());
      if (text.empty()) return;
      // These signs open something other than plain text in YAML, which matters at the very
      // beginning. "-", "?" and ":" do so only alone or before a blank: "-x" is text.
      const bool opensOther =
          std::string_view("[]{},&*!\"%'>@`|").contains(text[0]) ||
          (std::string_view("-?:").contains(text[0]) && (text.size() == 1 || isBlank(text[1])));
      // A colon at the end or before a blank would make the text a key, on every line and not just
      // the first.
      if ((out.empty() && opensOther) || text.ends_with(':') || text.contains(": ") || text.contains(":\t"))
        note(Cause::unsupportedMultiline);
      if (!out.empty()) out.append(std::max<std::size_t>(blankLines, 1), blankLines > 0 ? '\n' : ' ');
      out += text;
      blankLines = 0;
    };
    add(first);
    for (; at_ < lines_.size(); ++at_) {
      const std::string_view line = lines_[at_], piece = trimmed(line);
      if (piece.empty()) {
        ++blankLines;
      } else if (piece[0] == '#') {
        add(piece);
      } else if (line[0] == ' ') {
        if (commented) note(Cause::unsupportedMultiline);
        add(piece);
      } else if (line[0] == '\t') {
        note(Cause::unsupportedMultiline);
      } else {
        // The next key ends the text. `at_` stays on its line, so that the main loop reads it.
        if (!line.contains(':')) note(Cause::unsupportedMultiline);
        break;
      }
    }
    return out;
  }

  std::vector<std::string_view> lines_;
  std::size_t at_ = 0;
  bool named_ = false, described_ = false;
  std::optional<Cause> problem_;
};

}  // namespace

std::string_view causeName(FrontmatterCause cause) {
  // Indexed by the value of FrontmatterCause, so both must keep the same order.
  constexpr std::string_view names[] = {"frontmatter_too_long", "missing_closing_delimiter",
                                        "missing_name",         "duplicate_recognized_key",
                                        "invalid_name",         "name_too_long",
                                        "malformed_quote",      "unsupported_multiline",
                                        "invalid_utf8",         "control_byte"};
  return names[static_cast<std::size_t>(cause)];
}

bool isSkillName(std::string_view name) {
  return name.size() <= longestName && paths::isEntryName(name) && !name.contains('\\');
}

SkillFrontmatter parseFrontmatter(std::string_view text) {
  // Until a complete block is found, the whole text is the body.
  SkillFrontmatter out{.body = text};
  std::string_view rest = text;
  const std::string_view opening = nextLine(rest);
  // Must match exactly: blanks behind the dashes make it an ordinary text.
  if (opening != "---") return out;
  out.present = true;
  const std::string_view content = rest;
  while (!rest.empty()) {
    const std::size_t begin = text.size() - rest.size();
    if (begin > longestFrontmatter) break;
    if (nextLine(rest) != "---") continue;
    // The closing line counts toward the limit too.
    if (text.size() - rest.size() > longestFrontmatter) break;
    // Blank lines before the body are left out. If nothing else follows, the search finds nothing
    // and `min` makes the body empty.
    out.body = rest.substr(std::min(rest.find_first_not_of("\r\n"), rest.size()));
    // For "---", "name: x" and "---", the content begins at byte 4 and the closing line at 12, so
    // the parser gets the 8 bytes of "name: x" with its line end.
    Parser(content.substr(0, begin - (text.size() - content.size()))).parse(out);
    return out;
  }
  out.problem = text.size() > longestFrontmatter ? Cause::frontmatterTooLong : Cause::missingClosingDelimiter;
  return out;
}

DeclaredName declaredName(const SkillFrontmatter& front, std::string_view folder) {
  // A front matter without a name is a problem and doesn't fall back on the folder.
  if (front.present) return {front.name, front.problem};
  // The folder's name has to keep the same rules as a declared one.
  return {std::string(folder), nameProblem(folder)};
}

}  // namespace tarv::skills
