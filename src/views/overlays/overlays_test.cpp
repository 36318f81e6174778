/*
 * Plays through the palette, saved prompts, retrying with another model and the find bar in a
 * whole main window, with a test engine giving the answers.
 */
#include "src/app/testing.h"
#include "src/views/main_window.h"

namespace tarv::views {
namespace {

using testing::HasSubstr;
using testing::Not;

class Overlays : public app::DesktopTest {
 protected:
  Overlays() {
    start(main_window);
    test.run_until_idle();
  }
  // Each turn adds a question and an answer and ends the task. Just the first answer has the
  // pearl, so a search for it has one match, at the far end of a long conversation.
  void talk(int turns) {
    for (int i = 0; i < turns; i++) {
      send("Question " + std::to_string(i));
      engine().say(std::string("Answer ") + (i == 0 ? "with a pearl" : "of no kind"));
      engine().finish();
      test.run_until_idle();
    }
  }
  const std::string& draft() { return app().composer.input.read().content(); }
};

TEST_F(Overlays, ThePaletteRunsWhatIsTyped) {
  test.press("ctrl-shift-p");
  test.type("toggle sid");
  EXPECT_THAT(test.text("palette-list"), HasSubstr("Toggle sidebar"));
  // Up and then down returns to the first row however many there are, because the selection wraps
  // round.
  test.press("up");
  test.press("down");
  test.press("enter");
  EXPECT_FALSE(test.has("palette"));
  EXPECT_FALSE(app().sidebar.shown);
  test.type("hello");
  EXPECT_EQ(draft(), "hello") << "the composer has the keyboard again";

  test.press("ctrl-shift-p");
  test.type("no such thing");
  EXPECT_THAT(test.text("palette"), HasSubstr("No matches"));
  // Enter with no entries does nothing and leaves the palette open, so it takes the escape to shut
  // it.
  test.press("enter");
  test.press("escape");
  EXPECT_FALSE(test.has("palette"));
  EXPECT_EQ(draft(), "hello");
}

TEST_F(Overlays, PromptsAreSavedAndInserted) {
  test.type("Review this");
  test.press("ctrl-shift-s");
  // With a draft and no query the first row offers to save the message, and it is the selected
  // one.
  test.press("enter");
  EXPECT_THAT(test.texts(), HasSubstr("Saved. Open your prompts"));
  test.advance(8100);
  EXPECT_THAT(test.texts(), Not(HasSubstr("Saved. Open"))) << "messages go by themselves";
  test.press("ctrl-shift-s");
  // The draft is now among the saved prompts, so the row for saving is gone and enter takes the
  // prompt itself. It is added on a new line after the draft.
  test.press("enter");
  EXPECT_EQ(draft(), "Review this\nReview this");
}

TEST_F(Overlays, TheLastPromptGoesToAnotherModel) {
  talk(1);
  test.type("half a thought");
  test.press("ctrl-shift-p");
  test.type("try again");
  test.press("enter");
  // The first enter runs the command, which opens the palette again with the models; this one
  // takes the first other model.
  test.press("enter");
  // The model change needs its answer before the prompt is sent again.
  engine().answer("session/set_config_option", json::Object{});
  test.run_until_idle();
  EXPECT_THAT(json::toText(engine().last("session/set_config_option")), HasSubstr("a/two"));
  EXPECT_TRUE(task().running);
  EXPECT_EQ(task().user_messages(), 2U);
  EXPECT_EQ(draft(), "half a thought");
}

TEST_F(Overlays, FindsMessagesThatAreFarAway) {
  talk(20);
  // The first answer is too far up to be drawn, so finding it must also scroll there.
  EXPECT_THAT(test.texts(), Not(HasSubstr("pearl")));
  test.press("ctrl-f");
  test.type("PEARL");
  test.run_until_idle();
  test.draw();
  EXPECT_EQ(test.text("find-count"), "1 of 1");
  ASSERT_TRUE(test.has("found"));
  EXPECT_THAT(test.text("found"), HasSubstr("pearl"));
  const ui::Rect list = test.find("transcript").bounds, found = test.find("found").bounds;
  EXPECT_TRUE(found.y >= list.y && found.y + found.height <= list.y + list.height);
  test.click("jump-to-latest");
  test.run_until_idle();
  test.draw();
  EXPECT_FALSE(test.has("jump-to-latest"));
  // Selects the old query, so that typing replaces it.
  test.press("ctrl-a");
  test.type("question");
  // The search starts at the latest match, and up goes to the one before.
  EXPECT_EQ(test.text("find-count"), "20 of 20");
  test.press("up");
  EXPECT_EQ(test.text("find-count"), "19 of 20");
  test.press("escape");
  EXPECT_FALSE(test.has("find-bar"));
}

}  // namespace
}  // namespace tarv::views
