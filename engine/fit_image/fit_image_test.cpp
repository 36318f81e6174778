/*
 * Checks scaling, turning, decoding and encoding with a drawn picture, red on its left and blue on
 * its right, so that one pixel near an edge tells which way the picture lies. Photos are made by
 * encodeJpeg in memory and given back to decode, so the tests need no picture files.
 */
#include <gtest/gtest.h>
#include <turbojpeg.h>

#include "engine/fit_image/decode.h"

namespace tarv::fit {
namespace {

// Left half red, right half blue.
Pixels flag(std::uint32_t width, std::uint32_t height) {
  Pixels picture{{width, height}, {}};
  for (std::uint32_t at = 0; at < width * height; ++at) {
    const bool left = at % width < width / 2;
    for (const int part : {left ? 255 : 0, 0, left ? 0 : 255})
      picture.rgb.push_back(static_cast<std::uint8_t>(part));
  }
  return picture;
}

// JPEG changes colours slightly, so a pixel counts as red or blue within wide bounds: (230, 10,
// 40) is 'r'. A blend at the seam gives '?'.
char colorAt(const Pixels& picture, std::uint32_t x, std::uint32_t y) {
  const std::uint8_t* pixel = &picture.rgb[3 * (std::size_t{y} * picture.size.width + x)];
  return pixel[0] > 200 && pixel[2] < 60 ? 'r' : pixel[2] > 200 && pixel[0] < 60 ? 'b' : '?';
}

TEST(FitImage, KeepsTheShape) {
  // For {400, 100} the short side is (100 * 200 + 200) / 400 = 50. The last case is within the
  // limit already and must come back unchanged.
  const std::pair<Size, Size> cases[] = {{{400, 100}, {200, 50}},
                                         {{100, 400}, {50, 200}},
                                         {{301, 301}, {200, 200}},
                                         {{201, 1}, {200, 1}},
                                         {{150, 150}, {150, 150}}};
  for (const auto& [size, small] : cases) {
    EXPECT_EQ(shrunk(size, 200), small);
    const Pixels picture = reduce(flag(size.width, size.height), small);
    EXPECT_EQ(picture.rgb.size(), std::size_t{3} * small.width * small.height);
    EXPECT_EQ(colorAt(picture, 0, 0), 'r');
    EXPECT_EQ(colorAt(picture, small.width - 1, small.height - 1), 'b');
  }
}

TEST(FitImage, APhotoIsTurnedAsItWasSeen) {
  const std::string photo = encodeJpeg(flag(320, 200), 1 << 20);
  const auto held = [&](char orientation) {
    // The length 28 is given because the literal holds zero bytes, which would end it early.
    // "Exif" has a literal of its own, or its E would be read as a further digit of \x22. With the
    // orientation and seven zeros the block has 36 bytes.
    const std::string exif = std::string(
                                 "\xff\xe1\0\x22"
                                 "Exif\0\0II*\0\x08\0\0\0\x01\0\x12\x01\x03\0\x01\0\0\0",
                                 28) +
                             orientation + std::string(7, '\0');
    return *decode(photo.substr(0, 2) + exif + photo.substr(2), 100);
  };
  const Pixels turned = held(6);  // the camera's left side is above
  // On its side the picture is 200 by 320, and (200 * 100 + 160) / 320 = 63.
  EXPECT_EQ(turned.size, (Size{63, 100}));
  EXPECT_EQ(colorAt(turned, 30, 5), 'r');
  EXPECT_EQ(colorAt(turned, 30, 95), 'b');
  EXPECT_EQ(colorAt(held(8), 30, 5), 'b');
  EXPECT_EQ(colorAt(held(3), 5, 30), 'b');
  EXPECT_EQ(colorAt(held(1), 5, 30), 'r');
}

TEST(FitImage, APhotoThatWasCutOffIsBroken) {
  const std::string photo = encodeJpeg(flag(640, 480), 1 << 20);
  EXPECT_EQ(decode(photo.substr(0, photo.size() / 2), 2000).error(), Problem::broken);
}

TEST(FitImage, QualityGivesWay) {
  // Noise compresses badly, so quality has much to give. The fixed start value makes the same
  // noise in every run.
  Pixels noise = flag(600, 600);
  std::uint32_t state = 1;
  for (std::uint8_t& byte : noise.rgb)
    byte = static_cast<std::uint8_t>((state = state * 1664525 + 1013904223) >> 24);
  const std::size_t whole = encodeJpeg(noise, SIZE_MAX).size();
  EXPECT_LT(encodeJpeg(noise, whole / 2).size(), whole / 2);
}

}  // namespace
}  // namespace tarv::fit
