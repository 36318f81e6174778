// Images of a conversation: those that the user attached and those that tools returned.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "engine/conversation/shared.h"

namespace tarv {

// Present when the stored bytes are a reduced copy of what the user attached.
struct FittedCopy {
  std::uint64_t originalBytes = 0;
  std::uint32_t originalWidth = 0;  // 0: could not be read
  std::uint32_t originalHeight = 0;
  std::uint64_t copyBytes = 0;
  std::uint32_t copyWidth = 0;
  std::uint32_t copyHeight = 0;

  bool operator==(const FittedCopy&) const = default;
};

// An image that the user attached. Its content lies in one of three places: `data`, the snapshot file or the
// session's blob file; an empty text means that there is none.
struct ImageEntry {
  std::uint64_t id = 0;  // the number in "[Image #3]"; from 1
  std::string path;      // as the user gave it
  std::string mediaType;
  std::string snapshotPath;
  std::string snapshotSha256;  // of the stored bytes, 64 hexadecimal digits: also their blob's name
  SharedBytes data;
  std::string sourceRef;  // the host's own name for the image
  std::string blobPath;
  std::optional<FittedCopy> fitted;

  bool operator==(const ImageEntry&) const = default;
  // The session keeps only its newest images: this one is known by its digest alone.
  bool pruned() const { return !snapshotSha256.empty() && snapshotPath.empty() && !data && blobPath.empty(); }
};

// An image that a tool returned.
struct ToolImage {
  SharedBytes base64;  // absent or empty when only the blob has the bytes
  std::string mediaType;
  std::string sourceRef;
  std::string blob;  // 64 hexadecimal digits when the bytes are stored as a blob

  bool operator==(const ToolImage&) const = default;
  bool dropped() const { return (!base64 || base64->empty()) && !blob.empty(); }
};

// An image ready to be sent.
struct LoadedImage {
  SharedBytes bytes;
  std::string mediaType;
};

}  // namespace tarv
