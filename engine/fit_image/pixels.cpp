/*
 * Works out a smaller size, averages a picture down to it and turns a picture by its orientation
 * number. The functions share no state: reduce expects a size such as shrunk gives, and both
 * reduce and upright build a new picture unless there is nothing to do.
 */
#include "engine/fit_image/pixels.h"

namespace tarv::fit {

Size shrunk(Size size, std::uint32_t longest) {
  const std::uint32_t side = std::max(size.width, size.height);
  if (side <= longest) return size;
  // Rounds to the nearest and keeps at least 1, so that a thin picture does not vanish: 1000 by 1
  // at 200 gives (200 + 500) / 1000 = 0, hence 1.
  const auto scaled = [&](std::uint64_t length) {
    return static_cast<std::uint32_t>(std::max<std::uint64_t>(1, (length * longest + side / 2) / side));
  };
  return {scaled(size.width), scaled(size.height)};
}

Pixels reduce(Pixels picture, Size size) {
  if (size == picture.size) return picture;
  const auto [width, height] = picture.size;
  Pixels small{size, std::vector<std::uint8_t>(std::size_t{3} * size.width * size.height)};
  std::vector<std::uint64_t> sums(std::size_t{3} * size.width);
  std::vector<std::uint32_t> columns(size.width);  // how many of the picture's stand for one
  std::vector<std::uint32_t> target(width);
  for (std::uint64_t x = 0; x < width; ++x) {
    // Five columns made into two go to 0, 0, 0, 1, 1, so `columns` becomes 3 and 2. If the new
    // width were larger, some column would get none and the division below would be by zero.
    target[x] = static_cast<std::uint32_t>(x * size.width / width);
    ++columns[target[x]];
  }
  const std::uint8_t* from = picture.rgb.data();
  std::uint8_t* to = small.rgb.data();
  std::uint64_t rows = 0;
  for (std::uint64_t y = 0; y < height; ++y) {
    for (std::uint32_t x = 0; x < width; ++x, from += 3) {
      std::uint64_t* sum = &sums[std::size_t{3} * target[x]];
      for (int c = 0; c < 3; ++c) sum[c] += from[c];
    }
    ++rows;
    // True when the next row belongs to another new row. With 5 rows made into 2 that is at y = 2
    // and y = 4; the picture's last row always ends one, so no sums are left over.
    const bool last = (y + 1) * size.height / height != y * size.height / height;
    if (!last) continue;
    for (std::size_t at = 0; at < sums.size(); ++at) {
      const std::uint64_t count = rows * columns[at / 3];
      *to++ = static_cast<std::uint8_t>((sums[at] + count / 2) / count);
    }
    std::ranges::fill(sums, 0);
    rows = 0;
  }
  return small;
}

Pixels upright(Pixels picture, unsigned orientation) {
  if (orientation < 2 || orientation > 8) return picture;
  const auto [width, height] = picture.size;
  const bool onItsSide = orientation >= 5;
  Pixels turned{onItsSide ? Size{height, width} : picture.size,
                std::vector<std::uint8_t>(picture.rgb.size())};
  std::uint8_t* to = turned.rgb.data();
  for (std::uint32_t y = 0; y < turned.size.height; ++y) {
    for (std::uint32_t x = 0; x < turned.size.width; ++x, to += 3) {
      // Walks over the new picture and looks up where each pixel comes from. From 5 on the axes
      // are swapped; then each may be mirrored. With 6, the new top left pixel comes from x = 0, y
      // = height - 1.
      std::uint32_t fromX = onItsSide ? y : x, fromY = onItsSide ? x : y;
      if (orientation == 2 || orientation == 3 || orientation == 7 || orientation == 8)
        fromX = width - 1 - fromX;
      if (orientation == 3 || orientation == 4 || orientation == 6 || orientation == 7)
        fromY = height - 1 - fromY;
      std::copy_n(&picture.rgb[3 * (std::size_t{fromY} * width + fromX)], 3, to);
    }
  }
  return turned;
}

}  // namespace tarv::fit
