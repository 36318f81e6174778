/*
 * Picks the interface language and keeps it in one variable of this file. Until chooseLanguage has
 * run, interfaceLanguage answers English.
 */
#include "engine/cli/language.h"

#include "engine/base/system/env.h"

namespace tarv::cli {
namespace {

constinit UiLanguage language = UiLanguage::english;

UiLanguage find(std::string_view option) {
  if (const auto chosen = locale::languageFromValue(option)) return *chosen;
  if (const auto chosen = locale::languageFromValue(env::get("TARV_LANG").value_or(""))) return *chosen;
  for (const std::string_view name : {"LC_ALL", "LC_MESSAGES", "LANG"}) {
    const std::string_view value = env::get(name).value_or("");
    // The first locale variable that isn't empty decides, even if its language is unknown:
    // LC_ALL=sr_RS gives English without a look at LANG.
    if (!value.empty()) return locale::languageFromValue(value).value_or(UiLanguage::english);
  }
  return UiLanguage::english;
}

}  // namespace

void chooseLanguage(std::string_view option) {
  language = find(option);
}
UiLanguage interfaceLanguage() {
  return language;
}

}  // namespace tarv::cli
