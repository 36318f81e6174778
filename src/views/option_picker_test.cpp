/*
 * Drives the model menu of the main window by clicks and keys, and checks both what is drawn and
 * what the engine was sent.
 */
#include "src/app/testing.h"
#include "src/config/providers.h"
#include "src/views/main_window.h"

namespace tarv::views {
namespace {

class OptionPicker : public app::DesktopTest {};

TEST_F(OptionPicker, ChoosesAModelFromTheComposer) {
  start(main_window);
  EXPECT_EQ(test.text("chip-model"), "One");
  EXPECT_FALSE(test.has("chip-mode")) << "this session has none";
  test.click("chip-model");
  ASSERT_TRUE(test.has("mm-a/two"));
  test.press("escape");
  // Escape shuts the menu without choosing, so it has to be opened again below.
  EXPECT_FALSE(test.has("mm-a/two"));
  test.click("chip-model");
  test.advance(400);
  test.click("mm-a/two");
  EXPECT_FALSE(test.has("mm-a/two"));
  EXPECT_EQ(test.text("chip-model"), "Two");
  // The label alone would not show that the choice left the app, so the request to the engine is
  // checked as well.
  EXPECT_THAT(json::toText(engines.back()->last("session/set_config_option")), testing::HasSubstr("a/two"));
}

TEST_F(OptionPicker, LeavesOutModelsOfALocalServerThatIsOff) {
  ASSERT_TRUE(
      config::save_custom_provider("a", "http://127.0.0.1:9/v1", "openai-chat-completions", "", false));
  start(main_window);
  test.click("chip-model");
  // Lets the work begun by opening the menu finish, then draws again, so that the checks see the
  // list as it is afterwards.
  test.run_until_idle();
  test.draw();
  EXPECT_FALSE(test.has("mm-a/two"));
  EXPECT_TRUE(test.has("mm-a/one")) << "it is in use";
}

}  // namespace
}  // namespace tarv::views
