/*
 * Runs collectBlocks on JSON text and compares a short line per image: media type, whether it has
 * data, and the host's name for it. Where the call fails, the error's name takes the place of the
 * lines. The table covers single blocks and labels, the part after it the limits on count, bytes
 * and sides.
 */
#include "engine/conversation/image_blocks.h"

#include <gmock/gmock.h>

#include "engine/base/digest/base64.h"

namespace tarv::images {
namespace {

// The signature is enough for the type. At 8 bytes it is too short for a size, which fits lets
// pass.
const std::string gif = base64::encode("GIF89a..");

std::string collected(std::string_view content) {
  auto value = json::parse(content);
  auto images = collectBlocks(*value->array());
  if (!images) return std::string(errorName(images.error()));
  std::string text;
  for (const ToolImage& image : *images)
    text += image.mediaType + (image.base64 ? " data " : " ") + image.sourceRef + ";";
  return text;
}

std::string image(std::string_view members) {
  return R"({"type":"image",)" + std::string(members) + "}";
}

TEST(ImageBlocks, AreFoundAndChecked) {
  std::string data = R"("data":")" + gif + "\"";
  std::string resource = R"({"type":"resource","resource":{"blob":")" + gif + R"(","mimeType":"image/gif"}})";
  // A wrong image label is corrected from the bytes, while a label that is no image is passed
  // over. The line break in the base64 is removed before its length is checked. AAAA decodes but
  // has no known signature; AAA isn't a multiple of four. A number as data is an error in an image
  // block, but not in a resource.
  const std::pair<std::string, std::string_view> cases[] = {
      {R"({"type":"text","text":"x"},5)", ""},
      {image(data + R"(,"mimeType":"image/gif")") + "," + resource, "image/gif data ;image/gif data ;"},
      {image(data + R"(,"mimeType":"text/html")"), ""},
      {image(data + R"(,"mimeType":"image/png")"), "image/gif data ;"},
      {image(R"("data":")" + gif.substr(0, 4) + R"(\n)" + gif.substr(4) + R"(","mimeType":"image/jpg")") +
           "," + image(R"("data":"AAA","mimeType":"image/png")"),
       "image/gif data ;"},
      {image(R"("data":"AAAA","mimeType":"image/png")"), "UnsupportedImageType"},
      {image(R"("data":"AAA","mimeType":"image/png")"), "InvalidImage"},
      {image(R"("data":5,"mimeType":"image/png")"), "InvalidImage"},
      {image(data), "InvalidImage"},
      {image(R"("sourceRef":"shot 1","mimeType":"image/png")"), "image/png shot 1;"},
      {image(R"("source_ref":"shot 1","mimeType":"image/png")"), "image/png shot 1;"},
      {image(R"("sourceRef":"shot 1","mimeType":"image/bmp")"), "InvalidImage"},
      {image(R"("sourceRef":"a\tb","mimeType":"image/png")"), "InvalidImage"},
      {R"({"type":"resource","resource":{"blob":5,"mimeType":"image/png"}})", ""},
  };
  for (const auto& [content, expected] : cases)
    EXPECT_EQ(collected("[" + content + "]"), expected) << content;
  std::string nine = resource;
  // With the one before the loop that makes nine, and the ninth is dropped.
  for (int i = 0; i < 8; ++i) nine += "," + resource;
  EXPECT_EQ(std::ranges::count(collected("[" + nine + "]"), ';'), 8);
  // 3,300,006 bytes are 4,400,008 characters of base64. One is within the limit of 8,388,608, two
  // are not; the second is then dropped without an error, since an image is left.
  const std::string large = image(R"("mimeType":"image/gif","data":")" +
                                  base64::encode("GIF89a" + std::string(3'300'000, '\1')) + "\"");
  // The length is given because the text holds zero bytes. 28 23 is a width of 9000, over the 8000
  // allowed, so a JPEG copy comes back.
  const std::string wide("GIF89a\x28\x23\1\0\x80\0\0\xff\xff\xff\0\0\0,\0\0\0\0\1\0\1\0\0\2\2D\1\0;", 35);
  EXPECT_EQ(collected("[" + image(R"("mimeType":"image/gif","data":")" + base64::encode(wide) + "\"") + "]"),
            "image/jpeg data ;");
  EXPECT_EQ(collected("[" + large + "]"), "image/gif data ;");
  EXPECT_EQ(collected("[" + large + "," + large + "]"), "image/gif data ;");
}

}  // namespace
}  // namespace tarv::images
