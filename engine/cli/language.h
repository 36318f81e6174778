// The language in which the command line speaks to the user.
#pragma once

#include <string_view>

#include "engine/config/values/language.h"

namespace tarv::cli {

// Start-up chooses it once: `--lang`, else TARV_LANG, else the locale. What names no known language is passed
// over.
void chooseLanguage(std::string_view option);
UiLanguage interfaceLanguage();

}  // namespace tarv::cli
