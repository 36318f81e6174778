/*
 * Decides character by character whether text can be shown as it stands. judge() gives the verdict
 * on one character under one of three forms; writeSafe() applies it to a whole text, while
 * nextSafeUnit() hands out one strict unit at a time, so that truncateWithEllipsis() can count
 * bytes without splitting a character or an escape. stripAnsi(), writeSingleLine() and
 * writeMiddleElided() do not go through judge(), so what they write is not in the strict form.
 */
#include "engine/base/text/display_text.h"

#include <fmt/format.h>

#include "engine/base/files/home.h"
#include "engine/base/text/text.h"
#include "engine/base/text/utf8.h"

namespace tarv {

namespace {

enum class Form { strict, lines, singleLine };
enum class Verdict { keep, drop, escapeByte, escapePoint };

struct Judged {
  Verdict verdict;
  utf8::Decoded character;
};

// Whether a joiner stands between characters that it shapes: Arabic and Indic letters, emoji.
bool shapes(std::string_view text, std::size_t position, const utf8::Decoded& joiner) {
  // isInvisible() covers both joiners, so without this exemption the strict form would break up
  // the words and emoji built with them.
  if (joiner.point != 0x200c && joiner.point != 0x200d) return false;
  // Steps back over continuation bytes to the first byte of the character before. At position 0 it
  // stays put, and the return below rules that case out before anything is decoded.
  std::size_t before = position;
  while (before > 0 && (static_cast<unsigned char>(text[--before]) & 0xc0) == 0x80) {
  }
  const std::size_t after = position + joiner.length;
  const auto isShaped = [&](std::size_t at) {
    const char32_t point = utf8::decodeAt(text, at).point;
    return point >= 0x600 && point != 0xfffd && !text::isInvisible(point);
  };
  return position > 0 && after < text.size() && isShaped(before) && isShaped(after);
}

Judged judge(std::string_view text, std::size_t position, Form form) {
  char c = text[position];
  auto character = utf8::decodeAt(text, position);
  if (character.point < 0x20 || c == 0x7f) {
    // Only `lines` lets control characters through; `singleLine` escapes even a tab.
    if (form == Form::lines) {
      if (c == '\t' || c == '\n') return {Verdict::keep, character};
      // Of CR LF only the LF stays. A lone CR falls through and is escaped, since it would move
      // the cursor back over the line.
      if (c == '\r' && text.substr(position + 1).starts_with('\n')) return {Verdict::drop, character};
    }
    return {Verdict::escapeByte, character};
  }
  // One byte long means ASCII or a byte that doesn't decode. A real U+FFFD in the text is three
  // bytes long, so it gets past this test and is kept.
  if (character.length == 1)
    return {character.point == 0xfffd ? Verdict::escapeByte : Verdict::keep, character};
  bool hidden = form == Form::strict
                    ? text::isInvisible(character.point) && !shapes(text, position, character)
                    : character.point < 0xa0;
  return {hidden ? Verdict::escapePoint : Verdict::keep, character};
}

void writePointEscape(std::string& out, char32_t point) {
  fmt::format_to(std::back_inserter(out), "\\u{{{:04x}}}", static_cast<std::uint32_t>(point));
}

// Copies in runs; `done` is where the bytes not yet written begin. For "a\r\nb" in the `lines`
// form, "a" is written at the CR, `done` becomes 2, and the last append adds "\nb".
void writeSafe(std::string& out, std::string_view text, Form form) {
  std::size_t done = 0;
  for (std::size_t i = 0; i < text.size();) {
    if (text[i] >= 0x20 && text[i] < 0x7f) {
      ++i;
      continue;
    }
    auto [verdict, character] = judge(text, i, form);
    if (verdict != Verdict::keep) {
      out.append(text, done, i - done);
      done = i + character.length;
      if (verdict == Verdict::escapeByte) text::writeByteEscape(out, text[i]);
      if (verdict == Verdict::escapePoint) writePointEscape(out, character.point);
    }
    i += character.length;
  }
  out.append(text, done);
}

}  // namespace

namespace text {

void writeSanitized(std::string& out, std::string_view text) {
  writeSafe(out, text, Form::strict);
}

std::string sanitized(std::string_view text) {
  std::string out;
  writeSanitized(out, text);
  return out;
}

std::string allocSanitized(std::string_view text, bool singleLine) {
  std::string out;
  out.reserve(text.size());
  writeSafe(out, text, singleLine ? Form::singleLine : Form::lines);
  return out;
}

void writeDisplayText(std::string& out, std::string_view text) {
  writeSanitized(out, fs::abbreviateHome(text));
}

}  // namespace text

namespace text {

bool isInvisible(char32_t point) {
  // judge() has dealt with the ASCII control characters before it asks.
  if (point < 0x80) return false;
  struct Range {
    char32_t first, last;
  };
  static constexpr Range ranges[] = {{0x80, 0x9f},       {0x61c, 0x61c},    {0x200b, 0x200f},
                                     {0x2028, 0x202e},   {0x2060, 0x206f},  {0xfeff, 0xfeff},
                                     {0xe0000, 0xe007f}, {0xe0100, 0xe01ef}};
  return std::ranges::any_of(ranges,
                             [&](Range range) { return point >= range.first && point <= range.last; });
}

SafeUnit nextSafeUnit(std::string_view text, std::size_t position) {
  if (position >= text.size()) return {0, {}};
  // The strict form never answers `drop`, so the last branch below means `keep`.
  auto [verdict, character] = judge(text, position, Form::strict);
  SafeUnit unit{character.length, {}};
  if (verdict == Verdict::escapeByte) {
    writeByteEscape(unit.bytes, text[position]);
  } else if (verdict == Verdict::escapePoint) {
    writePointEscape(unit.bytes, character.point);
  } else {
    unit.bytes = text.substr(position, character.length);
  }
  return unit;
}

std::string truncateWithEllipsis(std::string_view text, std::size_t maximum) {
  std::size_t dots = std::min<std::size_t>(maximum, 3);
  std::string out;
  // The longest length so far that still leaves room for the dots. "abcdef" in 5 bytes: `cut`
  // stops at 2, "f" doesn't fit, and the result is "ab...". A text that fits exactly never goes
  // back to `cut`. Below 3 bytes there are only as many dots as fit.
  std::size_t cut = 0;
  for (std::size_t i = 0; i < text.size();) {
    SafeUnit unit = nextSafeUnit(text, i);
    if (out.size() + unit.bytes.size() > maximum) {
      out.resize(cut);
      return out.append(dots, '.');
    }
    out += unit.bytes;
    if (out.size() + dots <= maximum) cut = out.size();
    i += unit.advance;
  }
  return out;
}

std::string collapseToOneLine(std::string_view text, std::size_t maximum) {
  std::string line;
  bool gap = false;
  for (char c : text) {
    if (text::isSpace(c)) {
      // Blanks at the beginning leave no gap, and a gap at the end is never written, so the line
      // is trimmed as well.
      gap = !line.empty();
      continue;
    }
    if (std::exchange(gap, false)) line += ' ';
    line += c;
    // Stopping early can't hide the cut: the strict form is never shorter than its input, so a
    // line over the maximum still gets its dots.
    if (line.size() > maximum + 8) break;  // more than can be shown, the last character whole
  }
  return truncateWithEllipsis(line, maximum);
}

std::string stripAnsi(std::string_view text, std::size_t maximum) {
  text = trim(text);
  text = trim(text.substr(0, text.find('\n')), "\r").substr(0, 512);
  std::string out;
  while (!text.empty() && out.size() < maximum) {
    char c = text[0];
    if (c != '\x1b') {
      out += c == '\t' || c == '\r' ? ' ' : text::isControl(c) ? '?' : c;
      text.remove_prefix(1);
      continue;
    }
    char kind = text.size() > 1 ? text[1] : '\0';
    std::size_t end = text.size();
    if (kind == '[') {
      // The sequence ends with the first byte from 64 to 126: in "\x1b[31mred" that is the "m",
      // and "red" is left. Without such a byte the rest of the text goes.
      for (std::size_t i = 2; i < text.size() && end == text.size(); ++i) {
        if (text[i] >= 64 && text[i] < 127) end = i + 1;
      }
    } else if (kind == ']') {
      // Ends at a BEL or at ESC backslash, whichever comes first; npos is the largest value, so
      // the minimum picks the one that exists.
      end = std::min(text.find('\a'), text.find("\x1b\\", 2));
      end = end == text.npos ? text.size() : end + (text[end] == '\a' ? 1 : 2);
    } else {
      // The escape takes one byte with it. Where char is signed, a negative `kind` is a byte above
      // ASCII; it stays, so that its character isn't torn apart.
      end = std::min<std::size_t>(text.size(), kind < 0 ? 1 : 2);
    }
    text.remove_prefix(end);
  }
  return out;
}

void writeSingleLine(std::string& out, std::string_view text) {
  // What the caller already had in `out` keeps its line feeds.
  std::size_t start = out.size();
  out += text;
  std::replace_if(
      out.begin() + static_cast<std::ptrdiff_t>(start), out.end(),
      [](char c) { return c == '\n' || c == '\r'; }, ' ');
}

void writeMiddleElided(std::string& out, std::string_view text, std::size_t budget, std::string_view marker,
                       bool longerHead) {
  if (text.size() <= budget) {
    out += text;
    return;
  }
  if (budget <= marker.size()) {
    out += marker.substr(0, budget);
    return;
  }
  // 20 bytes in a budget of 10 with the marker "...": 7 remain, so `head` is 3 (4 with
  // `longerHead`) and `tail` 16. The loops then move both cuts away from the marker, which can
  // only shorten the result.
  std::size_t room = budget - marker.size();
  std::size_t head = (room + (longerHead ? 1 : 0)) / 2;
  std::size_t tail = text.size() - (room - head);
  while (head > 0 && utf8::isContinuation(text[head])) --head;
  while (tail < text.size() && utf8::isContinuation(text[tail])) ++tail;
  out.append(text.substr(0, head)).append(marker).append(text.substr(tail));
}

}  // namespace text

namespace text {

void writeKeyPath(std::string& out, std::optional<std::string_view> parent, std::string_view name) {
  // A parent that is present but empty still writes its dot.
  if (parent) {
    text::writeSanitized(out, *parent);
    out += '.';
  }
  text::writeSanitized(out, name);
}

}  // namespace text

}  // namespace tarv
