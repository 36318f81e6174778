/*
 * Tells the type and size of a picture from its first bytes and loads the stored bytes of an
 * attached one. sizeOf picks a reader by signature and fetches bytes through a callback, so a
 * picture need not be in memory as a whole. loadImage takes the bytes from memory or from a
 * checked file and returns them only if size, digest and media type agree with the entry.
 */
#include "engine/conversation/images.h"

#include "engine/base/digest/digest.h"
#include "engine/base/files/files.h"
#include "engine/base/files/paths.h"
#include "engine/base/text/text.h"

namespace tarv::images {
namespace {

using namespace std::string_view_literals;

constexpr std::string_view png = "image/png", jpeg = "image/jpeg", gif = "image/gif", webp = "image/webp";

std::uint32_t byteAt(std::string_view bytes, std::size_t at) {
  // A plain char can be negative; without the cast 0xff would fill the upper bits of the result.
  return static_cast<unsigned char>(bytes[at]);
}

// Starts from the last byte: 28 23 gives 0x2328, which is 9000. The caller must have checked that
// the bytes are there, and count can be 4 at most.
std::uint32_t littleEndian(std::string_view bytes, std::size_t at, int count) {
  std::uint32_t value = 0;
  while (count-- > 0) value = value << 8 | byteAt(bytes, at + count);
  return value;
}

std::uint32_t bigEndian(std::string_view bytes, std::size_t at, int count) {
  std::uint32_t value = 0;
  for (int i = 0; i < count; ++i) value = value << 8 | byteAt(bytes, at + i);
  return value;
}

std::optional<ImageSize> known(std::uint32_t width, std::uint32_t height) {
  // A side of zero counts as unreadable.
  if (width == 0 || height == 0) return std::nullopt;
  return ImageSize{width, height};
}

// The size stands in the frame header, which may follow any number of other segments.
std::optional<ImageSize> jpegSize(const ReadAt& read) {
  // Behind the two bytes of the start marker.
  std::uint64_t offset = 2;
  // Each step is a read, so the limit bounds the work on a file made of endless small segments.
  for (int step = 0; step < 4096; ++step) {
    // Nine bytes reach to the end of the width: marker 2, length 2, precision 1, height 2, width
    // 2.
    const std::string segment = read(offset, 9);
    if (segment.size() < 2 || byteAt(segment, 0) != 0xff) return std::nullopt;
    const std::uint32_t marker = byteAt(segment, 1);
    const bool standsAlone = marker == 0x01 || (marker >= 0xd0 && marker <= 0xd8);
    // C4, C8 and CC lie in the range of the frame headers but aren't any.
    const bool frame = marker >= 0xc0 && marker <= 0xcf && marker != 0xc4 && marker != 0xc8 && marker != 0xcc;
    if (marker == 0xff) {
      // An FF may be repeated as filling before a marker, so the second one can be the real start.
      offset += 1;
    } else if (standsAlone) {
      offset += 2;
    } else if (marker == 0xd9 || marker == 0xda || segment.size() < 4 || bigEndian(segment, 2, 2) < 2) {
      // At the end marker or the start of the scan no frame header can follow that would help. A
      // length below 2 is broken, as it counts its own two bytes.
      return std::nullopt;
    } else if (frame) {
      if (segment.size() < 9) return std::nullopt;
      // The height stands before the width.
      return known(bigEndian(segment, 7, 2), bigEndian(segment, 5, 2));
    } else {
      // The length leaves out the marker: a length of 16 moves on by 18.
      offset += 2 + bigEndian(segment, 2, 2);
    }
  }
  return std::nullopt;
}

std::optional<ImageSize> webpSize(std::string_view head) {
  const std::string_view chunk = head.size() >= 16 ? head.substr(12, 4) : ""sv;
  // This form stores each side less one in three bytes, so zero can't occur.
  if (chunk == "VP8X" && head.size() >= 30)
    return ImageSize{1 + littleEndian(head, 24, 3), 1 + littleEndian(head, 27, 3)};
  if (chunk == "VP8L" && head.size() >= 25 && head[20] == 0x2f) {
    // Two fields of 14 bits, again less one: the width in the lowest bits, the height above it.
    const std::uint32_t bits = littleEndian(head, 21, 4);
    return ImageSize{(bits & 0x3fff) + 1, (bits >> 14 & 0x3fff) + 1};
  }
  // The sides follow a fixed start code. Their upper two bits are a scale and are masked off.
  if (chunk == "VP8 " && head.size() >= 30 && head.substr(23, 3) == "\x9d\x01\x2a")
    return known(littleEndian(head, 26, 2) & 0x3fff, littleEndian(head, 28, 2) & 0x3fff);
  return std::nullopt;
}

// Whoever wrote the path into a stored session must not lead the engine through links or out of a folder.
Result<fs::File> openStored(const ImageEntry& image) {
  // The blob goes first when both paths are set.
  const bool blob = !image.blobPath.empty();
  const std::string_view path = blob ? image.blobPath : image.snapshotPath;
  if (!path.starts_with('/')) return fail(Error::ImageSnapshotPathUnsafe);
  for (std::string_view rest = path; !rest.empty();) {
    const std::string_view name = text::next(rest, '/');
    if (name == "." || name == "..") return fail(Error::ImageSnapshotPathUnsafe);
  }
  // "/a/b.png" is split into "/a" and "b.png"; for "/b.png" the folder is the root itself. The
  // folder is checked first and the file then opened by name within it.
  const std::size_t slash = path.rfind('/');
  auto folder = fs::checkPathComponents(slash == 0 ? "/"sv : path.substr(0, slash));
  auto file = folder ? fs::openRegularFile(*folder, path.substr(slash + 1), {.severalLinks = true})
                     : Result<fs::File>(fail(folder.error()));
  if (!file) {
    switch (file.error()) {
      case Error::SymLinkLoop:
      case Error::NotDir:
      case Error::IsDir:
      case Error::DurablePathUnsafe:
        return fail(Error::ImageSnapshotPathUnsafe);
      default:
        return fail(file.error());
    }
  }
  // Several links are let through at opening because blobs may have them. A snapshot must have
  // exactly one.
  if (!blob && TRY(fs::statFile(*file)).links != 1) return fail(Error::NotRegularFile);
  return file;
}

Result<std::string> readStored(const ImageEntry& image, const CallControl& control) {
  constexpr std::size_t chunk = 1u << 20;
  const fs::File file = TRY(openStored(image));
  const std::uint64_t size = TRY(fs::fileLength(file));
  // Checked before the buffer is made, so that a huge file takes no memory.
  if (size > maxImageBytes) return fail(Error::ImageTooLarge);
  std::string bytes(size, '\0');
  for (std::size_t read = 0; read < size;) {
    // Asked before each piece of at most 1 MiB, so a cancel needn't wait for the whole file.
    TRY(control.check());
    const std::span<char> rest = std::span(bytes).subspan(read);
    const std::size_t count = TRY(fs::readAllAt(file, rest.first(std::min(chunk, rest.size())), read));
    // The file became shorter after its length was taken.
    if (count == 0) return fail(Error::ReadFailed);
    read += count;
  }
  return bytes;
}

}  // namespace

std::string_view mediaTypeOf(std::string_view bytes) {
  if (bytes.starts_with("\x89PNG\r\n\x1a\n")) return png;
  if (bytes.starts_with("\xff\xd8\xff")) return jpeg;
  if (bytes.starts_with("GIF87a") || bytes.starts_with("GIF89a")) return gif;
  // RIFF is a container for other formats too, so the name at byte 8 decides.
  if (bytes.starts_with("RIFF") && bytes.size() >= 12 && bytes.substr(8, 4) == "WEBP") return webp;
  return {};
}

std::optional<ImageSize> sizeOf(const ReadAt& read) {
  // 30 bytes are enough for PNG, GIF and WebP; for JPEG alone more is read.
  const std::string head = read(0, 30);
  const std::string_view type = mediaTypeOf(head);
  if (type == png && head.size() >= 24 && std::string_view(head).substr(12, 4) == "IHDR")
    return known(bigEndian(head, 16, 4), bigEndian(head, 20, 4));
  if (type == jpeg) return jpegSize(read);
  if (type == gif && head.size() >= 10) return known(littleEndian(head, 6, 2), littleEndian(head, 8, 2));
  if (type == webp) return webpSize(head);
  return std::nullopt;
}

std::optional<ImageSize> sizeOf(std::string_view bytes) {
  return sizeOf([bytes](std::uint64_t offset, std::size_t count) {
    // Near the end substr gives fewer bytes than asked, and past it the answer is empty. The
    // readers check for both.
    return offset < bytes.size() ? std::string(bytes.substr(offset, count)) : std::string();
  });
}

Result<LoadedImage> loadImage(const ImageEntry& image, const CallControl& control) {
  const bool stored = !image.blobPath.empty() || !image.snapshotPath.empty();
  if (image.snapshotSha256.empty() || (!image.data && !stored)) return fail(Error::MissingImageSnapshot);
  if (image.snapshotSha256.size() != 64) return fail(Error::InvalidImageSnapshotDigest);
  TRY(control.check());
  // Bytes in memory are preferred to a file, and pass the same checks below.
  const SharedBytes bytes = image.data ? image.data : SharedBytes(TRY(readStored(image, control)));
  if (bytes->size() > maxImageBytes) return fail(Error::ImageTooLarge);
  if (digest::sha256Hex(*bytes) != image.snapshotSha256) return fail(Error::ImageSnapshotCorrupt);
  const std::string_view type = mediaTypeOf(*bytes);
  if (type.empty()) return fail(Error::UnsupportedImageType);
  // The stored label must match the bytes; it isn't corrected here.
  if (type != image.mediaType) return fail(Error::ImageSnapshotMediaTypeMismatch);
  return LoadedImage{bytes, std::string(type)};
}

}  // namespace tarv::images
