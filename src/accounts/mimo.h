// MiMo's sign-in page seals its answer to a key pair that was made for this one sign-in.
#pragma once

#include <array>

#include "engine/base/json/json.h"
#include "src/accounts/connect.h"

namespace tarv::mimo {

using Key = std::array<unsigned char, 32>;

// X25519, then AES-256-GCM. All that may be wrong is told alike.
Outcome<json::Value> open_reply(const Key& private_key, std::string_view sealed);

// Leads the user through the page; the answer holds the key ("sk") and perhaps an address ("url").
Outcome<json::Value> sign_in(const sign_ins::Person& person);

}  // namespace tarv::mimo
