// Base64, with the standard letters and padding, or with the letters of URLs and none.
#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace tarv::base64 {

std::string encode(std::string_view bytes);
std::string encodeUrl(std::string_view bytes);

// Nothing when a letter is foreign or the padding is wrong.
std::optional<std::string> decode(std::string_view text);
std::optional<std::string> decodeUrl(std::string_view text);

}  // namespace tarv::base64
