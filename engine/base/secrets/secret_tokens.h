// Keys and tokens that are known by their shape.
#pragma once

#include "engine/base/secrets/redact.h"

namespace tarv::redact {

constexpr std::string_view mark = "[redacted]";

// A token that starts exactly here.
std::optional<SecretFinding> matchToken(std::string_view text, std::size_t position);
// Whether one starts anywhere in the text.
bool holdsToken(std::string_view text);

// `max_tokens=4096` counts tokens and gives none away.
bool isTokenCount(std::string_view name, std::string_view value);

}  // namespace tarv::redact
