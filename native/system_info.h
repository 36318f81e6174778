// What this machine calls itself.
#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace tarv::native {

inline constexpr std::string_view osName = "linux";

std::string architecture();  // "x86_64"
std::string hostName();
// The language that the desktop shows: the first entry of LANGUAGE, such as "de_DE".
std::optional<std::string> uiLanguage();

}  // namespace tarv::native
