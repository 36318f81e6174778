// The languages that Tarv can speak, and how a locale variable names them.
#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

namespace tarv {

enum class UiLanguage : std::uint8_t {
  english,
  chineseSimplified,
  chineseTraditional,
  japanese,
  korean,
  arabic,
  hebrew,
  french,
  spanish,
  german,
  portuguese,
  russian,
  italian,
  turkish,
  hindi,
  persian,
  dutch,
  polish,
  ukrainian,
  indonesian,
  vietnamese,
};

namespace locale {

// A value of LC_ALL, LC_MESSAGES or LANG, such as "zh_TW.UTF-8". Nothing for a language that Tarv doesn't
// speak.
std::optional<UiLanguage> languageFromValue(std::string_view value);

}  // namespace locale
}  // namespace tarv
