/*
 * Decodes PNG, JPEG, GIF and WebP into RGB pixels, shrinking them on the way, and encodes such
 * pixels as JPEG, lowering the quality to meet a byte limit. The leading bytes choose the decoder.
 * Each decoder learns the picture's size first and refuses too many pixels before it allocates
 * room for them. PNG and GIF are unpacked at full size and then reduced, while JPEG and WebP can
 * shrink during decoding and have the higher limit. Transparent parts end up over white.
 */
#include "engine/fit_image/decode.h"

#include <gif_lib.h>
#include <png.h>
#include <turbojpeg.h>
#include <webp/decode.h>

namespace tarv::fit {
namespace {

// A few bytes can claim any size.
constexpr std::uint64_t mostPixels = 64'000'000, mostPixelsOfPhoto = 256'000'000;

using Decoded = std::expected<Pixels, Problem>;

std::uint64_t area(Size size) {
  // Widening one side first makes the product 64 bits wide, so two large sides cannot wrap to a
  // small area.
  return std::uint64_t{size.width} * size.height;
}

const std::uint8_t* bytesOf(std::string_view text) {
  return reinterpret_cast<const std::uint8_t*>(text.data());
}

Decoded decodePng(std::string_view bytes, std::uint32_t longest) {
  png_image image{.version = PNG_IMAGE_VERSION};
  if (!png_image_begin_read_from_memory(&image, bytes.data(), bytes.size()))
    return std::unexpected(Problem::broken);
  Pixels picture{{image.width, image.height}, {}};
  const bool fits = area(picture.size) <= mostPixels;
  bool read = false;
  if (fits) {
    const png_color white{255, 255, 255};
    // The format must be set before PNG_IMAGE_SIZE, which depends on it. As it has no alpha
    // channel, libpng blends transparent pixels with the white given below.
    image.format = PNG_FORMAT_RGB;
    picture.rgb.resize(PNG_IMAGE_SIZE(image));
    read = png_image_finish_read(&image, &white, picture.rgb.data(), 0, nullptr) != 0;
  }
  // Needed above all when the picture is too large: finish_read has not run then, and the reader's
  // memory is still held.
  png_image_free(&image);
  if (!read) return std::unexpected(fits ? Problem::broken : Problem::tooLarge);
  const Size size = shrunk(picture.size, longest);
  return reduce(std::move(picture), size);
}

// The camera's note in a JPEG's Exif segment; 1 when there is none.
unsigned orientationOf(std::string_view jpeg) {
  const auto big = [](std::string_view text, std::size_t at) {
    return unsigned{bytesOf(text)[at]} << 8 | bytesOf(text)[at + 1];
  };
  // Starts behind the two bytes that open a JPEG and walks from segment to segment. It stops at
  // the marker 0xda, where the compressed picture data begins.
  for (std::size_t at = 2; at + 4 <= jpeg.size() && jpeg[at] == '\xff' && jpeg[at + 1] != '\xda';) {
    // The stored length counts its own two bytes: 16 means 14 bytes of content. Taking at least 2
    // keeps a broken length of 0 or 1 from wrapping around.
    const std::string_view segment = jpeg.substr(at + 4, std::max(big(jpeg, at + 2), 2u) - 2);
    at += 4 + segment.size();
    // Six bytes of name and ten more guarantee that the byte order mark and the offset read below
    // exist.
    if (!segment.starts_with(std::string_view("Exif\0\0", 6)) || segment.size() < 16) continue;
    const std::string_view tiff = segment.substr(6);
    const bool little = tiff[0] == 'I';
    const auto number = [&](std::size_t offset) {  // of 16 bits; 0 beyond the end
      if (offset + 2 > tiff.size()) return 0u;
      const unsigned value = big(tiff, offset);
      // The bytes 06 00 are first read as 0x0600; swapped for little-endian they give 6.
      return little ? (value & 0xff) << 8 | value >> 8 : value;
    };
    // Of the 32-bit offset only the low half is read, which comes first in little-endian files and
    // last in the others.
    const std::size_t entries = number(little ? 4 : 6);  // stand within the first 64 KiB
    for (unsigned entry = 0; entry < number(entries); ++entry) {
      // Entries of 12 bytes follow a 2-byte count, and the value lies 8 bytes into its entry. A
      // count that is too high does no harm, as number gives 0 beyond the end.
      const std::size_t field = entries + 2 + std::size_t{12} * entry;
      if (number(field) == 0x0112) return number(field + 8);
    }
  }
  return 1;
}

// Printers' colours, stored inverted as usual.
void cmykToRgb(std::vector<std::uint8_t>& pixels) {
  std::size_t to = 0;
  // Works in place: three bytes are written for four read, so writing never overtakes reading. An
  // inverted 128 with black 128 becomes 128 * 128 / 255 = 64.
  for (std::size_t from = 0; from < pixels.size(); from += 4) {
    const unsigned black = pixels[from + 3];
    for (int c = 0; c < 3; ++c)
      pixels[to++] = static_cast<std::uint8_t>(pixels[from + static_cast<std::size_t>(c)] * black / 255);
  }
  pixels.resize(to);
}

// Closes the turbojpeg handle on every way out; a copy would close it twice.
struct JpegHandle {
  explicit JpegHandle(tjhandle opened) : handle(opened) {}
  JpegHandle(const JpegHandle&) = delete;
  ~JpegHandle() { tjDestroy(handle); }
  const tjhandle handle;
};

Decoded decodeJpeg(std::string_view bytes, std::uint32_t longest) {
  const JpegHandle jpeg(tjInitDecompress());
  int width = 0, height = 0, sampling = 0, colors = 0;
  if (tjDecompressHeader3(jpeg.handle, bytesOf(bytes), bytes.size(), &width, &height, &sampling, &colors) !=
      0)
    return std::unexpected(Problem::broken);
  const Size full{static_cast<std::uint32_t>(width), static_cast<std::uint32_t>(height)};
  if (area(full) > mostPixelsOfPhoto) return std::unexpected(Problem::tooLarge);
  const Size wanted = shrunk(full, longest);
  // The format itself gives a half, a quarter or an eighth of the size for little.
  int part = 8;
  // Rounds up as turbojpeg does, so that it picks exactly this scale. For 4000x3000 wanted at
  // 1000x750, an eighth gives 500x375, which is too small, and a quarter gives 1000x750, which is
  // taken.
  const auto scaled = [&](std::uint32_t side) {
    return (side + static_cast<std::uint32_t>(part) - 1) / part;
  };
  while (part > 1 && (scaled(full.width) < wanted.width || scaled(full.height) < wanted.height)) part /= 2;

  // Turbojpeg does not convert these two colour spaces to RGB, so they are read as four bytes a
  // pixel and converted afterwards.
  const bool printed = colors == TJCS_CMYK || colors == TJCS_YCCK;
  const int format = printed ? TJPF_CMYK : TJPF_RGB;
  Pixels picture{{scaled(full.width), scaled(full.height)}, {}};
  picture.rgb.resize(area(picture.size) * (printed ? 4 : 3));
  // TJFLAG_LIMITSCANS makes progressive files with an excessive number of scans fail, since a
  // small file could otherwise keep the decoder busy for very long.
  const int result = tjDecompress2(jpeg.handle, bytesOf(bytes), bytes.size(), picture.rgb.data(),
                                   static_cast<int>(picture.size.width), 0,
                                   static_cast<int>(picture.size.height), format, TJFLAG_LIMITSCANS);
  // Cameras leave odd bytes behind, which harm nothing; a file that was cut off does.
  const bool harmless = tjGetErrorCode(jpeg.handle) == TJERR_WARNING &&
                        !std::string_view(tjGetErrorStr2(jpeg.handle)).starts_with("Premature end");
  // The result is nonzero for mere warnings too, so it cannot decide alone.
  if (result != 0 && !harmless) return std::unexpected(Problem::broken);
  if (printed) cmykToRgb(picture.rgb);
  // Orientation comes last because the wanted size was computed from the sides as the file stores
  // them.
  return upright(reduce(std::move(picture), wanted), orientationOf(bytes));
}

Decoded decodeWebp(std::string_view bytes, std::uint32_t longest) {
  WebPDecoderConfig config;
  // Animations are refused here, since WebPDecode handles only still pictures.
  if (!WebPInitDecoderConfig(&config) ||
      WebPGetFeatures(bytesOf(bytes), bytes.size(), &config.input) != VP8_STATUS_OK ||
      config.input.has_animation)
    return std::unexpected(Problem::broken);
  const Size full{static_cast<std::uint32_t>(config.input.width),
                  static_cast<std::uint32_t>(config.input.height)};
  if (area(full) > mostPixelsOfPhoto) return std::unexpected(Problem::tooLarge);
  Pixels picture{shrunk(full, longest), {}};
  // The library scales while decoding, so the pixels arrive in their final size and need no
  // reduce.
  config.options.use_scaling = picture.size != full;
  config.options.scaled_width = static_cast<int>(picture.size.width);
  config.options.scaled_height = static_cast<int>(picture.size.height);
  config.output.colorspace = MODE_RGBA;
  const bool read = WebPDecode(bytesOf(bytes), bytes.size(), &config) == VP8_STATUS_OK;
  if (read) {
    picture.rgb.reserve(area(picture.size) * 3);
    const std::uint8_t* from = config.output.u.RGBA.rgba;
    for (std::uint64_t left = area(picture.size); left > 0; --left, from += 4) {
      // Blends with white, and 127 rounds to the nearest value: colour 0 at alpha 128 gives (255 *
      // 127 + 127) / 255 = 127.
      for (int c = 0; c < 3; ++c)
        picture.rgb.push_back(
            static_cast<std::uint8_t>((from[c] * from[3] + 255 * (255 - from[3]) + 127) / 255));
    }
  }
  WebPFreeDecBuffer(&config.output);
  if (!read) return std::unexpected(Problem::broken);
  return picture;
}

// Hands giflib the next bytes and moves the caller's view past them. At the end it returns fewer
// than asked, which giflib takes as a read error.
int readGif(GifFileType* gif, GifByteType* to, int count) {
  auto& left = *static_cast<std::string_view*>(gif->UserData);
  const std::size_t taken = left.copy(reinterpret_cast<char*>(to), static_cast<std::size_t>(count));
  left.remove_prefix(taken);
  return static_cast<int>(taken);
}

// The frame as it lies on the picture's canvas, over white. False when it has no colours or sticks out.
bool drawFrame(const GifFileType& gif, Pixels& canvas) {
  const SavedImage& frame = gif.SavedImages[0];
  const GifImageDesc& place = frame.ImageDesc;
  // A frame's own colour map takes precedence over the one for the whole file.
  const ColorMapObject* colors = place.ColorMap ? place.ColorMap : gif.SColorMap;
  if (!colors || place.Left < 0 || place.Top < 0 || place.Left + place.Width > gif.SWidth ||
      place.Top + place.Height > gif.SHeight)
    return false;
  // Stays so when the frame has no graphics control block; no pixel's index equals it.
  GraphicsControlBlock control{.TransparentColor = NO_TRANSPARENT_COLOR};
  DGifSavedExtensionToGCB(const_cast<GifFileType*>(&gif), 0, &control);
  const GifByteType* from = frame.RasterBits;
  for (int y = 0; y < place.Height; ++y) {
    std::uint8_t* to = &canvas.rgb[3 * (static_cast<std::size_t>(place.Top + y) * canvas.size.width +
                                        static_cast<std::size_t>(place.Left))];
    for (int x = 0; x < place.Width; ++x, ++from, to += 3) {
      // Skipped pixels keep the canvas's white, also those whose index lies outside the colour
      // map.
      if (*from == control.TransparentColor || *from >= colors->ColorCount) continue;
      const GifColorType& color = colors->Colors[*from];
      to[0] = color.Red, to[1] = color.Green, to[2] = color.Blue;
    }
  }
  return true;
}

// Of an animation, the caller sends only the first frame.
Decoded decodeGif(std::string_view bytes, std::uint32_t longest) {
  // The reader advances bytes itself through this pointer, so the view must live until the file is
  // closed.
  GifFileType* gif = DGifOpen(&bytes, readGif, nullptr);
  if (!gif) return std::unexpected(Problem::broken);
  Pixels picture{{static_cast<std::uint32_t>(gif->SWidth), static_cast<std::uint32_t>(gif->SHeight)}, {}};
  const bool fits = area(picture.size) <= mostPixels;
  bool read = false;
  // The size is checked before DGifSlurp, which unpacks every frame into memory. Without the check
  // of ImageCount, drawFrame could read a first frame that does not exist.
  if (fits && DGifSlurp(gif) == GIF_OK && gif->ImageCount > 0) {
    picture.rgb.assign(area(picture.size) * 3, 255);
    read = drawFrame(*gif, picture);
  }
  DGifCloseFile(gif, nullptr);
  if (!read) return std::unexpected(fits ? Problem::broken : Problem::tooLarge);
  const Size size = shrunk(picture.size, longest);
  return reduce(std::move(picture), size);
}

}  // namespace

Decoded decode(std::string_view bytes, std::uint32_t longest) {
  if (bytes.starts_with("\x89PNG")) return decodePng(bytes, longest);
  if (bytes.starts_with("\xff\xd8")) return decodeJpeg(bytes, longest);
  if (bytes.starts_with("GIF8")) return decodeGif(bytes, longest);
  // Other containers begin with RIFF too, such as WAV; WebPGetFeatures rejects them, so they count
  // as broken and not as an unknown format.
  if (bytes.starts_with("RIFF")) return decodeWebp(bytes, longest);
  return std::unexpected(Problem::unknownFormat);
}

// Returns the first attempt that fits into mostBytes. The last one, at quality 25, is returned
// even if it is larger, and the result is empty when the first compression fails.
std::string encodeJpeg(const Pixels& picture, std::size_t mostBytes) {
  const JpegHandle jpeg(tjInitCompress());
  std::string result;
  for (const int quality : {85, 70, 50, 25}) {
    // Starting from null lets turbojpeg allocate the buffer, which must be given back with tjFree
    // in each round.
    unsigned char* bytes = nullptr;
    unsigned long size = 0;
    const auto [width, height] = picture.size;
    if (tjCompress2(jpeg.handle, picture.rgb.data(), static_cast<int>(width), 0, static_cast<int>(height),
                    TJPF_RGB, &bytes, &size, TJSAMP_444, quality, 0) == 0)
      result.assign(reinterpret_cast<const char*>(bytes), size);
    tjFree(bytes);
    if (result.size() <= mostBytes) break;
  }
  return result;
}

}  // namespace tarv::fit
