/*
 * Runs the way from stored preferences to shown colours against preferences held in memory.
 * InMemory starts from a JSON text and takes changes, so a test can set up odd values, apply a
 * theme to a TestApp and read back both the global palette and what was stored. The background
 * test uses real paths instead, as it depends on what the file system holds.
 */
#include "src/ui/theme_choice.h"

#include <gtest/gtest.h>

#include "engine/base/files/test_folder.h"
#include "src/ui/test_app.h"

namespace tarv::theme {
namespace {

class InMemory : public Preferences {
 public:
  // The text must be valid JSON, as the parsed value is dereferenced unchecked.
  explicit InMemory(const char* all = "{}") : all_(*json::parse(all)) {}
  std::optional<json::Value> get(std::string_view key) const override {
    const json::Value* value = all_.find(key);
    return value ? std::optional(*value) : std::nullopt;
  }
  Result<> set(std::string_view key, json::Value value) override {
    all_.set(key, std::move(value));
    return {};
  }
  // Hides the text(key) of Preferences for calls on an InMemory itself; the code under test calls
  // through the base class and still finds that one.
  std::string text() const { return json::toText(all_); }

 private:
  json::Value all_;
};

// Numbers in place of texts count as missing, and so do the members of a custom theme that is a
// list. The capital in "Moss" leads to the dark theme, and "#abc" as an accent is not doubled.
TEST(ThemeChoice, ColorsComeFromWhatCanBeRead) {
  const struct {
    const char* preferences;
    BaseColors colors;
  } cases[] = {
      {"{}", {0x0A0A0A, 0xF2F2F2, 0xF2F2F2}},
      {R"({"theme":7,"accent":4})", {0x0A0A0A, 0xF2F2F2, 0xF2F2F2}},
      {R"({"theme":"Moss"})", {0x0A0A0A, 0xF2F2F2, 0xF2F2F2}},
      {R"({"theme":"moss","accent":"#abc"})", {0x0B120E, 0xEDF5F0, 0x000ABC}},
      {R"({"theme":"custom","custom_theme":{"bg":"ffffff"}})", {0xFFFFFF, 0x1B1A18, 0x6CB6FF}},
      {R"({"theme":"custom","custom_theme":[1],"accent":"ff0000"})", {0x101418, 0xECEAE6, 0xFF0000}},
  };
  for (const auto& one : cases)
    EXPECT_EQ(current_colors(InMemory(one.preferences)), one.colors) << one.preferences;
}

TEST(ThemeChoice, AppliesToEveryWindowAndFollowsTheSystem) {
  ui::TestApp test;
  InMemory preferences;
  // Reads the global anew at each call, so it sees the theme applied last.
  const auto lightness = [&] { return test.app.global<ui::Theme>().bg.l; };
  apply_theme_choice("light", preferences, test.app);
  EXPECT_EQ(lightness(), 1);
  apply_theme_choice("system", preferences, test.app);  // a dark one
  EXPECT_LT(lightness(), 0.1F);
  EXPECT_EQ(resolve_palette("system", false, preferences).bg.l, 1);
  // Saving alone leaves the theme at "system". The background of 1 shows that leading zeros are
  // kept, and it differs from every built-in one.
  save_custom_theme({0x000001, 0xECEAE6, 0x6CB6FF}, preferences);
  EXPECT_EQ(
      preferences.text(),
      R"({"theme":"system","custom_theme":{"bg":"000001","text":"eceae6","accent":"6cb6ff"},"accent":null})");
  apply_theme_choice("custom", preferences, test.app);
  EXPECT_EQ(test.app.global<ui::Theme>().bg, ui::rgb(1));
}

TEST(ThemeChoice, ABackgroundIsAFileThatIsThere) {
  const TestFolder folder;
  InMemory preferences;
  EXPECT_FALSE(background_image(preferences));
  (void)preferences.set("bg_image", folder.path());
  // A folder is there but is no file.
  EXPECT_FALSE(background_image(preferences));
  (void)preferences.set("bg_image", "/proc/self/exe");
  // On Linux this is a link to the running program, so it leads to a file that exists.
  EXPECT_TRUE(background_image(preferences));
}

}  // namespace
}  // namespace tarv::theme
