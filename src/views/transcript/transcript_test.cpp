/*
 * Drives the real main window against a test engine: the tests send prompts, feed the engine's
 * messages in and read back the texts on screen. The `Transcript` fixture opens the window and
 * shortens the tool call messages. After messages the tests let the app run until it is idle,
 * since what they check appears only then. The last test needs no window and calls the wording
 * functions directly.
 */
#include "src/views/transcript/transcript.h"

#include "src/app/testing.h"
#include "src/views/main_window.h"
#include "src/views/transcript/outline.h"
#include "src/views/transcript/tool_words.h"

namespace tarv::views {

using testing::HasSubstr;
using testing::Not;

namespace {

class Transcript : public app::DesktopTest {
 protected:
  // Must come first in each test, because the window has to be up before the engine sends
  // anything.
  void open() {
    start(main_window);
    test.run_until_idle();
  }
  // Puts the JSON together by hand. `rest` holds bare members without outer braces and must not be
  // empty, because a comma is written before it.
  void call(const std::string& id, const std::string& kind, const std::string& rest) {
    engine().tell(R"({"sessionUpdate":"tool_call","toolCallId":")" + id + R"(","kind":")" + kind + "\"," +
                  rest + "}");
  }
};

// Follows one turn from its first thought to the folded result. The items are the prompt at 0, the
// thought, three calls and the reply at 5, and the ids below count on these places.
TEST_F(Transcript, ShowsATurnWhileItRunsAndFoldsItsWork) {
  open();
  send("Fix the **lock**");
  engine().tell(R"({"sessionUpdate":"agent_thought_chunk","content":{"type":"text","text":"Let me look."}})");
  call("1", "read", R"("title":"Read","status":"completed","rawInput":{"path":"src/lock.cpp"})");
  call("2", "search", R"("title":"Search","status":"completed","rawInput":{"pattern":"flock"})");
  // Left in progress, so it has a row of its own while the two finished calls before it are summed
  // up in one line.
  call("3", "edit", R"("title":"Edit","status":"in_progress","rawInput":{"path":"src/lock.cpp"},
       "content":[{"type":"diff","path":"src/lock.cpp","oldText":"a\nb\n","newText":"a\nc\n"}])");
  test.run_until_idle();
  EXPECT_THAT(test.texts(), HasSubstr("Fix the lock"));
  EXPECT_THAT(test.texts(), HasSubstr("Explored 1 file and 1 search"));
  EXPECT_THAT(test.texts(), HasSubstr("Editing"));
  EXPECT_THAT(test.texts(), HasSubstr("Tarv is editing lock.cpp..."));
  // The search pattern is hidden inside the closed group until the click below opens it.
  EXPECT_THAT(test.texts(), Not(HasSubstr("flock")));
  test.click("ex-1");
  EXPECT_THAT(test.texts(), HasSubstr("flock"));
  test.click("tr-3");
  // The line "a" is the same on both sides, so only the removed and the added line appear.
  EXPECT_THAT(test.text("transcript"), HasSubstr("- b + c"));

  // Five choices go in, but only the ids 0 to 2 may come out, and the marker itself must not show
  // in the reply.
  engine().say("It is *fixed*.\n[[followups: Run the tests | NONE | two | three | four]]");
  engine().finish();
  test.run_until_idle();
  EXPECT_TRUE(test.has("fu-5-2"));
  EXPECT_FALSE(test.has("fu-5-3"));
  EXPECT_THAT(test.texts(), HasSubstr("It is fixed."));
  EXPECT_THAT(test.texts(), Not(HasSubstr("followups")));
  EXPECT_THAT(test.texts(), Not(HasSubstr("flock")));  // folded away
  // The fold is named after item 0, the prompt that began the turn.
  const std::string fold = "wk-" + task().id + "-0";
  test.click(fold);
  EXPECT_THAT(test.texts(), HasSubstr("flock"));

  // A draft is put into the composer first, to prove that a click on a follow-up sends its own
  // text and leaves the draft alone.
  update([](app::TarvApp& self, app::TarvApp::Cx& cx) { self.set_composer_text("half a thought", cx); });
  test.click("fu-5-0");
  test.run_until_idle();
  // Item 6 is the first one after the reply, so it is the prompt that the click has sent.
  EXPECT_EQ(std::get<app::UserMessage>(task().items[6]).text, "Run the tests");
  EXPECT_EQ(app().composer.input.read().content(), "half a thought");
}

// The reason must be on screen even though the turn did some work before it failed.
TEST_F(Transcript, AFailedTurnSaysWhy) {
  open();
  send("Go");
  call("1", "execute", R"("title":"Run","status":"completed","rawInput":{"command":"make"})");
  engine().fail("session/prompt", "The quota is used up");
  test.run_until_idle();
  EXPECT_THAT(test.texts(), HasSubstr("The quota is used up"));
  // The line break in the pattern limits the check to "make" at the end of a line.
  EXPECT_THAT(test.texts(), Not(HasSubstr("make\n")));
}

TEST_F(Transcript, PermissionCardsShowAllThatIsKnown) {
  open();
  send("Clean up");
  // The risk stands only in the title, the command only in the raw input and the folder only in
  // the content, so the card has to draw on three places.
  engine().ask(7, R"({"toolCall":{"toolCallId":"1","title":"Run (risk: removes files) now","kind":"execute",
      "rawInput":{"command":"tidy --all"},
      "content":[{"type":"content","content":{"type":"text","text":"in /srv"}}]},
      "options":[{"optionId":"yes","name":"Allow","kind":"allow_once"},
                 {"optionId":"no","name":"No","kind":"reject_once"}]})");
  test.run_until_idle();
  for (const char* text : {"Allow Tarv to run this command?", "risk: removes files", "tidy --all", "in /srv"})
    EXPECT_THAT(test.texts(), HasSubstr(text));
  EXPECT_THAT(test.texts(), Not(HasSubstr("cooking")));
  test.click("perm-no");
  // The answer must carry the option's id, not the name on the button.
  EXPECT_THAT(json::toText(engine().sent.back()), HasSubstr(R"("optionId":"no")"));
  EXPECT_FALSE(test.has("permission"));
}

TEST_F(Transcript, LongTasksShowTheirEnd) {
  open();
  update([](app::TarvApp& self, app::TarvApp::Cx& cx) {
    app::TaskState& task = *self.work.active_thread();
    // A task that is neither fresh nor loaded would get the "Opening task" row from `add_state`.
    task.fresh = false;
    task.loaded = true;
    for (int i = 0; i < 30; i++) {
      // The full stop ends the number, so a search for "prompt 2." could not match "prompt 29.".
      task.items.emplace_back(app::UserMessage{.text = "prompt " + std::to_string(i) + "."});
      task.items.emplace_back(app::AgentMessage{.text = "reply"});
    }
    self.chat.show_end();
    cx.notify();
  });
  EXPECT_THAT(test.texts(), HasSubstr("prompt 29."));
  // Blocks out of sight are not built and have no text to find, so the test must scroll up before
  // it looks for the button.
  const auto top = [&] {
    update([](app::TarvApp& self, app::TarvApp::Cx& cx) {
      self.chat.scroll.scroll_to_item(0);
      cx.notify();
    });
  };
  top();
  // Of 30 turns the last 12 are shown, from 18 to 29. That leaves 18 hidden, of which one click
  // brings 12.
  EXPECT_THAT(test.texts(), HasSubstr("Show 12 earlier messages"));
  EXPECT_THAT(test.texts(), HasSubstr("prompt 18."));
  test.click("show-earlier");
  // The click puts older turns above, so the list has to go to its top again.
  top();
  // 24 turns are shown now, and the 6 that remain are fewer than a full step.
  EXPECT_THAT(test.texts(), HasSubstr("Show 6 earlier messages"));
}

// Each check reads "label/icon". Calls are taken to be in the running turn, so the status decides
// between the two wordings.
TEST(ToolWords, NameEveryKindOfCall) {
  const auto words = [](const char* kind, const char* status, const char* input, const char* name = "",
                        const char* title = "") {
    const app::ToolCallEntry call{
        .name = name, .title = title, .kind = kind, .status = status, .raw_input = app::parse(input)};
    return tool_call_label(call, is_working(call, true)) + "/" + tool_call_icon(call);
  };
  EXPECT_EQ(words("edit", "pending", "{}"), "Editing/file-edit");
  EXPECT_EQ(words("fetch", "pending", "{}"), "Fetching/task-run");
  // The command is a list here and not a text; the short "Ran" shows that a subject was still
  // found.
  EXPECT_EQ(words("execute", "completed", R"({"command":["git","status"]})"), "Ran/terminal");
  EXPECT_EQ(words("execute", "failed", "{}"), "Command failed/terminal");
  EXPECT_EQ(words("think", "completed", "{}", "", "Running"), "Tool finished/thought");
  EXPECT_EQ(words("other", "completed", "{}", "", "Running lint"), "Ran lint/task-run");
  EXPECT_EQ(words("other", "completed", "{}", "", "Runningman"), "Runningman/task-run");
  EXPECT_EQ(words("other", "pending", R"({"action":"browser","browser_action":"open_tab"})", "computer_use"),
            "Control browser · open tab/desktop-action");
  EXPECT_EQ(words("other", "completed", R"({"request":{"agent":"scout"}})"), "Agent finished/agent");
  // Completed by its status, yet at work by its reply: the case that `is_working` has to tell
  // apart.
  app::ToolCallEntry sent{.status = "completed",
                          .text = "Sent to scout, which works on it now.",
                          .raw_input = app::parse(R"({"agent":"scout"})")};
  EXPECT_TRUE(is_working(sent, true));
  EXPECT_FALSE(is_working(sent, false));  // in a later turn it has long ended
  // The flag wins over the reply, which still says that the agent is at work.
  sent.work_ended = true;
  EXPECT_FALSE(is_working(sent, true));
}

}  // namespace

}  // namespace tarv::views
