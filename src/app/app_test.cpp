/*
 * Tests the application through its window, with a scripted engine at the other end. A test sends
 * prompts by typing or with send, lets the engine speak, ask, finish, fail or die, and then looks
 * at the task's state, the composer, the notice or the last request of a given method. Messages
 * from the engine take effect when the test draws or runs until idle, so one of these usually
 * stands between a message and its check. Calling start again stands for a restart of the
 * application.
 */
#include "src/app/prompt.h"
#include "src/app/testing.h"

#include "src/checkpoints/turns_file.h"
#include "src/tasks/threads.h"

namespace tarv::app {
namespace {

using testing::HasSubstr;

// Draws only the composer's input, which is all that typing and Enter need. Conversations are
// checked from the task's state, not from what is drawn.
ui::Element draw_composer(TarvApp& app, ui::Window&, TarvApp::Cx&) {
  return ui::Box("window").child(ui::ChildView(app.composer.input));
}

class Application : public DesktopTest {
 protected:
  void SetUp() override { start(draw_composer); }

  // "user: hello | agent: hi | error: no"
  std::string conversation() const {
    std::string out;
    for (const ChatItem& item : task().items) {
      // Indexed by the item's place in the variant, so the names must follow the order of
      // ChatItem's alternatives, and a new alternative needs its name here.
      constexpr const char* names[] = {"user", "agent", "thought", "call", "plan", "notice", "error"};
      out += (out.empty() ? "" : " | ") + std::string(names[item.index()]) + ": ";
      std::visit(
          [&](const auto& value) {
            // An item without a text member adds its name alone.
            if constexpr (requires { value.text; }) out += value.text;
          },
          item);
    }
    return out;
  }
  std::string composer() const { return app().composer.input.read().content(); }
  std::string notice() const { return app().window.notice.value_or(""); }
  // Gives "null" as long as no prompt has reached the engine, which tests use to show that one is
  // held back.
  std::string prompt() { return json::toText(engine().last("session/prompt")); }
};

// The undo belongs to another task, but its checkpoint has the same root folder as the open task,
// and that is enough to hold the prompt back.
TEST_F(Application, APromptWaitsForAnUndoInItsFolder) {
  // Undos are kept by task id and turn number; this one is turn 1 of a task that isn't open.
  const std::pair<std::string, std::uint64_t> turn("other", 1);
  update([&](TarvApp& self, TarvApp::Cx&) {
    self.turns.checkpoints["other"][1].root = folder.path("work");
    self.turns.undo[turn] = checkpoints::Working();
  });
  send("Go on");
  test.advance(5000);
  EXPECT_EQ(prompt(), "null") << "the files are half put back";
  update([&](TarvApp& self, TarvApp::Cx&) { self.turns.undo.erase(turn); });
  // Once the undo is gone, 200 ms must be enough for the waiting prompt to go out without another
  // action of the user.
  test.advance(200);
  EXPECT_THAT(prompt(), HasSubstr("Go on"));
}

// The engine never finishes this turn. The window closes in the middle of it, and the change must
// still be found in the saved turns.
TEST_F(Application, ATurnThatEndsWithTheWindowCanBeUndone) {
  folder.write("work/a.txt", "before\n");
  send("Change it");
  test.advance(2000);
  ASSERT_THAT(prompt(), HasSubstr("Change it"));
  // Written only after the prompt has been seen to go out. run_prompt waits for the capture of the
  // files before it sends, so "before" is the state that an undo returns to.
  folder.write("work/a.txt", "agent\n");
  engine().tell(R"({"sessionUpdate":"tool_call","toolCallId":"1","kind":"edit","title":"Edit",
      "status":"completed","locations":[{"path":"a.txt"}]})");
  test.draw();
  const std::string id = task().id;
  // The id was copied above because this replaces the application and the task with it.
  start(draw_composer);
  test.run_until_idle();
  const auto turns = checkpoints::load_turns(id);
  ASSERT_TRUE(turns && turns->size() == 1);
  EXPECT_EQ(turns->begin()->second.changes.size(), 1);
}

// Follows one turn from the keyboard to the task list: request, streamed reply, draft, duration
// and title.
TEST_F(Application, SendsAPromptAndShowsTheReplyAsItComes) {
  ASSERT_TRUE(app().work.active_thread()) << notice();
  EXPECT_EQ(json::textMember(*engine().last("session/new").find("params"), "cwd"), folder.path("work"));
  TestEngine& first = engine();
  test.type("Mend the login page");
  test.press("enter");
  EXPECT_EQ(composer(), "");
  // The title travels with the prompt because run_prompt adds it whenever it isn't a generic one.
  EXPECT_THAT(
      json::toText(first.last("session/prompt")),
      HasSubstr(R"("params":{"sessionId":"s1","prompt":[{"type":"text","text":"Mend the login page"}],)"
                R"("_meta":{"tarv":{"title":"Mend the login page"}}})"));
  // Two chunks must join into one agent message, with the blank that the second one begins with.
  first.say("I look");
  first.say(" at it.");
  test.draw();
  EXPECT_EQ(conversation(), "user: Mend the login page | agent: I look at it.");
  EXPECT_TRUE(task().running);

  test.advance(5000);
  EXPECT_FALSE(db::get_draft(folder.path("work")));  // another window would show it
  first.finish();
  test.draw();
  EXPECT_FALSE(task().running);
  // The clock moved 5000 ms during the turn, which gives 5 seconds, stored under 0 for the first
  // user message.
  EXPECT_EQ(task().turn_secs.at(0), 5U);
  ASSERT_EQ(app().work.projects.size(), 1U);
  EXPECT_EQ(app().work.projects[0].threads.at(0).title, task().title);
  EXPECT_THAT(*task().title, HasSubstr("login"));
}

TEST_F(Application, AsksForPermissionOneRequestAtATime) {
  send("go");
  const std::string options = R"("options":[{"optionId":"yes","name":"Allow","kind":"allow_once"}])";
  engine().ask(7, R"({"toolCall":{"title":"Run","rawInput":{"command":"ls"}},)" + options + "}");
  engine().ask(8, R"({"toolCall":{"title":"Write"},)" + options + "}");
  test.draw();
  ASSERT_EQ(task().permissions.size(), 2U);
  EXPECT_EQ(task().permissions[0].subject, "ls");
  // A copy, since answering erases the request that holds the id.
  const json::Value seen = task().permissions[0].id;
  // Both calls name request 7. The second comes within the pause that answer_permission keeps
  // after an answer, and request 7 is gone by then as well.
  for (int i = 0; i < 2; i++)  // the second click must not answer the other request
    update([&](TarvApp& self, TarvApp::Cx& cx) { self.answer_permission(seen, "yes", cx); });
  EXPECT_EQ(json::toText(engine().sent.back()),
            R"({"jsonrpc":"2.0","id":7,"result":{"outcome":{"outcome":"selected","optionId":"yes"}}})");
  ASSERT_EQ(task().permissions.size(), 1U);

  // Stopping cancels what waits.
  update([](TarvApp& self, TarvApp::Cx& cx) { self.stop_task(cx); });
  EXPECT_FALSE(engine().last("session/cancel").isNull());
  // Request 8 was never answered by the user, so stopping must answer it as cancelled instead of
  // leaving the engine waiting.
  EXPECT_THAT(json::toText(engine().sent.back()),
              HasSubstr(R"("id":8,"result":{"outcome":{"outcome":"cancelled"}})"));
}

TEST_F(Application, WhatIsWrittenMeanwhileWaitsAndComesBackWhenStopped) {
  send("one");
  send("two");
  EXPECT_THAT(prompt(), HasSubstr("one"));
  engine().finish();
  test.draw();
  EXPECT_THAT(prompt(), HasSubstr("two"));
  // The engine said nothing in the first turn, so the two user messages stand side by side.
  EXPECT_EQ(conversation(), "user: one | user: two");
  send("three");
  update([](TarvApp& self, TarvApp::Cx& cx) { self.stop_task(cx); });
  // The queued text is back as soon as the task is stopped, before the engine has replied to the
  // cancelled prompt.
  EXPECT_EQ(composer(), "three");
  // Only this reply ends the turn; until then the task counts as running.
  engine().finish("cancelled");
  test.draw();
  EXPECT_FALSE(task().running);
}

// The reply's end may be handled while many chunks are still waiting. finish_turn takes those in
// first; otherwise "two" would stand in the middle of the answer.
TEST_F(Application, AnAnswerStandsWholeBeforeTheNextPrompt) {
  send("one");
  send("two");
  std::string answer;
  for (int i = 0; i < 200; i++) {
    engine().say("x");
    answer += "x";
  }
  engine().finish();
  test.draw();
  test.run_until_idle();
  EXPECT_EQ(conversation(), "user: one | agent: " + answer + " | user: two");
  engine().say("y");
  test.draw();
  EXPECT_THAT(conversation(), HasSubstr("user: two | agent: y"));
}

// The first message has a file to prepare and the second has none, yet the second must not
// overtake it.
TEST_F(Application, PromptsGoOutAsTheyWereSent) {
  folder.write("notes.txt", "x");
  update([&](TarvApp& self, TarvApp::Cx& cx) {
    self.attach({folder.path("notes.txt")}, cx);
    self.send_message("one", cx);
    self.send_message("two", cx);
  });
  test.run_until_idle();
  EXPECT_THAT(prompt(), HasSubstr("one"));
  // "two" is in the queue because "one" has already begun a turn.
  ASSERT_EQ(task().queued.size(), 1U);
}

// A stop falls between the failed prompt and the engine's answer to the change of model. That
// answer must then end the turn and not send the prompt once more.
TEST_F(Application, AStopHoldsWhileTheRouteSwitches) {
  ASSERT_TRUE(db::set_pref("route_on", true));
  ASSERT_TRUE(db::set_pref("route", parse(R"(["a/two"])")));
  send("one");
  // With a route set, this failure doesn't end the turn: finish_turn returns early and the task
  // keeps running while the model is changed.
  engine().fail("session/prompt", "429 Too many requests");
  test.draw();
  ASSERT_FALSE(engine().last("session/set_config_option").isNull());
  update([](TarvApp& self, TarvApp::Cx& cx) { self.stop_task(cx); });
  engine().answer("session/set_config_option", json::Object{});
  test.draw();
  EXPECT_FALSE(task().running);
}

TEST_F(Application, QuestionsEndWithWhoeverAsked) {
  send("one");
  for (const int id : {7, 8}) engine().ask(id, R"({"toolCall":{"title":"Run"},"options":[]})");
  // The engine takes back request 7 alone, so 8 must remain.
  engine().write(parse(R"({"method":"$/cancel_request","params":{"requestId":7}})"));
  test.draw();
  ASSERT_EQ(task().permissions.size(), 1U);
  EXPECT_EQ(json::toText(task().permissions[0].id), "8");
  // The end of the turn clears the requests that are left, as nobody waits for their answers.
  engine().finish();
  test.draw();
  EXPECT_TRUE(task().permissions.empty());
}

TEST_F(Application, ANewTaskHasItsCommandsAtOnceAndItsWarningsWithTheFirstPrompt) {
  // Set before the next session is made and after the first one, so the messages show in the new
  // task and not in the one that "one" is sent to.
  welcome = {R"({"sessionUpdate":"available_commands_update","availableCommands":[{"name":"compact"}]})",
             R"({"sessionUpdate":"notice","severity":"warning","title":"A setting is wrong"})"};
  send("one");  // makes the next task's session
  update([](TarvApp& self, TarvApp::Cx& cx) { self.new_task(cx); });
  test.run_until_idle();
  ASSERT_EQ(task().commands.size(), 1U);
  // The warning has arrived but is held back. If it were shown now, the task would no longer pass
  // for an unused one.
  EXPECT_TRUE(task().is_unused());
  send("two");
  // The notice adds no text here, so the blank after its colon meets the one before the bar.
  EXPECT_EQ(conversation(), "notice:  | user: two");
}

TEST_F(Application, AProjectTakenOutOfTheListStaysOut) {
  send("one");
  engine().finish();
  test.draw();
  const std::string other = folder.path("other");
  ASSERT_TRUE(fs::makePathRecursive(other));
  update([&](TarvApp& self, TarvApp::Cx& cx) { self.open_folder(other, cx); });
  send("two");
  update([&](TarvApp& self, TarvApp::Cx& cx) { self.hide_project(folder.path("work"), cx); });
  // The list is read anew, which must not bring back the project that was hidden, although its
  // task still exists.
  update([](TarvApp& self, TarvApp::Cx& cx) { self.refresh_threads(cx); });
  test.run_until_idle();
  ASSERT_EQ(app().work.projects.size(), 1U);
  EXPECT_EQ(app().work.projects[0].path, other);
}

TEST_F(Application, TheNextTaskKnowsANewNote) {
  send("one");
  engine().write(parse(R"({"id":1,"method":"libtarv/tool_call","params":{"name":"memory_manage",
    "input":{"action":"add","content":"We use pnpm"}}})"));
  test.draw();
  // Looks up the newest engine at each call, since the one that knows the note is started only
  // after the note is saved.
  const auto knows = [&] { return json::toText(engines.back()->last("initialize")).contains("We use pnpm"); };
  // Saving the note takes real time that the test's clock doesn't drive, so this sleeps, for at
  // most 600 times 100 ms, or one minute.
  for (int i = 0; i < 600 && !knows(); i++) {
    std::this_thread::sleep_for(std::chrono::milliseconds(100));
    test.draw();
  }
  EXPECT_TRUE(knows());
  // The running task keeps its engine and its turn; only the next task's engine learns of the
  // note.
  EXPECT_TRUE(task().running);
}

// Neither what works nor what a task's commands have left running ends with a change of settings.
TEST_F(Application, ChangedSettingsHoldFromTheNextPromptOn) {
  // Stands for any change of settings that succeeds and needs engines to be started anew.
  const auto change = [&] {
    update([](TarvApp& self, TarvApp::Cx& cx) { self.change_settings([] { return Outcome<>(); }, "", cx); });
    test.run_until_idle();
  };
  send("one");
  TestEngine& first = engine();
  // This change falls into a running turn, and the next one into a pause in which the task's
  // commands still run. Neither may take the engine away, so "two" still goes to the first one.
  change();
  first.answer("session/prompt",
               parse(R"({"stopReason":"end_turn","_meta":{"tarv":{"leavesRunning":true}}})"));
  test.draw();
  change();
  send("two");
  test.run_until_idle();
  EXPECT_THAT(json::toText(first.last("session/prompt")), HasSubstr("two"));
  // After this turn nothing is left running, so the next prompt moves the session: the first
  // engine is told to close it and loses its owner.
  first.finish();
  test.draw();
  send("three");
  test.run_until_idle();
  EXPECT_FALSE(first.last("session/close").isNull());
  EXPECT_FALSE(first.has_owner());
  EXPECT_THAT(prompt(), HasSubstr("three"));
  EXPECT_EQ(conversation(), "user: one | user: two | user: three");
}

// The first task has ended its turn but left a command running, which must protect it from
// touch_recent_task while six later tasks push it down the list.
TEST_F(Application, LookingThroughTasksEndsNothingThatTheyLeaveRunning) {
  send("serve it");
  const TestEngine& first = engine();
  const std::string server = task().id;
  first.answer("session/prompt",
               parse(R"({"stopReason":"end_turn","_meta":{"tarv":{"leavesRunning":true}}})"));
  for (int i = 0; i < 6; i++) {
    update([](TarvApp& self, TarvApp::Cx& cx) { self.new_task(cx); });
    test.run_until_idle();
    send("look");
    engine().finish();
    test.draw();
  }
  EXPECT_TRUE(first.has_owner());
  // Seven tasks were used and one more may be prepared, which makes eight if none had been
  // unloaded.
  EXPECT_LT(app().work.tasks.size(), 8U) << "the idle ones are unloaded";
}

TEST_F(Application, AKilledEngineLosesNothing) {
  send("one");
  TestEngine& first = engine();
  first.say("half an ans");
  first.die("out of memory");
  test.draw();
  EXPECT_FALSE(task().running);
  // The half answer stays and the error follows it.
  EXPECT_EQ(conversation(), "user: one | agent: half an ans | error: out of memory");
  test.type("again");
  test.press("enter");
  // The first Enter only connects again. The text stays in the composer, so that nothing is lost
  // if this fails.
  EXPECT_EQ(composer(), "again");
  EXPECT_EQ(notice(), "Reconnecting. Send again in a moment.");
  EXPECT_EQ(json::textMember(*engine().last("session/load").find("params"), "sessionId"), "s1");
  // The session is loaded now, so the second Enter sends the text.
  test.press("enter");
  EXPECT_EQ(composer(), "");
  EXPECT_THAT(prompt(), HasSubstr("again"));
}

TEST_F(Application, WhatWaitsSurvivesAnEnginesEnd) {
  folder.write("notes.txt", "x");
  send("one");
  update([&](TarvApp& self, TarvApp::Cx& cx) { self.attach({folder.path("notes.txt")}, cx); });
  send("two");
  test.run_until_idle();
  send("three");
  // "one" is still running, so both later messages wait, the first of them with its attachment.
  ASSERT_EQ(task().queued.size(), 2U);
  engine().die("out of memory");
  test.draw();
  // Messages given back are joined by a line break in the order they were sent, and their
  // attachments return too.
  EXPECT_EQ(composer(), "two\nthree");
  EXPECT_THAT(app().composer.attachments, testing::ElementsAre(folder.path("notes.txt")));
  test.press("enter");  // connects again
  test.press("enter");
  test.run_until_idle();
  // The text is JSON here, so the line break shows as a backslash and an n.
  EXPECT_THAT(prompt(), HasSubstr("two\\nthree"));

  send("four");
  // "four" was waiting behind a turn that now fails, so it comes back without having been sent.
  engine().fail("session/prompt", "The quota is used up");
  test.draw();
  EXPECT_EQ(composer(), "four");
  test.press("enter");
  update([&](TarvApp& self, TarvApp::Cx& cx) { self.attach({folder.path("notes.txt")}, cx); });
  send("five");
  test.run_until_idle();
  // Copied before the restart, which replaces the list it stands in.
  const ThreadEntry thread = app().work.projects[0].threads.at(0);
  start(draw_composer);  // the window has closed
  // The new window begins with the draft of the folder. "five" was kept under its task and comes
  // back only when that task is opened.
  EXPECT_EQ(composer(), "");
  update([&](TarvApp& self, TarvApp::Cx& cx) { self.open_thread(thread, cx); });
  EXPECT_EQ(composer(), "five");
  EXPECT_EQ(app().composer.attachments.size(), 1U);
}

// A message is turned into prompt blocks, flattened as an engine would do it and loaded again.
// Text, tags and attachments must come out as the user wrote them.
TEST_F(Application, AReopenedTaskShowsWhatTheUserWrote) {
  folder.write("a b.txt", "x");
  send("one");
  engine().finish();
  // Without its engine the task can't be reused, so opening it below loads the session and its
  // history.
  engine().die();
  test.draw();
  // The engine makes one text of a prompt's blocks.
  const Message written{"Look\nat this", {"/plan", "$review"}, {folder.path("a b.txt")}};
  const auto prompt = compose_prompt(written, test.platform.images());
  ASSERT_TRUE(prompt);
  std::string text;
  for (const json::Value& block : prompt->blocks) {
    const json::Value* file = block.find("resource");
    if (file) text += "[Image #1]\nFile: " + std::string(json::textMember(*file, "uri")) + "\n";
    text += std::string(json::textMember(file ? *file : block, "text")) + "\n";
  }
  const auto chunk = [](json::Value content) {
    return json::toText(json::Object{
        {"sessionUpdate", "user_message_chunk"}, {"messageId", "m1"}, {"content", std::move(content)}});
  };
  // Both chunks carry the same message id, so the text and the image must become one user message.
  history = {chunk(json::Object{{"type", "text"}, {"text", text}}),
             chunk(json::Object{{"type", "image"}, {"mimeType", "image/png"}, {"data", "iVBORw=="}})};
  update([](TarvApp& self, TarvApp::Cx& cx) { self.open_thread(*self.work.listed("s1"), cx); });
  test.run_until_idle();
  ASSERT_EQ(task().items.size(), 1U);
  const Message read = written_message(std::get<UserMessage>(task().items[0]));
  EXPECT_EQ(read.text, written.text);
  EXPECT_EQ(read.tags, written.tags);
  // The image comes first, written to a file of its own, and then the file that the user had
  // attached under its own path.
  ASSERT_EQ(read.attachments.size(), 2U);
  EXPECT_EQ(fs::readFile(fs::here, read.attachments[0]), "\x89PNG");
  EXPECT_EQ(read.attachments[1], written.attachments[0]);
}

TEST_F(Application, AnEngineThatDoesNotStopIsLetGo) {
  send("one");
  const TestEngine& first = engine();
  update([](TarvApp& self, TarvApp::Cx& cx) { self.stop_task(cx); });
  // The engine has 10000 ms to end a stopped turn. After 9000 the task still runs, and 2000 more
  // pass the limit.
  test.advance(9000);
  EXPECT_TRUE(task().running);
  test.advance(2000);
  test.run_until_idle();
  EXPECT_FALSE(task().running);
  EXPECT_FALSE(first.has_owner());
  EXPECT_THAT(conversation(), HasSubstr("error: Tarv didn't stop in time"));
  // The first sending connects again and leaves the text in place; the second one sends it.
  send("two");
  send("two");
  EXPECT_THAT(prompt(), HasSubstr("two"));
}

TEST_F(Application, ANewQuestionBeginsWithoutAnAnswer) {
  send("one");
  const std::string question =
      R"({"toolCall":{"title":"Which?","_meta":{"tarv":{"question":true}}},"options":[]})";
  engine().ask(7, question);
  engine().ask(8, question);
  test.draw();
  update([](TarvApp& self, TarvApp::Cx& cx) {
    self.composer.answer.update(
        cx, [](ui::TextInput& input, const ui::TextInput::Cx& cx) { input.set_text("red", cx); });
    // The id is copied into a new value, because the call erases the request that it comes from.
    // What follows the colon in the option is the typed answer.
    self.answer_permission(json::Value(self.work.active_thread()->permissions.front().id), "__text__:red",
                           cx);
  });
  ASSERT_EQ(task().permissions.size(), 1U);
  // The second question is now in front and must not inherit "red".
  EXPECT_EQ(app().composer.answer.read().content(), "");
}

TEST_F(Application, AllIsWhereItWasAfterARestart) {
  send("one");
  engine().finish();
  test.draw();
  update([](TarvApp& self, TarvApp::Cx& cx) { self.new_task(cx); });
  // Typed but not sent, so it has to be kept as the folder's draft to survive the restart below.
  test.type("not sent yet");
  start(draw_composer);
  EXPECT_EQ(app().work.cwd, folder.path("work"));
  EXPECT_EQ(composer(), "not sent yet");
}

TEST_F(Application, SaysWhenItsFolderIsGone) {
  ASSERT_TRUE(fs::deleteTree(folder.folder(), "work"));
  start(draw_composer);
  EXPECT_THAT(notice(), HasSubstr("work is no longer there."));
  // The application falls back to another folder instead of staying in one that doesn't exist.
  EXPECT_NE(app().work.cwd, folder.path("work"));
}

TEST_F(Application, ADeletedTaskLeavesNothingBehind) {
  send("one");
  engine().finish();
  test.draw();
  const std::string first = task().id;
  update([&](TarvApp& self, TarvApp::Cx& cx) { self.toggle_pinned(first, cx); });
  EXPECT_EQ(db::pref_list("pinned_threads").size(), 1U);
  update([&](TarvApp& self, TarvApp::Cx& cx) { self.delete_task(first, cx); });
  EXPECT_TRUE(db::pref_list("pinned_threads").empty());
  EXPECT_NE(app().work.open_session, first);
  // The history may still lead to the deleted task, and going back must not open it.
  update([](TarvApp& self, TarvApp::Cx& cx) { self.go_back(cx); });
  EXPECT_NE(app().work.open_session, first);
  EXPECT_TRUE(app().work.projects[0].threads.empty());
}

TEST_F(Application, TheLastTaskOfAWorktreeStaysUntilTheWorktreeIsGone) {
  send("one");
  engine().finish();
  const std::string id = task().id, root = folder.path("work");
  // Writes a worktree record whose root is the task's own folder and then tries to delete the
  // task. Only the removed flag differs between the two calls.
  const auto remove_task = [&](bool is_removed) {
    EXPECT_TRUE(db::set_pref("worktrees", json::Array{json::Object{{"project", folder.path("main")},
                                                                   {"root", root},
                                                                   {"branch", "tarv/lock"},
                                                                   {"removed", is_removed}}}));
    update([&](TarvApp& self, TarvApp::Cx& cx) { self.delete_task(id, cx); });
  };
  remove_task(false);
  EXPECT_EQ(notice(), "Remove this task's worktree first. It holds the branch tarv/lock.");
  // A refused deletion leaves the task open.
  EXPECT_EQ(task().id, id);
  remove_task(true);
  EXPECT_NE(app().work.open_session, id);
}

TEST_F(Application, LinksLeadToTheWebAndToTheProjectsFiles) {
  folder.write("work/a b.md", "x");
  // One link for each case: a web address for the platform, a file with a blank in its name for
  // the panel, and a missing file for the notice.
  for (const char* link : {"https://tarv.example/x", "a b.md", "tarv-file:gone.md"})
    update([&](TarvApp& self, TarvApp::Cx& cx) { self.open_link(link, cx); });
  test.run_until_idle();
  EXPECT_THAT(test.platform.urls, testing::ElementsAre("https://tarv.example/x"));
  ASSERT_TRUE(app().panel.files.file);
  EXPECT_EQ(app().panel.files.file->path, folder.path("work/a b.md"));
  // The notice names the file without the link's prefix.
  EXPECT_EQ(notice(), "gone.md is not in this project");
}

TEST_F(Application, TextsBelongToTheirTasks) {
  send("one");
  test.type("more of one");
  update([&](TarvApp& self, TarvApp::Cx& cx) { self.attach({"/a/file.txt"}, cx); });
  const std::string first = task().id;
  // Leaving the task puts its text and attachments away under its id; the new task has a draft of
  // its own.
  update([](TarvApp& self, TarvApp::Cx& cx) { self.new_task(cx); });
  EXPECT_EQ(composer(), "");
  EXPECT_TRUE(app().composer.attachments.empty());
  test.type("a new thing");
  update([&](TarvApp& self, TarvApp::Cx& cx) { self.open_thread(*self.work.listed(first), cx); });
  EXPECT_EQ(composer(), "more of one");
  EXPECT_EQ(app().composer.attachments.size(), 1U);
  // Opening the listed task recorded the draft in the history, so going back returns to the new
  // text.
  update([](TarvApp& self, TarvApp::Cx& cx) { self.go_back(cx); });
  EXPECT_EQ(composer(), "a new thing");
  update([](TarvApp& self, TarvApp::Cx& cx) { self.go_forward(cx); });
  EXPECT_EQ(task().id, first);
  EXPECT_TRUE(task().running);
}

TEST_F(Application, ARefusedChoiceIsTakenBackAndAGoodOneKept) {
  send("one");
  update([](TarvApp& self, TarvApp::Cx& cx) { self.set_config_option("model", "a/two", cx); });
  // The choice shows at once, before the engine has replied.
  EXPECT_EQ(task().options[0].current_value, "a/two");
  engine().fail("session/set_config_option", "Prompt already in progress");
  test.draw();
  // The refusal restores the value that was there before the choice.
  EXPECT_EQ(task().options[0].current_value, "a/one");
  EXPECT_EQ(notice(), "Prompt already in progress");

  TestEngine& first = engine();
  // A part of the name is enough: "two" finds "a/two".
  send("/model two");
  first.answer("session/set_config_option", json::Object{});
  test.draw();
  // Looked at only after the engine has accepted the choice.
  EXPECT_EQ(db::preferences().text("last_model"), "a/two");
  // The next session begins with it.
  EXPECT_THAT(json::toText(engines.back()->last("session/set_config_option")), HasSubstr("a/two"));
  send("/model nothing");
  EXPECT_EQ(notice(), "No model matches \"nothing\"");
}

TEST_F(Application, AnswersTheModelsCallsOfItsOwnTools) {
  send("one");
  TestEngine& first = engine();
  const auto call = [&](int id, const std::string& params) {
    first.write(json::Object{{"id", id}, {"method", "libtarv/tool_call"}, {"params", parse(params)}});
    test.draw();
  };
  call(1, R"({"name":"todo","input":{"items":[{"content":"Read"}]}})");
  EXPECT_THAT(json::toText(first.sent.back()), HasSubstr("Checklist updated."));
  EXPECT_EQ(task().plan.size(), 1U);
  // The engine gets an error with JSON-RPC's code for an unknown method, not silence.
  call(2, R"({"name":"no_such_tool"})");
  EXPECT_THAT(json::toText(first.sent.back()), HasSubstr("-32601"));

  // A note for all projects is the user's to allow; the end of the turn is a no.
  call(3, R"({"name":"memory_manage","input":{"action":"add","scope":"global","content":"Name: Ada"}})");
  // The request comes from work outside the test's clock, so this waits in real time for at most a
  // minute.
  for (int i = 0; i < 600 && task().permissions.empty(); i++) {
    std::this_thread::sleep_for(std::chrono::milliseconds(100));
    test.draw();
  }
  ASSERT_EQ(task().permissions.size(), 1U);
  EXPECT_EQ(task().permissions[0].subject, "Name: Ada");
  update([](TarvApp& self, TarvApp::Cx& cx) { self.stop_task(cx); });
  // The stop answers the open question with a no, and the tool call that asked it must report that
  // to the engine.
  EXPECT_TRUE(first.waits_for("did not allow"));
}

TEST_F(Application, KeepsWhatIsChosenBeforeTheNextSessionIsThere) {
  send("one");
  engine().finish();
  ASSERT_TRUE(fs::makePathRecursive(folder.path("other")));
  update([&](TarvApp& self, TarvApp::Cx& cx) {
    self.open_folder(folder.path("other"), cx);
    // The new folder has no session yet, so the choice has to be kept apart from any task.
    ASSERT_FALSE(self.work.active_thread());
    self.set_config_option("model", "a/two", cx);
    EXPECT_EQ(self.options_in_force()[0].current_value, "a/two");
  });
  test.draw();
  // Once the session exists, the kept choice is sent to it.
  EXPECT_THAT(json::toText(engines.back()->last("session/set_config_option")), HasSubstr("a/two"));
  EXPECT_EQ(task().options[0].current_value, "a/two");
}

}  // namespace
}  // namespace tarv::app
