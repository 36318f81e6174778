/*
 * Plays the first run in the main window by clicking elements by id, then checks the texts on
 * screen and what was saved. The fixture sets the preferences before it starts the window, and
 * settle lets work and fades finish between clicks.
 */
#include "src/app/testing.h"
#include "src/config/files.h"
#include "src/memory/notes.h"
#include "src/ui/theme_choice.h"
#include "src/views/main_window.h"

namespace tarv::views {
namespace {

using testing::HasSubstr;

class FirstRun : public app::DesktopTest {
 protected:
  FirstRun() {
    EXPECT_TRUE(db::set_pref("onboarded", {}));
    EXPECT_TRUE(db::set_pref("dither_backdrop", false));  // slow without a display
    start(main_window);
    settle();
  }
  // A fade takes 260 ms after a delay of up to 80, more than one round of 300, and work that ends
  // may start more.
  void settle() {
    for (int i = 0; i < 3; i++) {
      test.run_until_idle();
      test.advance(300);
    }
  }
};

TEST_F(FirstRun, LeadsFromNothingToAConnectedModel) {
  test.click("ob-start");
  settle();
  EXPECT_THAT(test.text("ob-next"), HasSubstr("Skip for now"));
  test.click("ob-p-mistral");
  settle();
  test.type("a-key");
  test.press("enter");
  settle();
  EXPECT_EQ(test.text("ob-p-mistral"), "Mistral Connected");
  EXPECT_EQ(json::textMember(config::read_settings(), "provider"), "mistral");
  EXPECT_EQ(test.text("ob-next"), "Continue");

  test.click("ob-next");
  test.click("ob-th-linen");
  EXPECT_EQ(theme::theme_choice(db::preferences()), "linen");
  test.click("ob-next");
  // The second role replaces the first, so a single memory is left.
  for (const char* role : {"ob-role-designer", "ob-role-developer"}) {
    test.click(role);
    settle();
  }
  ASSERT_EQ(memory::list_memories().size(), 1u);
  EXPECT_EQ(memory::list_memories()[0].content, "Role: Software developer");
  // From step 3 back to 2, then on to 3 and to the last screen.
  test.click("ib-ob-back");
  test.click("ob-next");
  test.click("ob-next");
  test.click("ob-cover-later");
  settle();
  EXPECT_FALSE(test.has("onboarding"));
  start(main_window);
  EXPECT_FALSE(test.has("onboarding")) << "only once";
}

TEST_F(FirstRun, SaysWhenAServerOnThisComputerDoesNotAnswer) {
  test.click("ob-start");
  settle();
  test.click("ob-p-lmstudio");
  settle();
  EXPECT_EQ(test.text("ob-notice"), "Start LM Studio, then try again");
  // Nothing may be saved for a server that didn't answer.
  EXPECT_EQ(config::read_settings().find("providers"), nullptr);
}

}  // namespace
}  // namespace tarv::views
