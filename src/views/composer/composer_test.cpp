/*
 * Drives the composer through the whole main window, with typed keys and clicks, and checks both
 * the app's state and what is on the screen. The engine's messages are fed in by hand. Work in the
 * background has to be run until idle before its result can be seen.
 */
#include "src/app/testing.h"
#include "src/views/main_window.h"

namespace tarv::views {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

class Composer : public app::DesktopTest {
 protected:
  // The window is settled and drawn once before a test begins, so that there are elements to click
  // and a field to type into.
  Composer() {
    start(main_window);
    test.run_until_idle();
    test.draw();
  }
  const std::string& text() { return app().composer.input.read().content(); }
};

// The app's own "plan" matches exactly and comes before "planets", which only begins so. Enter
// makes it a tag rather than text, as it is a mode.
TEST_F(Composer, CompletesCommandsWithTheKeyboard) {
  engine().tell(R"({"sessionUpdate":"available_commands_update","availableCommands":[
    {"name":"planets","description":"Lists them"},{"name":"doctor","description":"Looks at the plan"}]})");
  test.run_until_idle();
  test.type("/plan");
  EXPECT_THAT(test.text("completion-0"), HasSubstr("/plan"));
  EXPECT_THAT(test.text("completion-1"), HasSubstr("/planets"));
  test.press("enter");
  EXPECT_THAT(app().composer.tags, ElementsAre("/plan"));
  EXPECT_EQ(text(), "");
  test.type("/plan");
  test.press("escape");
  EXPECT_FALSE(test.has("completion-0"));
  EXPECT_EQ(text(), "/plan") << "closing the menu keeps what was typed";
}

TEST_F(Composer, AttachesAFileByItsName) {
  // The file must exist before "@" is typed, because the folder is read when the menu opens and
  // not again while it shows.
  ASSERT_TRUE(fs::writeFile(fs::here, folder.path("work/notes.md"), "x"));
  test.type("Read @no");
  // Lets the reading in the background end; the draw after it then puts the file into the menu.
  test.run_until_idle();
  test.draw();
  test.click("completion-0");
  EXPECT_THAT(app().composer.attachments, ElementsAre(folder.path("work/notes.md")));
  // The text before "@" is kept with its space.
  EXPECT_EQ(text(), "Read ");
  test.click("remove-att-0");
  EXPECT_THAT(app().composer.attachments, ElementsAre());
}

TEST_F(Composer, HasTheKeyboardUnlessAnotherFieldWantsIt) {
  test.click("threads");  // takes no text
  test.type("a");
  EXPECT_EQ(text(), "a");
  test.click("search");
  test.click("chip-project");
  ASSERT_TRUE(test.has("menu-project"));
  test.click("search-box");
  EXPECT_FALSE(test.has("menu-project"));
  test.type("b");
  EXPECT_EQ(app().sidebar.search.read().content(), "b");
  EXPECT_EQ(text(), "a");
}

// Goes through the button's roles in turn: it sends, it queues while a turn runs, and it stops
// once there is nothing left to send.
TEST_F(Composer, SendsQueuesAndStops) {
  test.type("It costs $20");
  test.press("enter");
  ASSERT_TRUE(task().running) << "no skill has that name: Enter sends";
  test.type("And then this");
  test.click("send");
  EXPECT_THAT(test.text("queued"), HasSubstr("And then this"));
  test.click("ib-clear-queue");
  EXPECT_FALSE(test.has("queued"));
  test.type(" ");
  ASSERT_TRUE(test.has("stop")) << "blanks are nothing to send";
  test.click("stop");
  EXPECT_FALSE(engine().last("session/cancel").isNull());
}

TEST_F(Composer, TellsWhereATaskWorksFromItsBeginningOn) {
  update([](app::TarvApp& self, app::TarvApp::Cx& cx) {
    self.project.branch = "main";
    cx.notify();
  });
  EXPECT_TRUE(test.has("chip-project"));
  // Sending gives the task its first items, and from then on the project is plain text instead of
  // a chip with a menu.
  send("Go");
  EXPECT_FALSE(test.has("chip-project"));
  EXPECT_EQ(test.text("context-chips"), "work main");
}

}  // namespace
}  // namespace tarv::views
