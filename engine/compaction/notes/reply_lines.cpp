/*
 * Recognizes the single lines of a model's notes and takes them apart. The small helpers eat their
 * piece from the front of a view and leave it as it was if the piece isn't there, so that the
 * parsers can try one form after another. Results that are views point into the line passed in,
 * which must outlive them.
 */
#include "engine/compaction/notes/reply_lines.h"

#include <charconv>

#include "engine/base/text/text.h"

namespace tarv::compaction {
namespace {

bool skip(std::string_view& text, std::string_view prefix) {
  if (!text.starts_with(prefix)) return false;
  text.remove_prefix(prefix.size());
  return true;
}

void skipSpaces(std::string_view& text) {
  text.remove_prefix(std::min(text.find_first_not_of(' '), text.size()));
}

// from_chars takes no sign and no leading space, and a number too large for 64 bits is an error,
// which leaves the text untouched.
std::optional<std::uint64_t> takeNumber(std::string_view& text) {
  std::uint64_t number = 0;
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
  if (error != std::errc()) return std::nullopt;
  text.remove_prefix(static_cast<std::size_t>(end - text.data()));
  return number;
}

std::optional<std::uint64_t> takeToolNumber(std::string_view& text) {
  // Works on a copy, so that a "T" without a number behind it is not eaten.
  std::string_view rest = text;
  const auto number = skip(rest, "T") ? takeNumber(rest) : std::nullopt;
  if (number) text = rest;
  return number;
}

// The last call of a range; else nothing is taken.
std::uint64_t takeRangeEnd(std::string_view& text, std::uint64_t first) {
  // Also a copy: in "T3 - ran the tests" the dash is no range, and parseToolNote still needs it as
  // the separator.
  std::string_view rest = text;
  if (!skip(rest, "–") && !skip(rest, "—") && !skip(rest, "-") && !skip(rest, "to ")) return 0;
  skipSpaces(rest);
  const auto last = takeToolNumber(rest);
  // A range must rise, so "T9–T3" and "T3–T3" are none.
  if (!last || *last <= first) return 0;
  skipSpaces(rest);
  text = rest;
  return *last;
}

// "(failed) [T3]"
bool skipBrackets(std::string_view& text) {
  while (text.starts_with('(') || text.starts_with('[')) {
    const std::size_t end = text.find_first_of(")]");
    // A bracket that is never closed makes the whole line no note.
    if (end == std::string_view::npos) return false;
    text.remove_prefix(end + 1);
    skipSpaces(text);
  }
  return true;
}

std::optional<std::string_view> afterHeading(std::string_view line, std::string_view heading) {
  if (!text::startsWithIgnoreCase(line, heading)) return std::nullopt;
  line.remove_prefix(heading.size());
  // Only a colon or the end of the line may follow, so "Facts were found" is no heading. "Facts:"
  // answers an empty text, which is not the same as nothing.
  if (!line.empty() && !skip(line, ":")) return std::nullopt;
  return text::trim(line, " ");
}

// What may follow the number in a turn's heading.
bool isHeadingTail(std::string_view rest) {
  skipSpaces(rest);
  return rest.empty() || std::string_view("(:]-").contains(rest[0]) || rest.starts_with("–") ||
         rest.starts_with("—");
}

}  // namespace

std::string withoutMarks(std::string_view line) {
  // For a line of marks alone the search gives npos, and min turns that into the whole length.
  line.remove_prefix(std::min(line.find_first_not_of("\t #*->"), line.size()));
  std::string plain(line);
  // After an erase the search goes on from the same place, so "****" vanishes, too. "- **T7**:
  // None." becomes "T7: None."
  for (std::size_t at = 0; (at = plain.find("**", at)) != std::string::npos;) plain.erase(at, 2);
  return plain;
}

// Reads number, range, brackets, separator and text, in that order. The separator is a must: "T7
// found it" is prose. In "T3 to T9 (failed): ran" first is 3, last is 9 and the text is "ran".
std::optional<ToolNoteLine> parseToolNote(std::string_view line) {
  const auto first = takeToolNumber(line);
  if (!first) return std::nullopt;
  ToolNoteLine note{.first = *first};
  skipSpaces(line);
  note.last = takeRangeEnd(line, *first);
  if (!skipBrackets(line)) return std::nullopt;
  if (!skip(line, ":") && !skip(line, "-") && !skip(line, "—") && !skip(line, "–")) return std::nullopt;
  note.text = text::trim(line, " ");
  return note;
}

std::optional<std::string_view> afterEarlierHeading(std::string_view line) {
  // "Earlier" can't match the longer form, as it would need a colon where " summary" follows.
  const auto whole = afterHeading(line, "Earlier summary");
  return whole ? whole : afterHeading(line, "Earlier");
}

std::optional<std::string_view> afterSectionHeading(std::string_view line) {
  for (const std::string_view heading : {"Rules of the session", "Facts of the session", "Status and open",
                                         "Rules", "Facts", "Decisions", "Status", "Open"})
    if (const auto rest = afterHeading(line, heading)) return rest;
  return std::nullopt;
}

std::optional<std::uint64_t> parseTurnHeading(std::string_view line) {
  constexpr std::string_view word = "turn ", running = "in progress";
  if (!text::startsWithIgnoreCase(line, word)) return std::nullopt;
  line.remove_prefix(word.size());
  line.remove_prefix(std::min(line.find_first_not_of(" ["), line.size()));
  if (text::startsWithIgnoreCase(line, running))
    return isHeadingTail(line.substr(running.size())) ? std::optional<std::uint64_t>(0) : std::nullopt;
  const auto number = takeNumber(line);
  // A written 0 is refused, since 0 is the answer for the turn in progress. The check of the tail
  // keeps "Turn 4 is done" from opening a section.
  return number && *number != 0 && isHeadingTail(line) ? number : std::nullopt;
}

}  // namespace tarv::compaction
