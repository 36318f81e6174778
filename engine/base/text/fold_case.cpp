/*
 * Folds the case of a text in one pass: ASCII through toLower(), longer characters through the
 * `ranges` table, with bytes that don't decode copied unchanged.
 */
#include "engine/base/text/fold_case.h"

#include "engine/base/text/text.h"
#include "engine/base/text/utf8.h"

namespace tarv::text {
namespace {

// Capital letters and how far their small ones are away; `step` 2 where capital and small letters alternate.
struct Range {
  char32_t first, last;
  int distance;
  unsigned step = 1;
};
// Must stay sorted and without overlap, as fold() stops at the first range that ends at or after
// the point. Both letters of a pair must be equally long in UTF-8, or places in the folded text
// would no longer match.
constexpr Range ranges[] = {
    {0xc0, 0xd6, 32},     {0xd8, 0xde, 32},       {0x100, 0x12f, 1, 2},   {0x132, 0x137, 1, 2},
    {0x139, 0x148, 1, 2}, {0x14a, 0x177, 1, 2},   {0x178, 0x178, -121},   {0x179, 0x17e, 1, 2},
    {0x386, 0x386, 38},   {0x388, 0x38a, 37},     {0x38c, 0x38c, 64},     {0x38e, 0x38f, 63},
    {0x391, 0x3ab, 32},   {0x3c2, 0x3c2, 1},      {0x400, 0x40f, 80},     {0x410, 0x42f, 32},
    {0x460, 0x481, 1, 2}, {0x48a, 0x4bf, 1, 2},   {0x4c1, 0x4ce, 1, 2},   {0x4d0, 0x52f, 1, 2},
    {0x531, 0x556, 48},   {0x1e00, 0x1e95, 1, 2}, {0x1ea0, 0x1eff, 1, 2},
};

char32_t fold(char32_t point) {
  for (const Range& range : ranges) {
    if (point <= range.last) {
      // With `step` 2, 0x100 becomes 0x101, while 0x101 is an odd distance from `first` and stays.
      const bool capital = point >= range.first && (point - range.first) % range.step == 0;
      return capital ? point + static_cast<char32_t>(range.distance) : point;
    }
  }
  return point;
}

}  // namespace

std::string foldCase(std::string_view text) {
  std::string out;
  out.reserve(text.size());
  for (std::size_t i = 0; i < text.size();) {
    if (static_cast<unsigned char>(text[i]) < 0x80) {
      out += toLower(text[i++]);
      continue;
    }
    const auto [length, point] = utf8::decodeAt(text, i);
    // Writing U+FFFD here would put three bytes in place of one.
    if (length == 1)
      out += text[i];
    else
      utf8::append(out, fold(point));
    i += length;
  }
  return out;
}

}  // namespace tarv::text
