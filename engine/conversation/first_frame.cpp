/*
 * Takes the first picture out of an animated PNG, GIF or WebP and writes it as a still image of
 * the same format. firstFrame picks the routine by media type; each walks the blocks of its
 * format, with the take functions cutting a chunk off the front of a view that shrinks. The blocks
 * are copied as they are and never decoded, so only the container around the picture changes.
 * Content that needs no rebuilding, or other media types, gives a result without new content.
 */
#include "engine/conversation/first_frame.h"

#include <cstdint>
#include <optional>

namespace tarv::images {
namespace {

using namespace std::string_literals;
using namespace std::string_view_literals;
using Kind = FirstFrame::Kind;

// Through unsigned char, since a plain char of 0x80 or more may be negative and would spoil the
// shifts.
unsigned byteAt(std::string_view bytes, std::size_t at) {
  return static_cast<unsigned char>(bytes[at]);
}

// Length, name, content and, behind it, padding or a checksum.
struct Chunk {
  // Views into the source bytes, valid as long as those are; `whole` is filled only for PNG.
  std::string_view name, content, whole;
};

// Takes a chunk off the text; nothing when it runs past the end.
std::optional<Chunk> takePngChunk(std::string_view& bytes) {
  // Four bytes each for length, name and checksum, which an empty chunk has too.
  if (bytes.size() < 12) return std::nullopt;
  std::size_t length = 0;
  for (std::size_t i = 0; i < 4; ++i) length = length << 8 | byteAt(bytes, i);
  // The 12 is subtracted from the size and not added to the length, so the check cannot wrap
  // around.
  if (length > bytes.size() - 12) return std::nullopt;
  Chunk chunk{bytes.substr(4, 4), bytes.substr(8, length), bytes.substr(0, length + 12)};
  bytes.remove_prefix(length + 12);
  return chunk;
}

std::optional<Chunk> takeRiffChunk(std::string_view& bytes) {
  if (bytes.size() < 8) return std::nullopt;
  std::size_t length = 0;
  // Runs from byte 7 down to 4, because RIFF stores the low byte first.
  for (std::size_t i = 8; i-- > 4;) length = length << 8 | byteAt(bytes, i);
  if (length > bytes.size() - 8) return std::nullopt;
  Chunk chunk{bytes.substr(0, 4), bytes.substr(8, length), {}};
  // Content of odd length is followed by a padding byte that the length leaves out; min allows for
  // its absence at the end.
  bytes.remove_prefix(std::min(bytes.size(), 8 + length + length % 2));
  return chunk;
}

FirstFrame firstPngFrame(std::string_view png) {
  for (std::string_view rest = png.substr(8);;) {
    const auto chunk = takePngChunk(rest);
    // The animation chunk acTL has to come before the image data, so reaching IDAT first means a
    // still picture.
    if (!chunk || chunk->name == "IDAT" || chunk->name == "IEND") return {};
    if (chunk->name == "acTL") break;
  }
  std::string frame(png.substr(0, 8));
  bool hasData = false;
  for (std::string_view rest = png.substr(8);;) {
    // What follows the data may be cut off.
    if (hasData && rest.size() >= 8 && rest.substr(4, 4) != "IDAT") break;
    const auto chunk = takePngChunk(rest);
    if (!chunk || chunk->name == "IEND") return {Kind::unreadable, {}};
    hasData |= chunk->name == "IDAT";
    // Chunks are copied whole, so their checksums still hold; only the three animation chunks are
    // dropped.
    if (chunk->name != "acTL" && chunk->name != "fcTL" && chunk->name != "fdAT") frame += chunk->whole;
  }
  // The sv suffix keeps the leading zeros, which are the length of the empty end chunk.
  return {Kind::rebuilt, frame += "\0\0\0\0IEND\xae\x42\x60\x82"sv};
}

// The length of a GIF's colour table, told by the byte that announces it.
std::size_t colorTable(unsigned packed) {
  // Three bytes a colour: a packed byte of 0x81 gives 3 << 2, or 12 bytes for four colours.
  return packed & 0x80 ? 3u << ((packed & 7) + 1) : 0;
}

// Where the block at `at` ends; nothing when it runs past the end or is none.
std::optional<std::size_t> gifBlockEnd(std::string_view gif, std::size_t at) {
  if (gif[at] == ',') {
    if (gif.size() - at < 10) return std::nullopt;
    // The descriptor has 10 bytes, the last announcing a local colour table; the final 1 is the
    // code size before the data.
    at += 10 + colorTable(byteAt(gif, at + 9)) + 1;
  } else if (gif[at] == '!') {
    at += 2;
  } else {
    return std::nullopt;
  }
  // Data comes in sub-blocks, each led by its length, and a length of zero closes them.
  while (at < gif.size()) {
    const unsigned length = byteAt(gif, at++);
    if (length == 0) return at;
    at += length;
  }
  return std::nullopt;
}

FirstFrame firstGifFrame(std::string_view gif) {
  if (gif.size() <= 13) return {};
  std::size_t at = 13 + colorTable(byteAt(gif, 10));
  std::string frame(gif.substr(0, at));
  std::size_t frameEnd = 0;  // in `frame`, once it has a picture
  while (at < gif.size()) {
    const bool image = gif[at] == ',';
    // Only a second picture proves an animation. Cutting at frameEnd drops extensions copied since
    // the first picture, and ';' ends the file.
    if (image && frameEnd) return {Kind::rebuilt, frame.substr(0, frameEnd) + ';'};
    const auto end = gifBlockEnd(gif, at);
    if (!end) break;
    // How often the animation repeats means nothing any more.
    if (!(gif[at] == '!' && gif[at + 1] == '\xff')) frame += gif.substr(at, *end - at);
    if (image) frameEnd = frame.size();
    at = *end;
  }
  return {};
}

void appendRiffChunk(std::string& out, std::string_view name, std::string_view content) {
  out += name;
  // Low byte first, to match takeRiffChunk.
  for (int shift = 0; shift < 32; shift += 8) out += static_cast<char>(content.size() >> shift);
  out += content;
  // The padding is not part of the length: 5 bytes of content are written with length 5 and take
  // up 14 bytes in all.
  if (content.size() % 2) out += '\0';
}

FirstFrame firstWebpFrame(std::string_view webp) {
  bool animated = false;
  std::string_view frame;
  for (std::string_view rest = webp.substr(12); frame.empty();) {
    const auto chunk = takeRiffChunk(rest);
    if (!chunk) return {animated ? Kind::unreadable : Kind::still, {}};
    // Bit 2 of the first VP8X byte marks an animation; with it set, a missing frame is unreadable
    // and not still.
    if (chunk->name == "VP8X" && !chunk->content.empty()) animated |= (chunk->content[0] & 2) != 0;
    if (chunk->name == "ANMF") {
      if (chunk->content.size() < 16) return {Kind::unreadable, {}};
      frame = chunk->content;
    }
  }
  std::string_view alpha;
  std::optional<Chunk> image;
  // A frame's own chunks start after its 16 header bytes. Alpha comes before the picture, so the
  // search can stop at the picture.
  for (std::string_view rest = frame.substr(16); !image;) {
    const auto chunk = takeRiffChunk(rest);
    if (!chunk) return {Kind::unreadable, {}};
    if (chunk->name == "ALPH") alpha = chunk->content;
    if (chunk->name == "VP8 " || chunk->name == "VP8L") image = chunk;
  }
  const bool lossless = image->name == "VP8L";
  std::string chunks = "WEBP";
  // The flag 0x10 announces transparency. Bytes 6 to 11 of the frame hold width and height in the
  // form VP8X uses, so they are copied unchanged.
  const std::string head =
      (lossless || !alpha.empty() ? "\x10\0\0\0"s : "\0\0\0\0"s) + std::string(frame.substr(6, 6));
  appendRiffChunk(chunks, "VP8X", head);
  // A lossless picture carries its own transparency, so a separate ALPH chunk goes only with a
  // lossy one.
  if (!alpha.empty() && !lossless) appendRiffChunk(chunks, "ALPH", alpha);
  appendRiffChunk(chunks, image->name, image->content);
  FirstFrame result{Kind::rebuilt, {}};
  // Wrapped last, because the outer length must count "WEBP" and all chunks behind it.
  appendRiffChunk(result.content, "RIFF", chunks);
  return result;
}

}  // namespace

FirstFrame firstFrame(std::string_view mediaType, std::string_view content) {
  if (mediaType == "image/png") return firstPngFrame(content);
  if (mediaType == "image/gif") return firstGifFrame(content);
  if (mediaType == "image/webp") return firstWebpFrame(content);
  return {};
}

}  // namespace tarv::images
