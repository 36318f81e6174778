// Small parsers of the words and numbers that settings, flags and environment variables share.
#pragma once

#include <cstdint>
#include <limits>
#include <optional>
#include <span>
#include <string_view>

#include "engine/base/error.h"

namespace tarv::settings {

// Without the spaces, tabs, line feeds and carriage returns at both ends.
std::string_view trimmed(std::string_view text);

// Equal but for the case of ASCII letters.
bool sameWord(std::string_view a, std::string_view b);

// Whether the list holds exactly this text.
bool isOneOf(std::string_view text, std::span<const std::string_view> list);

// Exactly "true" or "on", "false" or "off".
std::optional<bool> parseSwitchWord(std::string_view text);

// Decimal digits, with '_' allowed between them. Errors: InvalidCharacter, Overflow (above `most`).
Result<std::uint64_t> parseWholeNumber(std::string_view text,
                                       std::uint64_t most = std::numeric_limits<std::uint64_t>::max());

}  // namespace tarv::settings
