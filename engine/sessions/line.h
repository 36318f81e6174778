// What the lines of a session's log and of the index share: how texts stand in them, and the check value at
// the end.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "engine/base/error.h"

namespace tarv::sessions {

// A whole line, its line feed included.
inline constexpr std::size_t maxLineBytes = 4'194'304;

// The time of a line that is written now, in milliseconds.
std::uint64_t lineTime();

// The text as a JSON string. Differs from json::writeString in the escapes of two control bytes, \b and \f.
std::string lineString(std::string_view text);

// CRC-32C (Castagnoli).
std::uint32_t crc32c(std::string_view bytes);

// Ends the line whose body starts at `start` of `out`. TooLarge leaves `out` cut back to `start`.
Result<> appendLineCrc(std::string& out, std::size_t start);

// The body of a line given with its line feed: everything before the check value, so without the closing
// brace. Nothing when the line is too short or too long or its check value is wrong.
std::optional<std::string_view> verifyLineCrc(std::string_view line);

}  // namespace tarv::sessions
