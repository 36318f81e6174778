/*
 * Drives the settings through the main window as a user would, with clicks, keys and the wheel,
 * and then checks both what is drawn and what was stored. The fixture starts the window, and its
 * helpers open a page, reach elements that need scrolling, fill inputs and wait for work to end.
 * Changes that are saved or animated need settle() before their result can be checked. Refusals
 * show in the notice, which the tests compare word for word.
 */
#include "src/app/testing.h"
#include "src/config/files.h"
#include "src/config/keys.h"
#include "src/ui/theme_choice.h"
#include "src/views/main_window.h"

namespace tarv::views {
namespace {

using app::SettingsPage;
using app::TarvApp;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;
using Cx = TarvApp::Cx;

// Starts the main window for each test and lets its first work finish, so a test begins with an
// idle app.
class Settings : public app::DesktopTest {
 protected:
  Settings() {
    start(main_window);
    test.run_until_idle();
  }
  void open(SettingsPage page) {
    update([&](TarvApp& self, Cx& cx) { self.open_settings(page, cx); });
    settle();
  }
  // Work that finishes may start a timer or more work, so one round isn't enough. Three rounds
  // move the test's clock on by 900 in all.
  void settle() {
    for (int i = 0; i < 3; i++) {
      test.run_until_idle();
      test.advance(300);
    }
  }
  // Scrolls there first.
  void click(const std::string& id) {
    // Scrolls in one direction only, until the element's top is at 760 or above. The limit of 50
    // ends the loop for an element that can't get there; one above the view has to be scrolled to
    // by the test itself.
    for (int i = 0; i < 50 && test.find(id).bounds.y > 760; i++) {
      test.wheel("settings", {0, -5});
      test.advance(300);
    }
    test.click(id);
  }
  // Sets the text directly, without focus or key events, and draws once so that the next click
  // meets elements that match the new text.
  void write_into(const ui::Entity<ui::TextInput>& input, const char* text) {
    input.update(test.app,
                 [&](ui::TextInput& self, const ui::TextInput::Cx& cx) { self.set_text(text, cx); });
    test.draw();
  }
  // Answers an empty text while there is no notice, so a failed comparison shows that instead of a
  // missing element.
  std::string notice() { return test.has("settings-notice") ? test.text("settings-notice") : ""; }
};

TEST_F(Settings, TakeAKeyAndHideItAgain) {
  open(SettingsPage::providers);
  // Capitals must find the lower-case preset, while the others disappear.
  write_into(app().settings.provider_search, "DEEPSEEK");
  EXPECT_FALSE(test.has("preset-groq"));
  test.click("preset-deepseek");
  settle();
  test.type("sk-very-secret-1234");
  // The key must not be readable while it is typed; after saving, only its last four characters
  // show.
  EXPECT_THAT(test.texts(), Not(HasSubstr("secret")));
  test.press("enter");
  settle();
  EXPECT_THAT(notice(), HasSubstr("Saved, but deepseek can't be used yet")) << "nobody answers here";
  EXPECT_THAT(test.texts(), HasSubstr("key …1234"));
  EXPECT_EQ(config::read_keys().at("deepseek").view(), "sk-very-secret-1234");
  // The first provider with a key becomes the one in use, even though it can't be reached yet.
  EXPECT_EQ(json::textMember(config::read_settings(), "provider"), "deepseek") << "there was none in use";

  test.click("ib-rm-deepseek");
  settle();
  EXPECT_TRUE(test.has("preset-deepseek"));
  EXPECT_FALSE(config::read_keys().contains("deepseek"));
}

TEST_F(Settings, KeepAFormThatWasRefused) {
  open(SettingsPage::providers);
  write_into(app().settings.provider_search, "mine");
  test.click("add-provider");
  write_into(app().settings.name, "mine");
  // Only the scheme is wrong. After the refusal the address alone is written again, so the test
  // passes only if the form kept its name.
  write_into(app().settings.address, "ftp://host");
  click("add-save");
  settle();
  EXPECT_EQ(notice(), "The base URL must start with http:// or https://");
  write_into(app().settings.address, "http://localhost:9/v1");
  click("needs-key");
  click("add-save");
  settle();
  // The form closes once it is saved, so a missing button stands for success.
  EXPECT_FALSE(test.has("add-save"));
  EXPECT_THAT(test.texts(), HasSubstr("localhost:9/v1  ·  no key needed"));
}

TEST_F(Settings, ApplyThemesAndColoursAtOnce) {
  open(SettingsPage::appearance);
  click("tc-linen");
  settle();
  EXPECT_FALSE(ui::theme_of(test.app).is_dark());
  click("cr-bg");
  // Three digits are a valid short form: #101 means #110011, a ground so dark that the theme must
  // turn from light to dark.
  write_into(app().settings.hex, "#101");
  click("pk-apply");
  settle();
  EXPECT_TRUE(ui::theme_of(test.app).is_dark());
  EXPECT_EQ(theme::current_colors(db::preferences()).text, 0xeceae6u) << "readable on the new ground";
  // Five digits are no colour in either form, so this must be refused.
  write_into(app().settings.hex, "#12345");
  click("pk-apply");
  EXPECT_EQ(notice(), "Use a hex color like #4f8cff");
  click("appearance-reset");
  EXPECT_EQ(theme::theme_choice(db::preferences()), "dark");
}

TEST_F(Settings, StandInTheFilesThatTheEngineReads) {
  open(SettingsPage::runtime);
  click("cmp-80");
  settle();
  EXPECT_EQ(config::read_settings().find("auto_compact_percent")->integer(), 80);
  open(SettingsPage::general);
  write_into(app().settings.proxy, " socks5://host ");
  click("proxy-save");
  // The scheme is refused, not the spaces: the next address has spaces around it as well and is
  // stored without them.
  EXPECT_EQ(notice(), "The proxy must start with http://");
  write_into(app().settings.proxy, " http://host:3128 ");
  click("proxy-save");
  settle();
  EXPECT_EQ(json::textMember(*config::read_json_file(folder.path("home/desktop.json"))->find("proxy"), "url"),
            "http://host:3128");
  EXPECT_FALSE(test.has("chip-language")) << "there is English alone";
  // An empty de.json in a folder of the test's own is enough for German to be offered.
  test.platform.assets_folder = folder.path("assets");
  ASSERT_TRUE(fs::makePathRecursive(folder.path("assets/locales")));
  folder.write("assets/locales/de.json", "{}");
  open(SettingsPage::general);
  // Back to the top, because click() scrolls only downwards and the proxy field may have moved the
  // page.
  test.wheel("settings", {0, 100});
  test.advance(500);
  click("chip-language");
  test.click("lang-de");
  settle();
  EXPECT_EQ(db::preferences().text("language"), "de");
  test.click("s-back-app");
  EXPECT_FALSE(test.has("settings-navigation"));
}

TEST_F(Settings, FilterTheirPagesByName) {
  open(SettingsPage::general);
  test.click("settings-filter");
  // The space in front and the capitals must both be ignored.
  test.type(" USAGE");
  // The heading stands directly before Usage, so no other entry of the group is left between them.
  EXPECT_THAT(test.text("settings-navigation"), HasSubstr("Intelligence Usage"));
  EXPECT_THAT(test.text("settings-navigation"), Not(HasSubstr("Preferences")));
  EXPECT_FALSE(test.has("s-providers"));
  EXPECT_FALSE(test.has("s-about"));
}

TEST_F(Settings, AddUpWhatWasUsed) {
  const std::string log = folder.path("home/sessions/v2/0123abcd-0000-4000-8000-000000000000");
  ASSERT_TRUE(fs::makePathRecursive(log));
  ASSERT_TRUE(fs::writeFile(
      fs::here, log + "/log.jsonl",
      R"({"type":"model_call","data":{"purpose":"turn","provider":"a","model":"a/x","input_tokens":1500,"output_tokens":10,"cost_usd":1.5}}
{"type":"model_call","data":{"purpose":"compaction","provider":"a","model":"x","input_tokens":9000}}
broken "model_call"
{"type":"model_call","data":{"provider":"ollama","model":"y","input_tokens":500}}
)"));
  open(SettingsPage::usage);
  // Input of 1500 and 500 tokens makes 2K. The 9000 of the compaction would make it 11K, so they
  // must stay out, and the broken line must not stop the count.
  EXPECT_THAT(test.texts(), HasSubstr("2K"));
  EXPECT_THAT(test.texts(), HasSubstr("1.5K in, 10 out"));
  EXPECT_THAT(test.texts(), HasSubstr("$1.50"));
  // With no title known, the task goes by the first eight characters of its folder's name.
  EXPECT_EQ(app().settings.usage->by_task.at(0).title, "0123abcd");
  EXPECT_EQ(threads::price_of("x", "grok-4-fast").output, 0.5);
}

}  // namespace
}  // namespace tarv::views
