#include "src/app/testing.h"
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
  EXPECT_FALSE(test.has("mm-a/two"));
  test.click("chip-model");
  test.advance(400);
  test.click("mm-a/two");
  EXPECT_FALSE(test.has("mm-a/two"));
  EXPECT_EQ(test.text("chip-model"), "Two");
  EXPECT_THAT(json::toText(engines.back()->last("session/set_config_option")), testing::HasSubstr("a/two"));
}

}  // namespace
}  // namespace tarv::views
