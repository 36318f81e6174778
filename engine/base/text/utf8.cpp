/*
 * Reads, writes, checks and repairs UTF-8. `decodeAt` holds the rules for a valid sequence, and
 * the validity check and the three repairing functions walk the text by the length it returns.
 * That length is at least 1 inside the text, so a bad byte moves a walk on by one. The functions
 * that look for a place to cut examine only a few bytes near the end or the limit and do not
 * validate the rest.
 */
#include "engine/base/text/utf8.h"

#include <cstring>

namespace tarv::utf8 {

namespace {

// A real U+FFFD in the text is three bytes long, so the length of 1 tells a bad byte from it.
constexpr Decoded bad = {1, 0xfffd};

// Steps over ASCII eight bytes at a time.
std::size_t skipAscii(std::string_view text, std::size_t position) {
  while (position + 8 <= text.size()) {
    std::uint64_t word;
    // Copied, because the position need not be aligned for a 64-bit read.
    std::memcpy(&word, text.data() + position, 8);
    if (word & 0x8080808080808080) break;
    position += 8;
  }
  while (position < text.size() && static_cast<unsigned char>(text[position]) < 0x80) ++position;
  return position;
}

}  // namespace

Decoded decodeAt(std::string_view text, std::size_t position) {
  if (position >= text.size()) return {0, 0};
  auto lead = static_cast<unsigned char>(text[position]);
  if (lead < 0x80) return {1, lead};
  std::size_t length = lead >= 0xf0 ? 4 : lead >= 0xe0 ? 3 : 2;
  // 0x80 to 0xbf only continue a character, 0xc0 and 0xc1 could only begin overlong forms, and
  // leads above 0xf4 lie past 0x10ffff.
  if (lead < 0xc2 || lead > 0xf4 || text.size() - position < length) return bad;
  // Keeps the payload bits of the lead: e4 b8 ad gives 4, then 0x138, then 0x4e2d.
  char32_t point = lead & (0xff >> (length + 1));
  for (std::size_t i = 1; i < length; ++i) {
    if (!isContinuation(text[position + i])) return bad;
    point = (point << 6) | (text[position + i] & 0x3f);
  }
  bool overlong = (length == 3 && point < 0x800) || (length == 4 && point < 0x10000);
  if (overlong || point > 0x10ffff || (point >= 0xd800 && point < 0xe000)) return bad;
  return {length, point};
}

void append(std::string& out, char32_t point) {
  auto tail = [&](int shift) { out += static_cast<char>(0x80 | ((point >> shift) & 0x3f)); };
  if (point < 0x80) {
    out += static_cast<char>(point);
  } else if (point < 0x800) {
    out += static_cast<char>(0xc0 | (point >> 6));
    tail(0);
  } else if (point < 0x10000) {
    out += static_cast<char>(0xe0 | (point >> 12));
    tail(6);
    tail(0);
  } else {
    out += static_cast<char>(0xf0 | (point >> 18));
    tail(12);
    tail(6);
    tail(0);
  }
}

std::size_t prefixLenAtBoundary(std::string_view text, std::size_t maximum) {
  if (text.size() <= maximum) return text.size();
  std::size_t cut = maximum;
  // More than three continuation bytes in a row are no character: such text may be cut anywhere.
  for (int steps = 0; cut > 0 && steps < 4; --cut, ++steps) {
    // `text[cut]` is the first byte left out. For `a中` and a maximum of 3 the cut goes back over
    // two continuation bytes to 1.
    if (!isContinuation(text[cut])) return cut;
  }
  return cut == 0 ? 0 : maximum;
}

std::size_t wholeLength(std::string_view text) {
  for (std::size_t back = 1; back <= std::min<std::size_t>(3, text.size()); ++back) {
    const char c = text[text.size() - back];
    if (isContinuation(c)) continue;
    const auto lead = static_cast<unsigned char>(c);
    const std::size_t length = lead < 0xc2 || lead > 0xf4 ? 1 : lead >= 0xf0 ? 4 : lead >= 0xe0 ? 3 : 2;
    // After `a`, the bytes e4 b8 are two of three, so the length is 3 - 2 = 1. A byte that cannot
    // lead counts as whole and stays.
    return text.size() - (length > back ? back : 0);
  }
  return text.size();
}

std::string repaired(std::string_view text) {
  std::string out;
  out.reserve(text.size());
  for (std::size_t i = 0; i < text.size();) {
    const auto [length, point] = decodeAt(text, i);
    append(out, point == 0 ? bad.point : point);
    i += length;
  }
  return out;
}

bool isValid(std::string_view text) {
  for (std::size_t i = skipAscii(text, 0); i < text.size(); i = skipAscii(text, i)) {
    std::size_t length = decodeAt(text, i).length;
    // `skipAscii` has passed the ASCII bytes, so a length of 1 here can only be a bad byte.
    if (length == 1) return false;
    i += length;
  }
  return true;
}

}  // namespace tarv::utf8

namespace tarv::text {

bool isValidUtf8(std::string_view text) {
  return !text.contains('\0') && utf8::isValid(text);
}

bool isValidUtf8NoNul(std::string_view text) {
  return text.size() <= 65536 && isValidUtf8(text);
}

bool isValidUtf8Bounded(std::string_view text, std::size_t limit) {
  return !text.empty() && text.size() <= limit && utf8::isValid(text);
}

void writeByteEscape(std::string& out, char byte) {
  constexpr char digits[] = "0123456789abcdef";
  auto value = static_cast<unsigned char>(byte);
  out.append({'\\', 'x', digits[value >> 4], digits[value & 15]});
}

std::string toValidUtf8(std::string_view text) {
  std::string out;
  out.reserve(text.size());
  std::size_t done = 0;
  for (std::size_t i = 0; i < text.size();) {
    auto [length, point] = utf8::decodeAt(text, i);
    if (length == 1 && point == 0xfffd) {
      // Copies the valid stretch since the last bad byte in one go; `done` marks where the next
      // one begins.
      out.append(text, done, i - done);
      writeByteEscape(out, text[i]);
      done = i + 1;
    }
    i += length;
  }
  out.append(text, done);
  return out;
}

std::string withReplacedBytes(std::string_view text) {
  std::string out;
  for (std::size_t at = 0; at < text.size();) {
    const auto [length, point] = utf8::decodeAt(text, at);
    utf8::append(out, point == 0 ? 0xfffd : point);
    at += length;
  }
  return out;
}

}  // namespace tarv::text
