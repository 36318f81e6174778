// What a model with eyes says of each picture, as it must answer and as the asking model reads it.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "engine/base/error.h"
#include "engine/base/json/json.h"

namespace tarv::vision {

enum class Failure : std::uint8_t {
  imageUnavailable,
  unreadableFile,
  invalidResponse,
  tooLong,
  unavailable,
  missingRecord
};
// What helps against an unreadable file.
inline constexpr std::string_view otherFile =
    "Use an existing PNG, JPEG, GIF or WebP file, or choose another image.";

struct Evidence {
  std::uint64_t image = 0;  // its number
  std::optional<Failure> failure;
  Error cause = Error::None;           // unreadableFile
  std::uint64_t bytes = 0, limit = 0;  // tooLong: of the answer

  std::string summary;
  std::vector<std::string> visibleText;
  std::vector<std::string> details;
};

// The JSON schema of the answer about so many pictures.
json::Value answerSchema(std::size_t images);

// Reads an answer about these pictures; it may leave some out. Errors: InvalidVisionJson,
// InvalidVisionResult.
Result<std::vector<Evidence>> readAnswer(std::string_view answer, std::span<const std::uint64_t> images);

// {"images":[…]}, for the asking model.
std::string toText(std::span<const Evidence> evidence);

// Why nothing was seen at all, where all pictures failed.
std::string_view reasonOf(std::span<const Evidence> evidence);

}  // namespace tarv::vision
