// Makes a picture that is too large for model servers smaller.
#pragma once

#include "engine/conversation/images.h"

namespace tarv::images {

inline constexpr std::size_t maxSentBytes = 3'932'160;  // 5 MiB as base64
inline constexpr std::uint32_t maxSentSide = 8000;      // pixels
inline constexpr std::size_t maxAttachedBytes = 64u << 20;

// Whether model servers take it as it is.
bool fits(std::string_view picture);

// A copy that they take: of an animation its first frame, else a JPEG of at most 2000 pixels per side. It is
// made by a program of its own. Errors: InvalidImage for a broken picture, ImageTooLarge for one with more
// pixels than any camera has, UnsupportedImageType, Cancelled, Timeout and those of a program's start.
Result<std::string> fittedCopy(std::string_view picture, const CancelToken& cancel);

// Puts such a copy in place of the data, where that is too large.
Result<> fitAttached(ImageEntry& image, const CancelToken& cancel);

}  // namespace tarv::images
