/*
 * Checks the picture reader that make_qt_images() gives, on files and on bytes in memory: sizes,
 * fitting into a box, turning, limits, damaged input and SVG drawings. Many of the tests let Qt
 * encode a two-coloured image and then look at a few pixels of what the reader gives back; since
 * the halves differ in colour, one pixel is enough to tell a wrong turn or side. gtest builds the
 * fixture anew for each test, so folder and reader are fresh and stop() in one test can't reach
 * another.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <QBuffer>
#include <QImage>
#include <QImageWriter>

#include "engine/base/files/test_folder.h"
#include "src/ui/qt/qt.h"

namespace tarv::ui {
namespace {

using testing::StartsWith;

class QtImagesTest : public testing::Test {
 protected:
  // Red on the left, blue on the right.
  static std::string encoded(const char* format, int width = 40, int height = 20, bool turned = false) {
    QImage image(width, height, QImage::Format_ARGB32);
    for (int y = 0; y < height; y++) {
      for (int x = 0; x < width; x++) image.setPixel(x, y, x < width / 2 ? 0xFFFF0000 : 0xFF0000FF);
    }
    QByteArray bytes;
    QBuffer buffer(&bytes);
    QImageWriter writer(&buffer, format);
    writer.setQuality(100);
    // This only notes the turn in the file's metadata: the stored pixels stay as they were, and
    // whoever reads the file has to turn them.
    if (turned) writer.setTransformation(QImageIOHandler::TransformationRotate90);
    EXPECT_TRUE(writer.write(image)) << format;
    return bytes.toStdString();
  }
  std::string file(const char* name, const std::string& bytes) const {
    folder.write(name, bytes);
    return folder.path(name);
  }
  // The bounds leave room for formats that lose some colour. Blue fails them, and so does a
  // transparent pixel of 0.
  static bool is_red(std::uint32_t pixel) { return (pixel >> 16 & 0xFF) > 200 && (pixel & 0xFF) < 60; }

  const TestFolder folder;
  std::unique_ptr<ImageReader> reader = make_qt_images();
};

TEST_F(QtImagesTest, ReadsEveryFormatInTheSizeThatShows) {
  for (const char* format : {"png", "jpeg", "webp", "bmp", "ico"}) {
    // The name has no ending, so the format can only be told from the bytes.
    const std::string path = file("picture", encoded(format));
    EXPECT_EQ(reader->size(path), (PixelSize{40, 20})) << format;
    // 40 by 20 in a box of 20 by 20 shrinks by half to 20 by 10, so pixel 19 ends the first row,
    // on the blue side. A box larger than the picture, as the one of 400 below, must not enlarge
    // it.
    const Picture picture = reader->read(path, {20, 20}, Fit::contain);
    ASSERT_TRUE(picture) << format;
    EXPECT_EQ(picture->width, 20);
    EXPECT_EQ(picture->height, 10);
    EXPECT_TRUE(is_red(picture->pixels[0])) << format;
    EXPECT_FALSE(is_red(picture->pixels[19])) << format;
    EXPECT_EQ(reader->read(path, {400, 400}, Fit::contain)->width, 40) << format;
  }
}

TEST_F(QtImagesTest, OfAnAnimationTheFirstPictureShows) {
  // The lengths are given because the bytes contain zeros, at which a plain C string would end.
  const std::string frame("\x2C\0\0\0\0\x01\0\x01\0\0\x02\x02\x44\x01\0", 15);
  const std::string gif = std::string("GIF89a\x01\0\x01\0\x80\0\0\xFF\0\0\0\0\xFF", 19) + frame + frame + ";";
  const std::string path = file("moving.gif", gif);
  EXPECT_EQ(reader->size(path), (PixelSize{1, 1}));
  const Picture picture = reader->read(path, {8, 8}, Fit::contain);
  ASSERT_TRUE(picture);
  EXPECT_EQ(picture->pixels[0], 0xFFFF0000);
}

TEST_F(QtImagesTest, APhotoIsTurnedAsItsHeadSays) {
  // Stored as 1600 by 800 with a quarter turn, it shows as 800 by 1600, and the red left half
  // comes to the top. Hence red in the first row and none in the last, row 99.
  const std::string path = file("photo.jpg", encoded("jpeg", 1600, 800, true));
  EXPECT_EQ(reader->size(path), (PixelSize{800, 1600}));
  const Picture picture = reader->read(path, {50, 100}, Fit::contain);
  EXPECT_EQ(picture->width, 50);
  EXPECT_EQ(picture->height, 100);
  EXPECT_TRUE(is_red(picture->pixels[5]));
  EXPECT_FALSE(is_red(picture->pixels[50 * 99 + 5]));
}

TEST_F(QtImagesTest, OnlyPicturesWithinTheLimitsAreRead) {
  std::string huge = encoded("png");
  huge[16] = 0, huge[17] = 0, huge[18] = '\xEA', huge[19] = 0x60;  // 60,000 px wide
  // The height gets the same bytes: 0xEA60 is 234 * 256 + 96 = 60,000.
  huge[20] = 0, huge[21] = 0, huge[22] = '\xEA', huge[23] = 0x60;
  const std::string svg = "<svg xmlns='http://www.w3.org/2000/svg' width='9' height='9'/>";
  for (const std::string& bytes : {huge, svg, std::string("GIF89a"), std::string("hello"), std::string()}) {
    EXPECT_FALSE(reader->size(file("odd.png", bytes)));
    EXPECT_FALSE(reader->read(file("odd.png", bytes), {50, 50}, Fit::contain));
    EXPECT_FALSE(reader->decode(bytes));
  }
  EXPECT_FALSE(reader->size(folder.path()));
  // A device that never ends: reading it to the end would hang the test.
  EXPECT_FALSE(reader->size("/dev/zero"));
  EXPECT_TRUE(reader->decode(encoded("png"), {.side = 40}));
  // A side may be as long as the limit: 40 passes at 40 and fails at 39. The picture takes 40 * 20
  // * 4 = 3200 bytes, one more than the last limit allows.
  EXPECT_FALSE(reader->decode(encoded("png"), {.side = 39}));
  EXPECT_FALSE(reader->decode(encoded("png"), {.bytes = 40 * 20 * 4 - 1}));
}

TEST_F(QtImagesTest, AJpegOfThousandsOfPassesIsRefused) {
  const std::string good = encoded("jpeg");
  const std::size_t pass = good.find("\xFF\xDA");
  // The last two bytes are the end marker. It is left off so that the scan, from its own marker
  // on, can be repeated 3000 times, and is put back once at the end. The sides stay 40 by 20.
  std::string many = good.substr(0, good.size() - 2);
  for (int i = 0; i < 3000; i++) many += good.substr(pass, good.size() - 2 - pass);
  EXPECT_TRUE(reader->decode(good));
  EXPECT_FALSE(reader->decode(many + "\xFF\xD9"));
}

TEST_F(QtImagesTest, DamagedFilesHarmNobody) {
  for (const char* format : {"png", "jpeg", "webp", "bmp", "ico"}) {
    const std::string whole = encoded(format);
    // A fixed start gives the same damage in each run.
    std::uint32_t random = 1;
    for (int round = 0; round < 60; round++) {
      std::string bytes = whole;
      for (int i = 0; i < 3; i++) {
        random = random * 1664525 + 1013904223;
        bytes[random / 7 % bytes.size()] = static_cast<char>(random >> 24);
      }
      // Every third round also cuts the file, to anything from nothing up to 255/256 of its
      // length.
      if (round % 3 == 0) bytes.resize(bytes.size() * (random >> 24) / 256);
      const Picture picture = reader->decode(bytes, {.bytes = 1 << 20});
      // Decoding may succeed or fail here; what counts is that it returns and keeps to the limit:
      // 1 << 20 bytes are 1 << 18 pixels of four bytes.
      EXPECT_LE(picture ? picture->pixels.size() : 0, 1U << 18);
    }
  }
}

TEST_F(QtImagesTest, ADrawingFitsItsBoxOrSaysWhatIsWrong) {
  const std::string head = "<svg xmlns='http://www.w3.org/2000/svg' viewBox='0 0 20 10'>";
  const auto drawn = reader->draw_svg(head + "<rect width='10' height='10' fill='red'/></svg>", {100, 100});
  ASSERT_TRUE(drawn) << drawn.error();
  EXPECT_EQ((*drawn)->width, 100);
  EXPECT_EQ((*drawn)->height, 50);
  EXPECT_TRUE(is_red((*drawn)->pixels[0]));
  // The last pixel of the first row lies right of the red square, where nothing is drawn and the
  // result stays transparent.
  EXPECT_EQ((*drawn)->pixels[99], 0U);

  EXPECT_THAT(reader->draw_svg(head + "<g></svg>", {50, 50}).error(),
              StartsWith("SVG data parsing failed cause Premature end of data"));
  EXPECT_EQ(reader->draw_svg("hello", {50, 50}).error(),
            "SVG data parsing failed cause Start tag expected, '<' not found (line 1 column 1)");
  EXPECT_EQ(reader->draw_svg("<svg xmlns='http://www.w3.org/2000/svg'/>", {50, 50}).error(),
            "SVG has an invalid size");
  reader->stop();
  EXPECT_FALSE(reader->draw_svg(head + "</svg>", {50, 50}));  // nothing holds up the end
}

TEST_F(QtImagesTest, ADrawingReadsNoOtherFile) {
  const std::string path = file("secret.png", encoded("png"));
  const auto drawn = reader->draw_svg(
      "<svg xmlns='http://www.w3.org/2000/svg' viewBox='0 0 20 10'><image width='20' height='10' "
      "href='file://" +
          path + "'/></svg>",
      {100, 100});
  ASSERT_TRUE(drawn);
  // The drawing itself succeeds at 100 by 50, and all of its 5000 pixels are empty. The file named
  // is a real picture, so colours would show if it had been read.
  EXPECT_EQ(std::ranges::count((*drawn)->pixels, 0U), 5000);
}

}  // namespace
}  // namespace tarv::ui
