// The interface in the user's language. Code writes every text in English and shows what `tr` makes of it.
#pragma once

#include <initializer_list>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace tarv::i18n {

struct Language {
  std::string_view code;
  std::string_view own_name;
};
inline constexpr Language languages[] = {{"en", "English"},
                                         {"zh", "简体中文"},
                                         {"zh-TW", "繁體中文"},
                                         {"ja", "日本語"},
                                         {"ko", "한국어"},
                                         {"ar", "العربية"},
                                         {"fr", "Français"},
                                         {"es", "Español"},
                                         {"de", "Deutsch"},
                                         {"pt-BR", "Português (Brasil)"},
                                         {"ru", "Русский"},
                                         {"it", "Italiano"},
                                         {"tr", "Türkçe"},
                                         {"hi", "हिन्दी"},
                                         {"fa", "فارسی"},
                                         {"nl", "Nederlands"},
                                         {"pl", "Polski"},
                                         {"uk", "Українська"},
                                         {"id", "Bahasa Indonesia"},
                                         {"vi", "Tiếng Việt"},
                                         {"sv", "Svenska"},
                                         {"ro", "Română"}};

// The translation, or the text itself when there is none. Any thread may ask.
std::string tr(std::string_view text);

// The same, with each "{name}" replaced: tr_args("{n} files", {{"n", "3"}}).
struct Argument {
  std::string_view name;
  std::string value;
};
std::string tr_args(std::string_view text, std::initializer_list<Argument> arguments);

std::string_view current_language();

// Those that can be chosen: English, and what `assets` has a translation for.
std::vector<Language> offered_languages(const std::string& assets);

// From now on. `assets` holds "locales/de.json", an object from English texts to translations.
void load_language(std::string_view code, const std::string& assets);

// The user's choice when it names a language, else the system's.
std::string_view system_language(const std::optional<std::string>& preference);
// "zh_HK.UTF-8" as "zh-TW"; nothing for a language that Tarv doesn't speak.
std::optional<std::string_view> normalize_language(std::string_view locale);

}  // namespace tarv::i18n
