/*
 * Plays tiny packs through the sprite element and reads back which frame is on screen. Each test
 * writes its packs into a folder of assets. A frame of one byte is decoded to a picture of one
 * pixel, so an animation that was played reads as a string such as "abbd". Time moves on through
 * test.advance, which fixes the frame to expect at each moment. The last tests call the loader and
 * the parser directly, without showing a window.
 */
#include "src/ui/sprite.h"

#include <gtest/gtest.h>

#include "engine/base/files/test_folder.h"
#include "src/ui/test_app.h"

namespace tarv::ui {
namespace {

// A "frame" is one byte: the alpha and brightness of a picture of one pixel; "!" can't be decoded.
class Frames : public ImageReader {
 public:
  std::optional<PixelSize> size(const std::string&) override { return std::nullopt; }
  Picture read(const std::string&, Size, Fit) override { return nullptr; }
  Picture decode(std::string_view bytes, const ImageLimits&) override {
    if (bytes == "!") return nullptr;
    const std::uint32_t light = static_cast<std::uint8_t>(bytes[0]);
    // Copies the byte into all four channels, 'a' (0x61) giving 0x61616161, so frame() can get the
    // letter back from the pixel's low byte.
    return std::make_shared<RenderImage>(RenderImage{1, 1, {light * 0x01010101}});
  }
  std::expected<Picture, std::string> draw_svg(const std::string&, Size) override {
    return std::unexpected("");
  }
};

std::string pack_of(std::string_view frames, int fps) {
  std::string out = "TSPR";
  // Writes the low `size` bytes, lowest first: number(10, 2) gives 0A 00.
  const auto number = [&](std::size_t value, int size) {
    for (int i = 0; i < size; i++) out += static_cast<char>(value >> 8 * i);
  };
  number(static_cast<std::size_t>(fps), 2);
  number(frames.size(), 2);
  for (std::size_t i = 0; i < frames.size(); i++) number(1, 4);
  return out += frames;
}

class SpriteTest : public testing::Test {
 protected:
  SpriteTest() {
    (void)fs::makeDir(folder.folder(), "character");
    test.platform.assets_folder = folder.path();
    test.platform.image_reader = std::make_unique<Frames>();
  }
  void add(const std::string& layer, std::string_view frames, int fps = 10) const {
    folder.write("character/" + layer + ".pack", pack_of(frames, fps));
  }
  void show(Sprite::Properties properties) {
    now = std::move(properties);
    now.id = "pet";
    now.size = 200;
    // The view reads `now` at each render, after this call has returned, so it has to be a member.
    test.show([this](Window& window) { return Box().child(Sprite(now, window)); });
  }
  // The letter of the first picture that "pet" paints, or 0 when it paints none.
  char frame() {
    for (const Primitive* p : test.primitives("pet")) {
      if (const auto* image = std::get_if<ImageShape>(&p->shape))
        return static_cast<char>(image->image->pixels[0]);
    }
    return 0;
  }
  std::string played(int count) {
    std::string out;
    for (int i = 0; i < count; i++) {
      // Read before time moves, so the first letter is the frame at the start. A step of 100 ms is
      // one frame at the default 10 fps.
      out += frame();
      test.advance(100);
    }
    return out;
  }

  TestFolder folder;
  TestApp test;
  Sprite::Properties now;
};

TEST_F(SpriteTest, PlaysOnceThenLoopsTheNextAndPassesOverDamagedFrames) {
  add("tarv-wave", "ab!d");
  add("tarv-idle", "xyz");
  show({.key = "tarv-wave", .then = "tarv-idle"});
  // The damaged third frame leaves "b" standing for its turn; after "d" come two rounds of "xyz".
  EXPECT_EQ(played(10), "abbdxyzxyz");
}

TEST_F(SpriteTest, StandsStillWhenAskedOrWhileNobodyLooks) {
  add("tarv-idle", "xyz");
  show({.key = "tarv-idle", .still = true});
  EXPECT_EQ(played(3), "xxx");
  show({.key = "tarv-idle"});
  EXPECT_EQ(played(2), "xy");
  test.platform.is_active = false;
  const char stopped = frame();
  test.advance(1000);
  EXPECT_EQ(frame(), stopped);
  test.platform.is_active = true;
  // A round of three frames takes 300 ms. 450 ms ends in the middle of one, where a whole number
  // of rounds would show the same frame again.
  test.advance(450);
  EXPECT_NE(frame(), stopped);
}

TEST_F(SpriteTest, EndsWithItsElement) {
  add("tarv-idle", "xyz");
  bool is_there = true;
  test.show([&](Window& window) {
    Box out;
    if (is_there) out.child(Sprite({.id = "pet", .key = "tarv-idle", .size = 50}, window));
    return out;
  });
  test.advance(150);
  // A timer that is due later is the sign of a sprite still playing; none may be left once the
  // element is gone.
  EXPECT_TRUE(test.app.executor().next_due());
  is_there = false;
  test.app.set_global(1);  // every view renders again
  test.advance(200);
  EXPECT_FALSE(test.app.executor().next_due());
}

TEST_F(SpriteTest, LayersLieOverEachOtherAndMustAllBeThere) {
  add("fur-idle", "\x40\x40");
  add("hat-idle", "\xff\x80");
  add("slow-idle", "ab", 5);
  const sprite::Packs packs(folder.path());
  Frames frames;
  const auto pack = packs.load("fur+hat-idle");
  ASSERT_TRUE(pack);
  EXPECT_EQ(sprite::frame_image(*pack, 0, frames)->pixels[0], 0xFFFFFFFF);
  // 0x80 over 0x40 with half of it showing through: 128 + 64 * 127 / 255 is 160, or 0xA0.
  EXPECT_EQ(sprite::frame_image(*pack, 1, frames)->pixels[0], 0xA0A0A0A0);
  EXPECT_FALSE(sprite::frame_image(*pack, 2, frames));
  // Another frame rate, an empty layer name, a pack that doesn't exist, and a path that would
  // reach a real file if its dots were followed.
  for (const char* key : {"fur+slow-idle", "fur++hat-idle", "nobody-idle", "../character/fur-idle"})
    EXPECT_FALSE(packs.load(key)) << key;
  EXPECT_EQ(packs.pick_variant(170, "fur-idle"), "fur-idle");
  add("fur-idle-small", "a");
  EXPECT_EQ(packs.pick_variant(170, "fur-idle"), "fur-idle-small");
  EXPECT_EQ(packs.pick_variant(170.5F, "fur-idle"), "fur-idle");
}

TEST_F(SpriteTest, ADamagedPackIsRefusedWhole) {
  const std::string good = pack_of("abc", 10);
  EXPECT_EQ(sprite::parse_pack(good + "more")->frames.size(), 3U);
  // Every shorter piece must fail, down to the empty string, while bytes after the last frame are
  // let through.
  for (std::size_t length = 0; length < good.size(); length++)
    EXPECT_FALSE(sprite::parse_pack(good.substr(0, length))) << length;
  EXPECT_FALSE(sprite::parse_pack(pack_of("abc", 0)));
  EXPECT_FALSE(sprite::parse_pack(pack_of("", 10)));
}

}  // namespace
}  // namespace tarv::ui
