// Reads and writes pictures with the libraries of each format.
#pragma once

#include <expected>
#include <string>
#include <string_view>

#include "engine/fit_image/pixels.h"

namespace tarv::fit {

// The program's exit codes.
enum class Problem { none, broken, tooLarge, unknownFormat };

// A PNG, JPEG, GIF or WebP picture with no side longer than `longest`, upright; what is transparent becomes white.
std::expected<Pixels, Problem> decode(std::string_view bytes, std::uint32_t longest);

// At most `mostBytes` long, as far as a lower quality achieves it.
std::string encodeJpeg(const Pixels& picture, std::size_t mostBytes);

}  // namespace tarv::fit
