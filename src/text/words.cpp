#include "src/text/words.h"

#include "engine/base/text/text.h"
#include "engine/base/text/utf8.h"
#include "src/ui/unicode.h"

namespace tarv::words {
namespace {

constexpr char32_t latin_capital_long_s = 0x1e9e;

// Letters whose small form stands `distance` behind them.
struct Range {
  char32_t first, last;
  char32_t distance;
};
constexpr Range capitals[] = {{'A', 'Z', 32},     {0xc0, 0xd6, 32},   {0xd8, 0xde, 32},   {0x386, 0x386, 38},
                              {0x388, 0x38a, 37}, {0x38c, 0x38c, 64}, {0x38e, 0x38f, 63}, {0x391, 0x3a1, 32},
                              {0x3a3, 0x3ab, 32}, {0x400, 0x40f, 80}, {0x410, 0x42f, 32}, {0x531, 0x556, 48}};
// Blocks in which each small letter follows its capital: those on even numbers, and on odd ones.
constexpr std::pair<char32_t, char32_t> even_pairs[] = {{0x100, 0x137},   {0x14a, 0x177},  {0x370, 0x373},
                                                        {0x460, 0x481},   {0x48a, 0x4bf},  {0x4d0, 0x52f},
                                                        {0x1e00, 0x1e95}, {0x1ea0, 0x1eff}};
constexpr std::pair<char32_t, char32_t> odd_pairs[] = {{0x139, 0x148}, {0x179, 0x17e}, {0x4c1, 0x4ce}};

template <class Pairs>
bool in(const Pairs& pairs, char32_t point) {
  return std::ranges::any_of(pairs,
                             [&](const auto& pair) { return point >= pair.first && point <= pair.second; });
}

char32_t lower(char32_t point) {
  for (const Range& range : capitals) {
    if (point >= range.first && point <= range.last) return point + range.distance;
  }
  if (point == latin_capital_long_s) return 0xdf;
  if (point % 2 == 0 && in(even_pairs, point)) return point == 0x130 ? 'i' : point + 1;
  if (point % 2 == 1 && in(odd_pairs, point)) return point + 1;
  return point;
}

char32_t upper(char32_t point) {
  if (point == 0xff) return 0x178;
  for (const Range& range : capitals) {
    if (point >= range.first + range.distance && point <= range.last + range.distance)
      return point - range.distance;
  }
  if (point % 2 == 1 && point != 0x131 && in(even_pairs, point)) return point - 1;
  if (point % 2 == 0 && in(odd_pairs, point)) return point - 1;
  return point;
}

}  // namespace

std::string folded(std::string_view text) {
  std::string out;
  out.reserve(text.size());
  for (std::size_t at = 0; at < text.size();) {
    const auto [length, point] = utf8::decodeAt(text, at);
    utf8::append(out, lower(point));
    at += length;
  }
  return out;
}

std::string capitalized(std::string_view text) {
  const auto [length, point] = utf8::decodeAt(text, 0);
  std::string out;
  if (point == 0xdf) {
    out = "SS";
  } else if (length > 0) {
    utf8::append(out, upper(point));
  }
  return out.append(text.substr(length));
}

std::size_t count_chars(std::string_view text) {
  return static_cast<std::size_t>(
      std::ranges::count_if(text, [](char byte) { return !utf8::isContinuation(byte); }));
}

std::string_view first_chars(std::string_view text, std::size_t count) {
  std::size_t at = 0;
  for (; at < text.size(); ++at) {
    if (!utf8::isContinuation(text[at]) && count-- == 0) break;
  }
  return text.substr(0, at);
}

bool is_white_space(char32_t point) {
  return point == ' ' || (point >= '\t' && point <= '\r') || point == 0x85 || point == 0xa0 ||
         point == 0x1680 || (point >= 0x2000 && point <= 0x200a) || point == 0x2028 || point == 0x2029 ||
         point == 0x202f || point == 0x205f || point == 0x3000;
}

std::vector<std::string_view> split_words(std::string_view text) {
  std::vector<std::string_view> words;
  std::size_t start = 0;
  for (std::size_t at = 0; at <= text.size();) {
    const auto [length, point] = utf8::decodeAt(text, at);
    if (length == 0 || is_white_space(point)) {
      if (at > start) words.push_back(text.substr(start, at - start));
      start = at + length;
    }
    if (length == 0) break;
    at += length;
  }
  return words;
}

std::string remove_whitespace(std::string_view text) {
  std::string out;
  for (const std::string_view word : split_words(text)) out += word;
  return out;
}

std::string one_line(std::string_view text) {
  std::string out;
  for (const std::string_view word : split_words(text)) out.append(out.empty() ? "" : " ").append(word);
  return out;
}

std::string clip_chars(std::string_view text, std::size_t count) {
  if (count_chars(text) <= count) return std::string(text);
  return std::string(first_chars(text, count - 1)) + "…";
}

std::string truncate_chars(std::string_view text, std::size_t count) {
  const std::string_view kept = first_chars(text, count);
  return std::string(kept) + (kept.size() < text.size() ? "..." : "");
}

std::string first_line_snippet(std::string_view text) {
  constexpr std::size_t most = 80;
  while (!text.empty()) {
    const std::string_view line = ui::trim_white_space(text::next(text, '\n'));
    if (line.empty()) continue;
    if (count_chars(line) <= most) return std::string(line);
    return std::string(ui::trim_white_space(first_chars(line, most - 1))) + "…";
  }
  return {};
}

}  // namespace tarv::words
