// MiMo's sign-in page seals its answer to a key pair that was made for this one sign-in.
#pragma once

#include <array>

#include "engine/base/json/json.h"
#include "src/text/outcome.h"

namespace tarv::mimo {

using Key = std::array<unsigned char, 32>;

// X25519, then AES-256-GCM. All that may be wrong is told alike.
Outcome<json::Value> open_reply(const Key& private_key, std::string_view sealed);

}  // namespace tarv::mimo
