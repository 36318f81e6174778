/*
 * Tests that type and size are told from a few header bytes, and that a stored image is refused
 * when its path, digest or media type is wrong. The header cases are byte strings and need no
 * files. The loading tests share a fixture with one file and an entry that fits it; they spoil one
 * thing at a time and look at the error.
 */
#include "engine/conversation/images.h"

#include <gtest/gtest.h>

#include <filesystem>

#include "engine/base/digest/digest.h"
#include "engine/base/files/test_folder.h"

namespace tarv {
namespace {

using namespace std::string_literals;
using images::ImageSize;

// The s suffix keeps the zero bytes, at which a plain literal would end. Width is big-endian: 1 *
// 256 + 2 = 258.
const std::string pngHead = "\x89PNG\r\n\x1a\n\0\0\0\rIHDR\0\0\1\2\0\0\0\3"s;

TEST(Images, readsTypeAndSizeFromTheHeader) {
  struct Case {
    std::string bytes;
    std::string_view type;
    std::optional<ImageSize> size;
  };
  // A cut or zero-sized header still has a type but no size. GIF puts the low byte first (5 + 256
  // = 261), JPEG the height before the width, and VP8X stores each side less one (255 gives 256).
  const Case cases[] = {
      {pngHead, "image/png", ImageSize{258, 3}},
      {"\x89PNG\r\n\x1a\n\0\0\0\rIHDR\0\0\0\0\0\0\0\3"s, "image/png", std::nullopt},
      {"GIF89a\x05\1\7\0"s, "image/gif", ImageSize{261, 7}},
      {"GIF89a\5\0", "image/gif", std::nullopt},
      // An application segment, a Huffman table (C4, no frame) and a fill byte stand before the frame header.
      {"\xff\xd8\xff\xe0\0\4ab\xff\xc4\0\3x\xff\xff\xc2\0\x11\10\0\x20\0\x40"s, "image/jpeg",
       ImageSize{64, 32}},
      {"\xff\xd8\xff", "image/jpeg", std::nullopt},
      {"\xff\xd8\xff\xe0\0\1"s, "image/jpeg", std::nullopt},
      {"RIFF\0\0\0\0WEBPVP8X\0\0\0\0\0\0\0\0\xff\0\0\x0f\0\0"s, "image/webp", ImageSize{256, 16}},
      {"RIFF\0\0\0\0WEBPVP8L\0\0\0\0\x2f\3\0\1\0\0\0\0\0\0"s, "image/webp", ImageSize{4, 5}},
      {"RIFF\0\0\0\0WEBPVP8 \0\0\0\0\0\0\0\x9d\1\x2a\x10\0\x20\0"s, "image/webp", ImageSize{16, 32}},
      {"RIFF\0\0\0\0WAVEfmt "s, "", std::nullopt},
      {"", "", std::nullopt},
  };
  for (const Case& c : cases) {
    EXPECT_EQ(images::mediaTypeOf(c.bytes), c.type) << testing::PrintToString(c.bytes);
    EXPECT_EQ(images::sizeOf(c.bytes), c.size) << testing::PrintToString(c.bytes);
  }
}

class StoredImage : public testing::Test {
 protected:
  // File and digest come from the same bytes, so the entry loads until a test changes something.
  StoredImage() {
    folder_.write("a.bin", pngHead);
    image_.id = 1;
    image_.mediaType = "image/png";
    image_.snapshotSha256 = digest::sha256Hex(pngHead);
    image_.snapshotPath = folder_.path("a.bin");
  }

  static Error errorOf(const ImageEntry& image) {
    auto loaded = images::loadImage(image, {});
    return loaded ? Error::None : loaded.error();
  }
  Error errorOfPath(std::string path) {
    ImageEntry moved = image_;
    moved.snapshotPath = std::move(path);
    return errorOf(moved);
  }

  TestFolder folder_;
  ImageEntry image_;
};

TEST_F(StoredImage, isLoadedAndChecked) {
  auto loaded = images::loadImage(image_, {});
  ASSERT_TRUE(loaded);
  EXPECT_EQ(*loaded->bytes, pngHead);

  ImageEntry other = image_;
  other.mediaType = "image/gif";
  EXPECT_EQ(errorOf(other), Error::ImageSnapshotMediaTypeMismatch);
  folder_.write("a.bin", pngHead + "x");
  EXPECT_EQ(errorOf(image_), Error::ImageSnapshotCorrupt);
  EXPECT_EQ(errorOfPath(""), Error::MissingImageSnapshot);
}

TEST_F(StoredImage, isNotReadThroughLinks) {
  // The relative target is looked up from the link's own folder, so both links reach the right
  // bytes and the path alone is at fault.
  std::filesystem::create_symlink("a.bin", folder_.path("link"));
  std::filesystem::create_directory_symlink(folder_.path(), folder_.path("folder"));
  EXPECT_EQ(errorOfPath(folder_.path("link")), Error::ImageSnapshotPathUnsafe);
  EXPECT_EQ(errorOfPath(folder_.path("folder/a.bin")), Error::ImageSnapshotPathUnsafe);
  EXPECT_EQ(errorOfPath(folder_.path() + "/./a.bin"), Error::ImageSnapshotPathUnsafe);

  // The second name counts against the first too: the unchanged entry is now refused.
  std::filesystem::create_hard_link(folder_.path("a.bin"), folder_.path("twin"));
  EXPECT_EQ(errorOf(image_), Error::NotRegularFile);
  image_.blobPath = image_.snapshotPath;  // blobs may be shared between sessions
  EXPECT_EQ(errorOf(image_), Error::None);
}

TEST_F(StoredImage, stopsForACancel) {
  CancelSource source;
  // Cancelled before the call, so a good image fails for this reason alone.
  source.cancel();
  auto loaded = images::loadImage(image_, {.deadline = {}, .cancel = source.token()});
  EXPECT_EQ(loaded.error(), Error::Cancelled);
}

}  // namespace
}  // namespace tarv
