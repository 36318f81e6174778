// Whether a text seems to hold a key, a token or a password: such texts are neither kept nor made titles of.
#pragma once

#include <string_view>

namespace tarv::words {

bool looks_like_secret(std::string_view text);

}  // namespace tarv::words
