/*
 * Checks when pictures are read, in which sizes, and what shows meanwhile. A fake reader takes the
 * place of the platform's: it notes its calls and makes pictures without decoding files. The tests
 * show elements in a test window, move its clock past the timers of the image store, and then
 * compare the noted reads with the image shapes in the scene.
 */
#include "src/ui/images.h"

#include <gtest/gtest.h>

#include "engine/base/files/test_folder.h"
#include "src/ui/test_app.h"

namespace tarv::ui {
namespace {

// Pictures of 400 by 300; "bad" in a name is a file whose head is all that's good.
class FakeReader : public ImageReader {
 public:
  std::optional<PixelSize> size(const std::string& path) override {
    sizes++;
    return path.ends_with("none") ? std::nullopt : std::optional(PixelSize{400, 300});
  }
  Picture read(const std::string& path, Size box, Fit fit) override {
    // Notes the bare name, so that tests can compare it without knowing the folder.
    reads.push_back(path.substr(path.rfind('/') + 1));
    if (path.ends_with("bad")) return nullptr;
    const auto [width, height] = fitted({400, 300}, box, fit);
    auto picture = std::make_shared<RenderImage>(RenderImage{width, height, {}});
    // The pixels are really there, because the store counts its memory by their number, at 4 bytes
    // each.
    picture->pixels.resize(static_cast<std::size_t>(width * height));
    return picture;
  }
  Picture decode(std::string_view, const ImageLimits&) override { return nullptr; }
  std::expected<Picture, std::string> draw_svg(const std::string&, Size) override {
    return std::unexpected("");
  }
  int sizes = 0;
  std::vector<std::string> reads;
};

class ImagesTest : public testing::Test {
 protected:
  ImagesTest() {
    auto made = std::make_unique<FakeReader>();
    // The platform takes ownership in the next step; this pointer stays for looking at the counts.
    reader = made.get();
    test.platform.image_reader = std::move(made);
  }
  // The first image among the element's primitives, or null when there is none, as with a
  // placeholder.
  const ImageShape* shown(std::string_view id) {
    for (const Primitive* p : test.primitives(id)) {
      if (const auto* image = std::get_if<ImageShape>(&p->shape)) return image;
    }
    return nullptr;
  }
  // Writing the same name again gives the file a new modification time, by which the store notices
  // a change.
  std::string file(const std::string& name) const {
    folder.write(name, "x");
    return folder.path(name);
  }

  TestFolder folder;
  TestApp test;
  FakeReader* reader;
};

TEST_F(ImagesTest, APlaceholderHoldsThePlaceUntilThePictureIsReadInTheSizeThatShows) {
  test.platform.scale = 2;
  const std::string path = file("a");
  test.show([&](Window&) {
    return Box("root").align(Align::start).child(Box("photo").width(200).child(Image(path)));
  });
  EXPECT_TRUE(reader->reads.empty());
  EXPECT_EQ(test.window->scene().primitives.size(), 1U);
  // The head alone settles the place: 200 wide at 400 to 300 makes 150 high.
  EXPECT_EQ(test.window->scene().primitives[0].bounds.height, 150);
  ASSERT_TRUE(shown("photo"));
  // 200 logical pixels at a scale of 2 are 400 device pixels.
  EXPECT_EQ(shown("photo")->image->width, 400);
  test.window->redraw();
  test.draw();
  EXPECT_EQ(reader->reads.size(), 1U);
  // The file's time is the same at the second frame, so its head is not read again.
  EXPECT_EQ(reader->sizes, 1);
}

TEST_F(ImagesTest, WhatCannotBeReadShowsAPlaceholderAndIsNotTriedAgain) {
  const std::vector<std::string> paths = {file("bad"), file("none"), folder.path("missing")};
  for (const std::string& path : paths) {
    test.show([&](Window&) { return Box("photo").child(Image(path)); });
    for (int i = 0; i < 3; i++) {
      test.window->redraw();
      test.draw();
    }
    EXPECT_FALSE(shown("photo"));
    EXPECT_EQ(test.primitives("photo").size(), 2U) << path;  // a ground and an icon
  }
  // The other two never get as far as a read: "none" has no size, and "missing" is no file at all.
  EXPECT_EQ(reader->reads, (std::vector<std::string>{"bad"}));
}

TEST_F(ImagesTest, AChangedFileIsReadAnewAndTheOldPictureStaysUntilThen) {
  const std::string path = file("a");
  test.show([&](Window&) { return Box("photo").child(Image(path)); });
  EXPECT_TRUE(shown("photo"));
  // Lets the file time move on even where it is kept coarsely; with an equal time the store would
  // see no change.
  std::this_thread::sleep_for(std::chrono::milliseconds(20));
  file("a");
  test.app.set_global(1);  // every view renders again
  (void)test.window->draw();
  EXPECT_TRUE(std::holds_alternative<ImageShape>(test.window->scene().primitives.at(0).shape));
  // The new read waits for 120 ms since there is an old picture to show; the clock has not moved
  // yet.
  EXPECT_EQ(reader->reads.size(), 1U);
  test.advance(200);
  EXPECT_EQ(reader->reads.size(), 2U);
}

TEST_F(ImagesTest, APictureThatGrowsIsReadAgainOnceItStandsStill) {
  const std::string path = file("a");
  test.show([&](Window&) { return Box("photo").full_size().child(Image(path).full_size()); }, 100, 100);
  // Twenty steps of 16 ms are 320 ms, well beyond the 120 ms of waiting. Still nothing is read, as
  // every step asks for another box and the request of the frame before is dropped.
  for (float size = 100; size < 300; size += 10) {
    test.window->resized({size, size});
    test.advance(16);
    EXPECT_EQ(shown("photo")->image->width, 100);
  }
  test.advance(200);
  // The last step was 290, so that is the size read; those between were skipped.
  EXPECT_EQ(shown("photo")->image->width, 290);
  EXPECT_EQ(reader->reads.size(), 2U);
}

TEST_F(ImagesTest, AFileThatShowsInTwoSizesIsReadInBoth) {
  const std::string path = file("a");
  test.show([&](Window&) {
    return Box()
        .child(Box("small").size(40).child(Image(path)))
        .child(Box("large").size(90).child(Image(path)));
  });
  // Set after the first frame, so the sizes for a scale of 1 may be read before those for 2. The
  // limit of 5 reads below leaves room for that.
  test.platform.scale = 2;
  for (int i = 0; i < 30; i++) {
    test.window->redraw();  // something else moves all the time
    test.advance(16);
  }
  // 40 and 90 logical pixels, doubled. The constant repainting renews both requests rather than
  // starting their wait afresh.
  EXPECT_EQ(shown("small")->image->width, 80);
  EXPECT_EQ(shown("large")->image->width, 180);
  EXPECT_LE(reader->reads.size(), 5U);
}

TEST_F(ImagesTest, AListOfManyHoldsItsMemoryAndReadsOnlyWhatShows) {
  std::vector<std::string> paths;
  for (int i = 0; i < 500; i++) paths.push_back(file("photo" + std::to_string(i)));
  test.show([&](Window&) {
    return RowList("rows", paths.size(),
                   [&](std::size_t first, std::size_t count, Window&) {
                     std::vector<Element> out;
                     for (std::size_t i = first; i < first + count; i++)
                       out.push_back(Box(Id("row", i)).height(300).child(Image(paths[i]).size(300)));
                     return out;
                   })
        .fill_rest();
  });
  for (int i = 0; i < 200; i++) {
    test.wheel("rows", {0, -20});
    test.draw();
  }
  EXPECT_GT(reader->reads.size(), 100U);
  // A picture fitted into 300 by 300 has 300 by 225 pixels, or 270000 bytes. The store cuts back
  // to 32 MiB, about 124 of them; the rest up to 36 allows for those that show and can't be
  // dropped.
  EXPECT_LT(test.app.images().bytes(), 36U << 20);
  // Rows that rush by between two frames are not read.
  const std::size_t before = reader->reads.size();
  // Twenty frames without moving the clock: requests of the rows that have gone by are stale when
  // the queue is next looked at.
  for (int i = 0; i < 20; i++) {
    WheelEvent event;
    event.position = {10, 10};
    event.delta = {0, 2000};
    test.window->wheel(event);
    (void)test.window->draw();
  }
  test.draw();
  EXPECT_LT(reader->reads.size(), before + 8);
}

}  // namespace
}  // namespace tarv::ui
