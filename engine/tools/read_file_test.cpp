/*
 * Runs read_file on real files in a temporary folder, through the same parse, check and run steps
 * as a call, and compares the answers word for word where it can. The fixture keeps one context
 * and one registry for a whole test, so a receipt can be looked at after the read that left it.
 * The FirstFrame tests leave the tool aside and hand small handmade GIF, WebP and PNG data
 * straight to the code that picks a still picture out of an animation.
 */
#include <fmt/core.h>
#include <gmock/gmock.h>

#include "engine/base/digest/base64.h"
#include "engine/base/files/test_folder.h"
#include "engine/conversation/first_frame.h"
#include "engine/conversation/images.h"
#include "engine/conversation/tool_context.h"
#include "engine/tools/read_registry.h"
#include "engine/tools/rows.h"
#include "tests/support/fuzz.h"

namespace tarv {
namespace {

using namespace std::string_literals;
using testing::HasSubstr;

class ReadFileTest : public testing::Test {
 protected:
  // Parsing must succeed and check must find no mistake, as the results are used without a further
  // test. Errors of the tool itself still come back as text in the output.
  ToolOutput read(std::string_view arguments) {
    context.workspaceRoot = folder.path();
    context.reads = &reads;
    auto request = toolRows::readFile.parse(context, arguments);
    EXPECT_FALSE((*request)->check(context));
    return (*request)->run(context).value();
  }

  TestFolder folder;
  ReadRegistry reads;
  ToolContext context;
};

TEST_F(ReadFileTest, ShowsAWindowAndWhatIsLeft) {
  std::string twenty;
  for (int i = 1; i <= 20; ++i) twenty += "line\n";
  folder.write("f", twenty);
  folder.write("empty", "");
  // The carriage return belongs to the line and the last line has no newline; the answer has to
  // show both lines all the same.
  folder.write("crlf", "a\r\nb");
  // The line has 2004 bytes, as each é takes two. It is longer than the usual 2000 but has to come
  // back whole, because the answer has room for it.
  folder.write("long", "é" + std::string(2000, 'x') + "é\n");
  // This line is too long for the room, so the usual limit of 2000 bytes applies.
  folder.write("longer", std::string(30'000, 'x') + "\n");
  folder.write("latin", "caf\xe9\n");
  folder.write("binary", "\xff\0x"s);
  folder.write("nul", "a\0b"s);
  // In the first case the numbers 8 and 9 are padded to the width of 10, so that the tabs line up.
  const std::pair<std::string_view, std::string> cases[] = {
      {R"({"path":"f","start_line":8,"line_count":3})",
       "<path>f</path>\n<content>\n8 \tline\n9 \tline\n10\tline\n... [showing 3 of 20 lines; use "
       "start_line/line_count to read more.]\n</content>"},
      {R"({"path":"f","start_line":50})",
       "<path>f</path>\n<content>\n... [start_line 50 is beyond end of file; total lines 20]\n</content>"},
      {R"({"path":"empty"})", "<path>empty</path>\n<content>\n</content>"},
      {R"({"path":" crlf\n"})", "<path>crlf</path>\n<content>\n1\ta\r\n2\tb\n</content>"},
      {R"({"path":"long"})", "<path>long</path>\n<content>\n1\té" + std::string(2000, 'x') + "é\n</content>"},
      {R"({"path":"longer"})",
       "<path>longer</path>\n<content>\n1\t" + std::string(2000, 'x') +
           "... (line truncated)\n... [lines end here at 2000 bytes; shell shows the rest: sed -n 1p FILE | "
           "cut -b2001-]\n</content>"},
      {R"({"path":"latin"})",
       "<path>latin</path>\n<content>\n1\tcaf\xef\xbf\xbd\n</content>\n<notice>The file isn't UTF-8: "
       "\xef\xbf\xbd stands for bytes that are no character.</notice>"},
      {R"({"path":"binary"})", "<path>binary</path>\n<content>binary file omitted (3 bytes)</content>"},
      {R"({"path":"nul"})", "<path>nul</path>\n<content>binary file omitted (3 bytes)</content>"},
  };
  for (const auto& [arguments, answer] : cases) EXPECT_EQ(read(arguments).text, answer);

  // The receipt is that of the last case, whose content was left out as binary.
  EXPECT_FALSE(context.receipt->wholeContent);
  (void)read(R"({"path":"f"})");
  EXPECT_TRUE(context.receipt->wholeContent);
}

TEST_F(ReadFileTest, LargeFilesAreCutBetweenCharacters) {
  // One round adds 7 bytes, so the text ends at 10,485,762 bytes, two more than 10 MiB. The limit
  // falls in the middle of the last é, and the cut has to move back by one byte.
  std::string text;
  while (text.size() <= 10u << 20) text += "ééé\n";
  folder.write("f", text);
  EXPECT_THAT(read(R"({"path":"f","line_count":1})").text, HasSubstr("file snapshot was capped before EOF."));
  // A start far behind the last line read must bring up the read limit, since the file goes on
  // after it.
  EXPECT_THAT(read(R"({"path":"f","start_line":99999999})").text, HasSubstr("reads only the first 10 MiB"));
}

TEST_F(ReadFileTest, FailuresNameThePath) {
  // A folder exists but can't be read as a file, so it gets another message than a path that leads
  // nowhere.
  ASSERT_TRUE(fs::makeDir(folder.folder(), "folder"));
  EXPECT_THAT(read(R"({"path":"folder"})").text, HasSubstr("read_file requires a regular file"));
  EXPECT_THAT(read(R"({"path":"none"})").text, HasSubstr(R"("path":"none","error":"FileNotFound")"));
}

// A chunk is a four-byte length, the name, the content and four bytes in place of a checksum, 12
// bytes more than its content. Only the lowest length byte is filled, so the content has to stay
// short.
std::string pngChunk(std::string_view name, std::string_view content) {
  return "\0\0\0"s + static_cast<char>(content.size()) + std::string(name) + std::string(content) + "crc!";
}

TEST_F(ReadFileTest, ImagesAreAttached) {
  const std::string signature = "\x89PNG\r\n\x1a\n";
  const std::string size = "\0\0\0\x02\0\0\0\x03\x08\x06\0\0\0"s;
  const std::string still =
      signature + pngChunk("IHDR", size) + pngChunk("IDAT", "data") + pngChunk("IEND", "");
  folder.write("still.png", still);
  auto answer = read(R"({"path":"still.png"})");
  EXPECT_EQ(answer.text,
            fmt::format("<path>still.png</path>\n<content>image attached (image/png, {} bytes)</content>",
                        still.size()));
  ASSERT_EQ(answer.images.size(), 1u);
  // A small still picture is passed on byte for byte, even with its made-up checksums.
  EXPECT_EQ(base64::decode(*answer.images[0].base64), still);

  // The acTL chunk makes this an animation, with its first frame in IDAT and a later one in fdAT.
  folder.write("moving.png", signature + pngChunk("IHDR", size) + pngChunk("acTL", "12345678") +
                                 pngChunk("fcTL", "x") + pngChunk("IDAT", "data") + pngChunk("fdAT", "more") +
                                 pngChunk("IEND", ""));
  answer = read(R"({"path":"moving.png"})");
  EXPECT_THAT(answer.text, HasSubstr("the first frame only"));
  // All chunks about the animation are gone. The end chunk has a real checksum instead of "crc!",
  // so it is written anew and not copied.
  EXPECT_EQ(base64::decode(*answer.images.at(0).base64),
            signature + pngChunk("IHDR", size) + pngChunk("IDAT", "data") + "\0\0\0\0IEND\xae\x42\x60\x82"s);

  const std::string dot = "\xff\xff\xff\0\0\0,\0\0\0\0\1\0\1\0\0\2\2D\1\0;"s;
  // GIF puts the low byte first: 0x28 + 0x23 * 256 = 40 + 8960 = 9000.
  folder.write("wide.gif", "GIF89a\x28\x23\1\0\x80\0\0"s + dot);  // 9000 pixels, of which it paints one
  answer = read(R"({"path":"wide.gif"})");
  // The width shrinks by 4.5, and the height stays at 1 because a picture needs at least one row.
  EXPECT_THAT(answer.text, HasSubstr("a smaller copy, 2000x1 pixels of 9000x1"));
  EXPECT_EQ(answer.images.at(0).mediaType, "image/jpeg");
  // Eight bytes of signature and a 25-byte header chunk make the 33 bytes in the message. No
  // picture data follows.
  folder.write("broken.png", signature + pngChunk("IHDR", "\0\0\x23\x28\0\0\0\x03\x08\x06\0\0\0"s));
  EXPECT_THAT(read(R"({"path":"broken.png"})").text,
              HasSubstr("image not attached: image/png (33 bytes); it is broken"));
}

TEST(FirstFrame, OfGifAndWebp) {
  using Kind = images::FirstFrame::Kind;
  const std::string head = "GIF89a\1\0\1\0\0\0\0"s, loop = "!\xff\x01x\0"s, delay = "!\xf9\x01y\0"s;
  const std::string picture = ",\0\0\0\0\1\0\1\0\0\x02\x01z\0"s;
  // With one picture, the loop and delay blocks alone don't make an animation.
  EXPECT_EQ(images::firstFrame("image/gif", head + loop + delay + picture + ";").kind, Kind::still);
  const auto gif = images::firstFrame("image/gif", head + loop + delay + picture + delay + picture + ";");
  // The loop block and the second frame are dropped; the delay block in front of the first picture
  // stays with it.
  EXPECT_EQ(gif.content, head + delay + picture + ";");

  // WebP chunks have the length after the name, low byte first, and are padded to an even size.
  // The padding isn't counted: "abc" has length 3 but takes 4 bytes.
  const auto chunk = [](std::string_view name, std::string_view content) {
    return std::string(name) + static_cast<char>(content.size()) + "\0\0\0"s + std::string(content) +
           (content.size() % 2 ? "\0"s : "");
  };
  // The 5 and 6 in the frame's header have to turn up in the VP8X chunk of the result, which takes
  // its size from the frame.
  const std::string frame = "\0\0\0\0\0\0\x05\0\0\x06\0\0\0\0\0\0"s + chunk("VP8 ", "abc");
  const std::string webp = "RIFF\0\0\0\0WEBP"s + chunk("VP8X", "\x02\0\0\0\0\0\0\0\0\0"s);
  // The header announces an animation but no frame follows.
  EXPECT_EQ(images::firstFrame("image/webp", webp).kind, Kind::unreadable);
  EXPECT_EQ(images::firstFrame("image/webp", webp + chunk("ANMF", frame)).content,
            chunk("RIFF", "WEBP" + chunk("VP8X", "\0\0\0\0\x05\0\0\x06\0\0"s) + chunk("VP8 ", "abc")));
  EXPECT_EQ(images::firstFrame("image/webp", "RIFF\0\0\0\0WEBP"s + chunk("VP8 ", "abc")).kind, Kind::still);
}

// No result is compared: the test is that changed bytes don't bring the parser down. As in the
// tool, only data with a recognised type gets there.
TEST(FirstFrame, DamagedImagesDoNoHarm) {
  const std::string png =
      "\x89PNG\r\n\x1a\n" + pngChunk("acTL", "12345678") + pngChunk("IDAT", "data") + pngChunk("IEND", "");
  const std::string picture = ",\0\0\0\0\1\0\1\0\x80______\x02\x01z\0"s;
  const std::string gif = "GIF89a\1\0\1\0\x80\0\0______!\xf9\x01y\0"s + picture + picture + ";";
  const std::string webp = "RIFF\0\0\0\0WEBPANMF\x1c\0\0\0________________VP8 \x03\0\0\0abc\0"s;
  test::fuzz({png, gif, webp}, [](std::string_view bytes) {
    const std::string_view type = images::mediaTypeOf(bytes);
    if (!type.empty()) (void)images::firstFrame(type, bytes);
  });
}

}  // namespace
}  // namespace tarv
