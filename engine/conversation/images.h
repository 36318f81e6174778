// Reading images: what kind, how large, and the stored bytes of one that the user attached.
#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <string_view>

#include "engine/base/call_control.h"
#include "engine/base/error.h"
#include "engine/conversation/image.h"

namespace tarv::images {

// "image/png", "image/jpeg", "image/gif" or "image/webp" by the first bytes; empty for anything else.
std::string_view mediaTypeOf(std::string_view bytes);

struct ImageSize {
  std::uint32_t width = 0;
  std::uint32_t height = 0;

  bool operator==(const ImageSize&) const = default;
};

// In pixels, from the header alone; nothing when it can't be told.
std::optional<ImageSize> sizeOf(std::string_view bytes);
// The same for bytes that are read on demand: up to `count` of them from an offset, fewer at the end.
using ReadAt = std::function<std::string(std::uint64_t offset, std::size_t count)>;
std::optional<ImageSize> sizeOf(const ReadAt& read);

inline constexpr std::size_t maxImageBytes = 20u << 20;

// The image's bytes, checked against its digest and media type. Errors: MissingImageSnapshot,
// InvalidImageSnapshotDigest, ImageSnapshotCorrupt, ImageSnapshotMediaTypeMismatch, ImageSnapshotPathUnsafe,
// NotRegularFile, ImageTooLarge, UnsupportedImageType, Cancelled, TimedOut and those of files.
Result<LoadedImage> loadImage(const ImageEntry& image, const CallControl& control);

}  // namespace tarv::images
