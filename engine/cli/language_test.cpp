/*
 * Runs chooseLanguage over rows of an option and environment values. The environment belongs to
 * the whole process, so each row sets its three variables anew.
 */
#include "engine/cli/language.h"

#include <gtest/gtest.h>

#include <cstdlib>

namespace tarv::cli {
namespace {

TEST(Language, TheFirstKnownChoiceWins) {
  struct Case {
    const char *option, *tarvLang, *lcAll, *lcMessages;
    UiLanguage expected;
  };
  const Case cases[] = {
      {"fr", "de", "ja_JP", "", UiLanguage::french},
      {"xx", "de", "ja_JP", "", UiLanguage::german},
      {"", "xx", "", "zh_TW.UTF-8", UiLanguage::chineseTraditional},
      {"", "", "sr_RS", "de_DE", UiLanguage::english},  // a set locale counts, also an unknown one
      {"", "", "", "", UiLanguage::english},
  };
  // No row sets LANG, so a value from the developer's shell would otherwise decide the last row,
  // where everything else is empty.
  unsetenv("LANG");
  for (const Case& c : cases) {
    setenv("TARV_LANG", c.tarvLang, 1);
    setenv("LC_ALL", c.lcAll, 1);
    setenv("LC_MESSAGES", c.lcMessages, 1);
    chooseLanguage(c.option);
    EXPECT_EQ(interfaceLanguage(), c.expected) << c.option << "," << c.tarvLang << "," << c.lcAll;
  }
}

}  // namespace
}  // namespace tarv::cli
