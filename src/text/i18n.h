// The texts of the window in the user's language.
#pragma once

#include <string>
#include <string_view>

namespace tarv::i18n {

// LATER: the chosen language's table; every text shows in English.
inline std::string tr(std::string_view english) {
  return std::string(english);
}

}  // namespace tarv::i18n
