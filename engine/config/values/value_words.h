// Small parsers of the words and numbers that settings, flags and environment variables share.
#pragma once

#include <cstdint>
#include <limits>
#include <optional>
#include <string_view>

#include "engine/base/error.h"

namespace tarv::values {

// 1 to `most` letters, digits, '-', '_' and '.'; neither "." nor "..".
bool isShortName(std::string_view text, std::size_t most);

// Whether the text can name an agent profile: 1 to 64 lowercase letters, digits, "-" and "_".
bool isProfileName(std::string_view text);

// Exactly "true" or "on", "false" or "off".
std::optional<bool> parseSwitchWord(std::string_view text);

// Decimal digits, with '_' allowed between them. Errors: InvalidCharacter, Overflow (above `most`).
Result<std::uint64_t> parseWholeNumber(std::string_view text,
                                       std::uint64_t most = std::numeric_limits<std::uint64_t>::max());

}  // namespace tarv::values
