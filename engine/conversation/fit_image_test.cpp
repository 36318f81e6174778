/*
 * Checks the fitting of pictures from end to end, the helper program included. The pictures are
 * PNG files built in memory, where the header's height and the number of rows really present can
 * differ, so a test can claim a huge size at little cost.
 */
#include "engine/conversation/fit_image.h"

#include <gtest/gtest.h>
#include <zlib.h>

namespace tarv::images {
namespace {

using namespace std::string_literals;

std::string chunk(std::string_view name, std::string_view content) {
  const auto number = [](std::uint64_t value) {
    std::string bytes;
    // Highest byte first, as PNG wants it: 3000 becomes 00 00 0b b8.
    for (int shift = 24; shift >= 0; shift -= 8) bytes += static_cast<char>(value >> shift);
    return bytes;
  };
  // The checksum covers name and content but not the length before them.
  const std::string body = std::string(name) + std::string(content);
  return number(content.size()) + body +
         number(crc32(0, reinterpret_cast<const Bytef*>(body.data()), body.size()));
}

// A grey picture of any size is a few bytes.
std::string png(std::uint16_t width, std::uint16_t height, std::size_t rows) {
  // A row is one filter byte and then a byte per pixel. Fewer rows than the height give a picture
  // that breaks off.
  std::string pixels((std::size_t{1} + width) * rows, '\0');
  std::string data(compressBound(pixels.size()), '\0');
  uLongf length = data.size();
  compress2(reinterpret_cast<Bytef*>(data.data()), &length, reinterpret_cast<const Bytef*>(pixels.data()),
            pixels.size(), 1);
  const std::string size = "\0\0"s + static_cast<char>(width >> 8) + static_cast<char>(width) + "\0\0"s +
                           static_cast<char>(height >> 8) + static_cast<char>(height);
  return "\x89PNG\r\n\x1a\n" + chunk("IHDR", size + "\x08\0\0\0\0"s) + chunk("IDAT", data.substr(0, length)) +
         chunk("IEND", "");
}

TEST(FitImage, ALargePictureIsReplacedByASmallerCopy) {
  const std::string large = png(9000, 3000, 3000);
  ImageEntry image{.id = 1, .mediaType = "image/png", .data = large};
  ASSERT_TRUE(fitAttached(image, {}));
  EXPECT_EQ(image.mediaType, "image/jpeg");
  // 9000 to 2000 is a division by 4.5, and 3000 / 4.5 rounds to 667.
  EXPECT_EQ(sizeOf(*image.data), (ImageSize{2000, 667}));
  EXPECT_EQ(image.fitted, (FittedCopy{large.size(), 9000, 3000, image.data->size(), 2000, 667}));
  // Loading succeeds only if digest and media type were changed together with the bytes.
  EXPECT_TRUE(loadImage(image, {}));
}

TEST(FitImage, BrokenAndHostilePicturesAreTurnedDown) {
  EXPECT_EQ(fittedCopy(png(9000, 3000, 10), {}).error(), Error::InvalidImage);
  EXPECT_EQ(fittedCopy(png(60'000, 60'000, 1), {}).error(), Error::ImageTooLarge);
  EXPECT_EQ(fittedCopy("\xff\xd8\xff" + std::string(5 << 20, 'x'), {}).error(), Error::InvalidImage);
}

}  // namespace
}  // namespace tarv::images
