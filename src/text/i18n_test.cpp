/*
 * Writes small locale files to a test folder, loads them one after the other and checks what the
 * lookups return, then runs locale names through normalize_language. The loaded language is shared
 * by the process, so the order of the loads matters: each lookup is answered by the last one.
 */
#include "src/text/i18n.h"

#include <gtest/gtest.h>

#include "engine/base/files/test_folder.h"

namespace tarv::i18n {
namespace {

TEST(I18n, TranslatesWhatTheLanguageHas) {
  const TestFolder assets;
  ASSERT_TRUE(fs::makeDir(assets.folder(), "locales"));
  assets.write("locales/de.json", R"({"Open": "Öffnen", "Welcome to Tarv": "Willkommen",
    "{done} of {total}": "{total}, davon {done}"})");
  assets.write("locales/fr.json", R"({"Open": 5})");
  std::string offered;
  for (const Language& language : offered_languages(assets.path()))
    offered += std::string(language.code) + " ";
  // The order is that of the languages table, not that of the files. A file's existence is enough,
  // so fr counts although its content can't be used.
  EXPECT_EQ(offered, "en fr de ");
  assets.write("locales/ar.json", R"({"Tarv has a question": "Tarv لديه سؤال"})");
  load_language("ar", assets.path());
  EXPECT_EQ(tr("Tarv has a question"), "\u200FTarv لديه سؤال") << "reads from the right";
  load_language("de", assets.path());
  EXPECT_EQ(tr("Open"), "Öffnen");
  // Upper and lower case must match too.
  EXPECT_EQ(tr("open"), "open");
  EXPECT_EQ(tr("Welcome to Tarv"), "Welcome to Tarv") << "the product's name was lost";
  EXPECT_EQ(tr_args("{done} of {total}", {{"done", "2"}, {"total", "5"}}), "5, davon 2");
  load_language("fr", assets.path());
  // The code changes even though the file gave no table, so the texts fall back to English.
  EXPECT_EQ(current_language(), "fr");
  EXPECT_EQ(tr("Open"), "Open");
  load_language("en", assets.path());
  // A placeholder without an argument stays as it is.
  EXPECT_EQ(tr_args("{n} files of {m}", {{"n", "3"}}), "3 files of {m}");
}

TEST(I18n, KnowsLocales) {
  const std::pair<const char*, const char*> cases[] = {{"zh_CN.UTF-8", "zh"},
                                                       {"zh-Hant", "zh-TW"},
                                                       {"zh_HK", "zh-TW"},
                                                       {"pt_PT", "pt-BR"},
                                                       {"in_ID", "id"},
                                                       {"EN-us", "en"},
                                                       {" de_DE@euro ", "de"},
                                                       {"C", ""},
                                                       {"fil", ""},
                                                       {"he_IL", ""},
                                                       {"", ""}};
  for (const auto& [locale, code] : cases) EXPECT_EQ(normalize_language(locale).value_or(""), code) << locale;
  EXPECT_EQ(system_language("ZH-tw"), "zh-TW");
}

}  // namespace
}  // namespace tarv::i18n
