// The whole desktop but its display: the window's views, a real engine and a scripted model.
#include <future>

#include "src/app/testing.h"
#include "src/client/child.h"
#include "src/views/main_window.h"
#include "tests/support/scripted_model.h"

namespace tarv {
namespace {

// Joins a real engine, run as a child process, to a window without a display and a model that
// answers from a script. The constructor prepares settings and environment, so a test sets up its
// model answers and then calls open().
class Desktop : public app::DesktopTest {
 protected:
  Desktop() {
    // The model is a member and so exists before this body runs; its address can go into the
    // settings.
    folder.write("home/settings.json", R"({"provider":"scripted","models":{"scripted":"scripted"},
      "providers":{"scripted":{"protocol":"openai-responses","base_url":")" +
                                           model.url() + R"(","auth":{"type":"none"}}}})");
    setenv("TARV_BIN", engine().c_str(), 1);
    setenv("TARV_HOME", folder.path("home").c_str(), 1);
  }
  ~Desktop() override {
    unsetenv("TARV_BIN");
    unsetenv("TARV_HOME");
    // The state is let go before the engines are shut down. Both happen while the scripted model
    // still exists, since members are destroyed after this body.
    state = {};
    shutdown_engines();
  }

  // The engine program is expected in the same folder as the test program.
  static std::string engine() { return paths::join({*paths::parent(native::ownExecutable()), "tarv"}); }
  // May be called again in one test: the new window starts over the same home folder and has to
  // find there what the first one left.
  void open() {
    process::StartOptions command;
    command.arguments = {engine()};
    start(views::main_window, [command](EngineEvents events) { return spawn_engine_child(command, events); });
    // A notice ends the wait as well, so that a failed start is reported by its own text instead
    // of by running out of time.
    wait([&] { return app().work.active_thread() || app().window.notice; });
    ASSERT_TRUE(app().work.active_thread()) << *app().window.notice;
  }
  // Sleeps in real time for the engine process and advances the test's clock by the same 20 ms for
  // the window. 3000 rounds make at least 60 seconds before it gives up. The condition is called
  // once more for the assertion, so it must bear repeating, and a failure here leaves only this
  // method, not the test.
  void wait(const std::function<bool()>& done) {
    for (int i = 0; i < 3000 && !done(); i++) {
      std::this_thread::sleep_for(std::chrono::milliseconds(20));
      test.advance(20);
    }
    ASSERT_TRUE(done()) << test.texts();
  }

  test::ScriptedModel model{{}};
};

TEST_F(Desktop, RunsATaskAndFindsItAgain) {
  // The answer is chosen by what the request contains, so the naming request may arrive before or
  // after the others.
  model.otherwise([](const test::ModelRequest& request) -> test::ModelAnswer {
    if (!request.json.find("tools")) return test::say("Folder list");  // it also names the task
    if (!request.toolResults().empty()) return test::say("All is there.");
    return test::say("I list the folder.").call("shell", R"({"action":"run","command":"touch made"})");
  });
  open();
  test.type("List the folder please");
  test.press("enter");
  wait([&] { return test.has("perm-allow_once"); });
  EXPECT_THAT(test.texts(), testing::HasSubstr("touch made"));
  // The command must not have run while the permission is still open; the same check after the
  // click proves that it ran then.
  EXPECT_FALSE(fs::exists(folder.folder(), "work/made"));
  test.click("perm-allow_once");
  wait([&] { return !task().running; });
  EXPECT_THAT(test.texts(), testing::HasSubstr("All is there."));
  EXPECT_TRUE(fs::exists(folder.folder(), "work/made"));
  // Copied, because after the next open() the current task is that of the new window.
  const std::string id = task().id;

  open();
  wait([&] { return app().work.projects.size() == 1 && test.has("t-" + id); });
  test.click("t-" + id);
  // The old messages can be checked only once the task is loaded, not as soon as it is selected.
  wait([&] { return app().work.active_thread() && task().loaded; });
  EXPECT_THAT(test.texts(), testing::HasSubstr("List the folder please"));
  EXPECT_THAT(test.texts(), testing::HasSubstr("Worked for "));
  EXPECT_THAT(test.texts(), testing::HasSubstr("All is there."));
}

// A day's work, by the ids that the window gives its elements.
TEST_F(Desktop, ServesAWholeDay) {
  folder.write("work/lock.cpp", "int a;\nflock(fd);\n");
  folder.write("work/notes.md", "Remember the lock.\n");
  // Holds back the last answer of the first turn until the test has written its next message, so
  // that message is surely typed while the task works.
  std::promise<void> typed;
  model.otherwise([&](const test::ModelRequest& request) -> test::ModelAnswer {
    if (!request.json.find("tools")) return test::say("Mend the lock");
    const std::vector<std::string> results = request.toolResults();
    const auto wants = [&](const char* text) { return request.body.rfind(text) != std::string::npos; };
    // Checked before the results are counted: any count would lead the second turn into a branch
    // meant for the first.
    if (wants("And the notes")) return test::say("The **notes** are fine.");
    if (results.empty()) {
      return test::think("Where is it?")
          .say("I look.")
          .call("read_file", R"({"path":"lock.cpp"})")
          .call("grep_files", R"({"pattern":"flock"})");
    }
    // The first answer makes two calls at once, so the counts run 0, 2, 3 and then 4, which
    // reaches the promise below.
    if (results.size() == 2)
      return test::call("edit_file", R"({"path":"lock.cpp","old_string":"int a;","new_string":"int b;"})");
    if (results.size() == 3) return test::call("shell", R"({"action":"run","command":"touch made"})");
    // A promise gives out its future once and throws on a second request, so only one model
    // request may get here.
    typed.get_future().wait();
    return test::say("Done:\n\n```cpp\nint b;\n```\n\n| a | b |\n|---|---|\n| 1 | 2 |\n");
  });
  open();

  // A prompt with a file and a mode
  test.type("/plan");
  test.press("enter");
  test.type("Mend the lock @not");
  wait([&] { return test.has("completion-0"); });
  // This enter takes the completion offered for "@not"; the one after the two checks sends the
  // prompt.
  test.press("enter");
  EXPECT_TRUE(test.has("att-0"));
  EXPECT_TRUE(test.has("ctag-0"));
  test.press("enter");
  wait([&] { return test.has("perm-allow_once"); });
  EXPECT_THAT(model.request(0).body, testing::HasSubstr("Mode: /plan"));
  EXPECT_THAT(test.texts(), testing::HasSubstr("touch made"));
  // The permission shows the command itself and not the internal name of the tool.
  EXPECT_THAT(test.texts(), testing::Not(testing::HasSubstr("shell.run")));
  test.click("perm-allow_once");

  // Written while it works, sent when it is done
  test.type("And the notes?");
  test.press("enter");
  EXPECT_THAT(test.text("queued"), testing::HasSubstr("And the notes?"));
  // Released only after the queued text was checked; sooner, the turn could end before the message
  // is written.
  typed.set_value();
  // The task may stand still for a moment between the two turns, so the count of user messages is
  // needed too.
  wait([&] { return !task().running && task().user_messages() == 2; });
  // The model wrote **notes**; the window shows the word without its stars.
  EXPECT_THAT(test.texts(), testing::HasSubstr("The notes are fine."));
  EXPECT_EQ(*fs::readFile(folder.folder(), "work/lock.cpp"), "int b;\nflock(fd);\n");
  const std::string id = task().id;
  EXPECT_THAT(test.text("t-" + id), testing::HasSubstr("lock"));

  // The work of the first turn is folded, and found
  EXPECT_THAT(test.texts(), testing::Not(testing::HasSubstr("Explored")));
  test.click("wk-" + id + "-0");
  // One read_file and one grep_files make up this summary, which was absent while the work was
  // folded.
  EXPECT_THAT(test.texts(), testing::HasSubstr("Explored 1 file and 1 search"));
  test.press("ctrl-f");
  test.type("which");
  EXPECT_EQ(test.text("find-count"), "No matches");
  // Selects the earlier word, so that typing replaces it.
  test.press("ctrl-a");
  test.type("notes");
  EXPECT_EQ(test.text("find-count"), "3 of 3");
  test.press("escape");

  // Pinned, forked, archived, deleted
  test.right_click("t-" + id);
  test.advance(300);
  test.click("tm-pin");
  EXPECT_TRUE(app().work.pinned.contains(id));
  test.press("ctrl-shift-p");
  test.type("fork");
  test.press("enter");
  // The fork has an id of its own. Waiting for the id to change keeps the checks below from
  // passing on the original task.
  wait([&] { return app().work.active_thread() && task().id != id && task().loaded; });
  const std::string fork = task().id;
  EXPECT_THAT(test.texts(), testing::HasSubstr("The notes are fine."));
  test.press("ctrl-n");
  EXPECT_TRUE(test.has("headline"));
  test.hover("t-" + id);
  test.click("ta-" + id);
  EXPECT_FALSE(test.has("t-" + id));
  test.click("show-archived");
  test.hover("t-" + id);
  test.click("td-" + id);
  test.click("td-" + id);
  EXPECT_FALSE(test.has("t-" + id));
  // Looks into the app's own list as well, since the view alone could merely be hiding the task.
  update([&](app::TarvApp& self, app::TarvApp::Cx&) { EXPECT_FALSE(self.work.listed(id)); });
}

TEST_F(Desktop, UndoesWhatATurnChanged) {
  folder.write("work/lock.cpp", "int a;\n");
  std::string asked;
  model.otherwise([&](const test::ModelRequest& request) -> test::ModelAnswer {
    if (!request.json.find("tools")) return test::say("Mend the lock");
    // Asked first for the second turn, whose body is kept to see what the engine told the model
    // about the undo.
    if (request.body.contains("What now?")) {
      asked = request.body;
      return test::say("I see.");
    }
    // Each answer makes one call, so the count of results is the step: 0 reads, 1 edits, 2 runs
    // the command, and 3 ends the turn.
    switch (request.toolResults().size()) {
      case 0:
        return test::call("read_file", R"({"path":"lock.cpp"})");
      case 1:
        return test::call("edit_file", R"({"path":"lock.cpp","old_string":"int a;","new_string":"int b;"})");
      case 2:
        return test::call("shell", R"({"action":"run","command":"touch made"})");
    }
    return test::say("Done.");
  });
  open();
  send("Mend the lock please");
  wait([&] { return test.has("perm-allow_once"); });
  test.click("perm-allow_once");
  wait([&] { return !task().running; });
  // Made of the task's id and the index of the turn, so it still fits after a new window opens the
  // same task.
  const std::string key = task().id + "-0";
  // One file was changed by the edit tool and the other, made, by the shell command.
  EXPECT_THAT(test.texts(), testing::HasSubstr("2 files changed"));

  // The first click only shows what else would be affected, here the file from the command.
  // lock.cpp still has its new text until the second click, on the other id, undoes the turn.
  test.click("cpu-" + key);
  EXPECT_THAT(test.texts(), testing::HasSubstr("Changed by a command, by you or by another task\nmade"));
  EXPECT_EQ(folder.read("work/lock.cpp"), "int b;\n");
  test.click("cpr-" + key);
  EXPECT_EQ(folder.read("work/lock.cpp"), "int a;\n");
  EXPECT_FALSE(fs::exists(folder.folder(), "work/made"));

  send("What now?");
  wait([&] { return !task().running; });
  // The model is told which files went back, as what it read before no longer holds. The next
  // check makes sure that the user doesn't see this note.
  EXPECT_THAT(asked, testing::HasSubstr("previous content: lock.cpp, made. Read them again before editing."));
  EXPECT_THAT(test.texts(), testing::Not(testing::HasSubstr("previous content")));

  // The next window knows it, too.
  const std::string id = task().id;
  open();
  wait([&] { return test.has("t-" + id); });
  test.click("t-" + id);
  wait([&] { return test.has("cpu-" + key); });
  EXPECT_THAT(test.texts(), testing::HasSubstr("Undone"));
  // On a turn already undone the same element brings the changes back, even in a window that
  // didn't do the undoing.
  test.click("cpu-" + key);
  EXPECT_EQ(folder.read("work/lock.cpp"), "int b;\n");
  EXPECT_TRUE(fs::exists(folder.folder(), "work/made"));
}

TEST_F(Desktop, ATaskGoesOnWithSettingsThatChangedMeanwhile) {
  std::string asked;
  model.otherwise([&](const test::ModelRequest& request) -> test::ModelAnswer {
    if (!request.json.find("tools")) return test::say("Two lists");
    // Overwritten by each request that has tools, so at the end it holds the last one.
    asked = request.body;
    if (!request.toolResults().empty()) return test::say("Listed.");
    return test::call("shell", R"({"action":"run","command":"touch made"})");
  });
  open();
  send("List the first folder");
  wait([&] { return test.has("permission"); });
  // Taken while the permission is open. The settings change in the middle of the turn, which must
  // still finish after its permission is given.
  const std::uint64_t before = task().engine->id();
  update([](app::TarvApp& self, app::TarvApp::Cx& cx) {
    self.change_settings([] { return db::set_pref("persistent_mode", true); }, "", cx);
  });
  test.click("perm-allow_once");
  wait([&] { return !task().running; });
  send("And the second");
  wait([&] { return !task().running; });
  // Another id shows that the second message went to a new engine. The request must hold both
  // prompts and the new mode, so the conversation moved along with the settings.
  EXPECT_NE(task().engine->id(), before);
  for (const char* text : {"List the first folder", "And the second", "Persistent mode is ON"})
    EXPECT_THAT(asked, testing::HasSubstr(text));
}

TEST_F(Desktop, StopsATask) {
  model.otherwise(test::say("I wait.").call("shell", R"({"action":"run","command":"touch made"})"));
  open();
  send("wait");
  wait([&] { return test.has("permission"); });
  test.click("stop");
  wait([&] { return !task().running; });
  // Stopping withdraws the open question without an answer, and the missing file shows that the
  // command never ran.
  EXPECT_FALSE(test.has("permission"));
  EXPECT_FALSE(fs::exists(folder.folder(), "work/made"));
}

}  // namespace
}  // namespace tarv
