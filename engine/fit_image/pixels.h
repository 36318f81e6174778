// A decoded picture, and how it is made smaller.
#pragma once

#include <cstdint>
#include <vector>

namespace tarv::fit {

struct Size {
  std::uint32_t width = 0;
  std::uint32_t height = 0;

  bool operator==(const Size&) const = default;
};

struct Pixels {
  Size size;
  std::vector<std::uint8_t> rgb;  // three bytes each, row by row
};

// The same shape, with no side longer than `longest`.
Size shrunk(Size size, std::uint32_t longest);

// Each new pixel is the average of those that it stands for. `size` is no larger than the picture.
Pixels reduce(Pixels picture, Size size);

// A camera held sideways only notes it, as a number from 1 to 8: turns the picture as it was seen.
Pixels upright(Pixels picture, unsigned orientation);

}  // namespace tarv::fit
