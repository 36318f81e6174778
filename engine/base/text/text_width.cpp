/*
 * Splits UTF-8 text into units, each an escape sequence or one displayed character, and adds up
 * the terminal columns they take. `nextUnit` tries `skipEscapeSequence` first and falls back to
 * `nextGraphemeWidth`, which decodes a code point and consults sorted range tables and a state
 * table for emoji. `displayWidth` and `prefixOfWidth` step from unit to unit by the returned
 * length, which is above 0 inside the text, so their loops end. `firstBreakUnit` works on code
 * points and measures no columns.
 */
#include "engine/base/text/text_width.h"

#include <algorithm>

#include "engine/base/text/utf8.h"

namespace tarv::text {

namespace {

// Both ends belong to the range; `isIn` needs its table sorted and without overlaps.
struct Range {
  char32_t first, last;
};
struct SequenceState {
  std::uint16_t firstStep;
  std::uint8_t steps;
  bool accepts;
};
// Covers the points `first` to `first + more`; `next` is an index into `sequenceStates`.
struct SequenceStep {
  char32_t first;
  std::uint8_t more;
  std::uint8_t next;
};
#include "engine/base/text/unicode_tables.inc"

constexpr Range zeroWidth[] = {{0x300, 0x36f},     {0x61c, 0x61c},    {0x1ab0, 0x1aff}, {0x1dc0, 0x1dff},
                               {0x200b, 0x200f},   {0x202a, 0x202e},  {0x2060, 0x206f}, {0x20d0, 0x20ff},
                               {0xfe00, 0xfe0f},   {0xfe20, 0xfe2f},  {0xfeff, 0xfeff}, {0x1f3fb, 0x1f3ff},
                               {0xe0001, 0xe007f}, {0xe0100, 0xe01ef}};

bool isIn(std::span<const Range> ranges, char32_t point) {
  // Finds the first range that does not end before the point: 0x400 lands on 0x61c, which starts
  // later, so the answer is no.
  auto range = std::ranges::lower_bound(ranges, point, {}, &Range::last);
  return range != ranges.end() && range->first <= point;
}

// The length in bytes of the longest emoji sequence that starts here; 0 when none does.
std::size_t emojiSequence(std::string_view text, std::size_t position) {
  std::size_t longest = 0;
  // The walk starts from the last state in the table.
  const SequenceState* state = std::end(sequenceStates) - 1;
  for (std::size_t end = position; end < text.size();) {
    auto [length, point] = utf8::decodeAt(text, end);
    std::span steps(sequenceSteps + state->firstStep, state->steps);
    auto step = std::ranges::lower_bound(steps, point, {}, [](auto& step) { return step.first + step.more; });
    if (step == steps.end() || step->first > point) break;
    state = sequenceStates + step->next;
    end += length;
    // Only an accepting state counts, so a joiner with nothing fitting after it is left out: a
    // man, a joiner and `x` give 4 bytes, not 7.
    if (state->accepts) longest = end - position;
  }
  return longest;
}

}  // namespace

bool isZeroWidthCodepoint(char32_t point) {
  return isIn(zeroWidth, point);
}

bool isPunctuation(char32_t point) {
  return isIn(punctuation, point);
}

int codepointWidth(char32_t point) {
  if (point < 0x20 || (point >= 0x7f && point < 0xa0)) return 0;
  if (point < 0x300) return 1;
  // Zero width is asked first and wins for a point that is in both tables.
  return isZeroWidthCodepoint(point) ? 0 : isIn(wideRanges, point) ? 2 : 1;
}

DisplayUnit nextGraphemeWidth(std::string_view text, std::size_t position) {
  auto [length, point] = utf8::decodeAt(text, position);
  if (length == 0) return {0, 0};
  std::size_t end = position + length;
  auto following = utf8::decodeAt(text, end);
  if (point < 0x80) {
    // At the end of the text `following.point` is 0, so a last digit returns here too.
    if (following.point < 0x80 || !std::u32string_view(U"#*0123456789").contains(point))
      return {1, codepointWidth(point)};
    if (following.point == 0xfe0f) {
      end += following.length;
      following = utf8::decodeAt(text, end);
    }
    if (following.point == 0x20e3) return {end + following.length - position, 2};  // a keycap
    // Without the keycap mark the digit stands alone, and a style selector after it is left to the
    // next unit.
    return {1, 1};
  }
  if (std::size_t sequence = emojiSequence(text, position)) return {sequence, 2};
  int width = codepointWidth(point);
  if (following.point == 0xfe0f && isIn(textualEmoji, point)) width = 2;
  bool hasStyle = following.point == 0xfe0e || following.point == 0xfe0f;
  return {length + (hasStyle ? following.length : 0), width};
}

std::size_t skipEscapeSequence(std::string_view text, std::size_t position) {
  auto at = [&](std::size_t i) { return i < text.size() ? static_cast<unsigned char>(text[i]) : 0; };
  if (at(position) != 0x1b) return position;
  std::size_t end = position + 1;
  // A character of several bytes after the escape byte stays whole.
  if (end >= text.size() || at(end) >= 0x80) return end;
  if (at(end) == '[') {
    // Steps past `[` first, since 0x5b would itself count as a final byte.
    do ++end;
    while (end < text.size() && (at(end) < 0x40 || at(end) > 0x7e));
    return std::min(end + 1, text.size());
  }
  if (at(end) == ']') {
    for (++end; end < text.size(); ++end) {
      if (at(end) == '\a') return end + 1;
      if (at(end) == 0x1b && at(end + 1) == '\\') return end + 2;
    }
    return end;
  }
  if (at(end) < 0x20 || at(end) > 0x2f) return end + 1;
  while (at(end) >= 0x20 && at(end) <= 0x2f) ++end;
  return at(end) >= 0x30 && at(end) <= 0x7e ? end + 1 : end;
}

namespace {

// The next unit, an escape sequence being one without columns.
DisplayUnit nextUnit(std::string_view text, std::size_t position) {
  std::size_t escape = skipEscapeSequence(text, position) - position;
  return escape > 0 ? DisplayUnit{escape, 0} : nextGraphemeWidth(text, position);
}

}  // namespace

std::size_t displayWidth(std::string_view text) {
  std::size_t width = 0;
  for (std::size_t i = 0; i < text.size();) {
    DisplayUnit unit = nextUnit(text, i);
    width += static_cast<std::size_t>(unit.columns);
    i += unit.length;
  }
  return width;
}

std::string_view prefixOfWidth(std::string_view text, std::size_t columns) {
  if (columns == 0) return {};
  std::size_t end = 0;
  while (end < text.size()) {
    DisplayUnit unit = nextUnit(text, end);
    auto width = static_cast<std::size_t>(unit.columns);
    // In `a中b` with 2 columns, `a` leaves 1 and `中` needs 2, so the cut comes after `a`. Units
    // without columns still pass once `columns` has come down to 0.
    if (width > columns) break;
    columns -= width;
    end += unit.length;
  }
  return text.substr(0, end);
}

std::string_view firstBreakUnit(std::string_view text) {
  constexpr std::u32string_view opening = U"「『【（", closing = U"!),.:;?]！），．：；？、。」』】";
  std::size_t end = 0;
  char32_t point = 0;
  do {  // an opening bracket stays with what follows it
    auto decoded = utf8::decodeAt(text, end);
    point = decoded.point;
    end += decoded.length;
  } while (end < text.size() && opening.contains(point));
  if (point < 0x80) {
    while (end < text.size() && static_cast<unsigned char>(text[end]) < 0x80) ++end;
  }
  // ASCII marks stay as well: `字, b` gives `字,`.
  for (auto next = utf8::decodeAt(text, end); next.length > 0 && closing.contains(next.point);) {
    end += next.length;
    next = utf8::decodeAt(text, end);
  }
  return text.substr(0, end);
}

}  // namespace tarv::text
