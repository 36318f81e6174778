/*
 * Finds the language of a locale value by the part before the first '_' or '-', after cutting off
 * encoding and modifier and folding case. "pt_BR.UTF-8" becomes "pt-br" and is looked up as "pt".
 * Only Chinese looks at the rest.
 */
#include "engine/config/values/language.h"

#include <string>

#include "engine/base/text/text.h"

namespace tarv::locale {

std::optional<UiLanguage> languageFromValue(std::string_view value) {
  // "iw" and "in" are the older codes of Hebrew and Indonesian. "zh" is missing because it is
  // handled before the lookup.
  constexpr struct {
    std::string_view word;
    UiLanguage language;
  } words[] = {{"c", UiLanguage::english},     {"posix", UiLanguage::english}, {"en", UiLanguage::english},
               {"ja", UiLanguage::japanese},   {"ko", UiLanguage::korean},     {"ar", UiLanguage::arabic},
               {"he", UiLanguage::hebrew},     {"iw", UiLanguage::hebrew},     {"fr", UiLanguage::french},
               {"es", UiLanguage::spanish},    {"de", UiLanguage::german},     {"pt", UiLanguage::portuguese},
               {"ru", UiLanguage::russian},    {"it", UiLanguage::italian},    {"tr", UiLanguage::turkish},
               {"hi", UiLanguage::hindi},      {"fa", UiLanguage::persian},    {"nl", UiLanguage::dutch},
               {"pl", UiLanguage::polish},     {"uk", UiLanguage::ukrainian},  {"id", UiLanguage::indonesian},
               {"in", UiLanguage::indonesian}, {"vi", UiLanguage::vietnamese}};

  value = text::trim(value);
  value = value.substr(0, value.find_first_of(".@"));
  if (value.empty() || value.size() > 32) return {};
  std::string name;
  for (const char c : value) name.push_back(c == '_' ? '-' : text::toLower(c));

  const std::string_view language = std::string_view(name).substr(0, name.find('-'));
  if (language == "zh") {
    for (const char* region : {"tw", "hk", "mo", "hant"}) {
      // Starts after "zh". "zh_Hant" matches "hant"; "zh_CN" and a bare "zh" match nothing and
      // fall to simplified.
      if (name.find(region, 2) != std::string::npos) return UiLanguage::chineseTraditional;
    }
    return UiLanguage::chineseSimplified;
  }
  for (const auto& entry : words) {
    if (entry.word == language) return entry.language;
  }
  return {};
}

}  // namespace tarv::locale
