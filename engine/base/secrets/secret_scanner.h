// Finds secrets in plain text by what stands around them.
#pragma once

#include "engine/base/secrets/redact.h"

namespace tarv::redact {

// The next secret that gives itself away at or after `position` and starts below `limit`.
std::optional<SecretFinding> findSecret(std::string_view text, std::size_t position, std::size_t limit);

// name=value, as in a Cookie header
bool startsWithCookie(std::string_view text);

}  // namespace tarv::redact
