// window-pictures FOLDER [LANGUAGE]: the window in the states that people see most, without a display.
#include <filesystem>

#include "src/app/testing.h"
#include "src/ui/qt/test_session.h"
#include "src/views/main_window.h"

using namespace tarv;

namespace {

// Both are set in main() before the tests run, because the fixture's constructor already reads
// them.
std::string out_folder, assets;

// Holds many kinds of formatting at once: bold, code, a nested list, a link, a code block, a
// table, a warning, a bare address, wide characters and an emoji. It also has the word "lock" in
// many places, which the find picture searches for. A closing parenthesis followed directly by a
// double quote would end the literal, here and in the JSON texts below.
constexpr const char* reply =
    R"(The lock file was **left behind** when the engine stopped between `open` and `flock`. I changed three things:

1. The file is created *after* the lock is held.
2. A stale lock is taken over when its process is gone.
   - checked by process id
   - and by start time
3. Errors say [what to do](https://example.com/locks).

```cpp
// Takes the lock, or says who has it.
Result<Lock> take(const Path& file) {
  const int fd = TRY(openFile(file, "w"));
  return Lock(fd, 42);
}
```

| Case | Before | After |
|---|---|---|
| Fresh folder | 12 ms | **3 ms** |
| Stale lock | fails | taken over |

> [!WARNING]
> Old versions ignore the new file.

See https://github.com/example/engine/issues/2981 for more — 漢字 and emoji 🚀 work too.)";

// GoogleTest makes a new fixture for each test, so no test sees another's window. Inside a test
// the steps build on each other: a picture shows whatever the clicks, keys and engine messages
// before it have left open, which is why many are followed by an escape.
class Pictures : public app::DesktopTest {
 protected:
  Pictures() : DesktopTest(ui::make_qt_text()) {
    std::filesystem::create_directories(out_folder);
    // Assets, image reader and reduced motion are set before start() builds the window, so that
    // the first drawing already has them.
    test.platform.assets_folder = assets;
    test.platform.image_reader = ui::make_qt_images();
    test.app.reduced_motion = true;
    start(views::main_window);
    test.run_until_idle();
  }

  // In the sidebar, from now on.
  void add_tasks() {
    // Fills only the fixture's own list. The window shows nothing of it until the next save()
    // copies it into the app.
    const std::string work = folder.path("work");
    projects_ = {{.path = work, .name = "engine"}, {.path = "/home/ada/website", .name = "website"}};
    // time() counts seconds, and the threads' times are in milliseconds.
    const auto now = static_cast<std::uint64_t>(time(nullptr)) * 1000;
    std::uint64_t age = 0;
    for (const char* title : {"Mend the stale lock", "Explain how sessions are stored on the disk, and why",
                              "Faster start", "Write the release notes"}) {
      // The title serves as the id as well, and the right click on "t-Faster start" relies on
      // that. Ages grow by 20 hours, so the four tasks are 0, 20, 40 and 60 hours old and spread
      // over several days.
      projects_[0].threads.push_back({.id = title, .title = title, .workspace = work, .updated = now - age});
      age += 20 * 3'600'000;
    }
    // The child names its parent by id and is also stored in that parent's list, so the two have
    // to agree. Index 1 is the task with the long title.
    projects_[0].threads[1].children.push_back(
        {.id = "fork", .title = "Another way", .workspace = work, .parent = projects_[0].threads[1].id});
    projects_[1].threads.push_back({.id = "w", .title = "Dark colours", .workspace = "/home/ada/website"});
  }
  // In the smallest window, as sharp screens show it, and in a large one.
  void save(const std::string& name) {
    // The order matters to the steps that follow: the large size comes last, so later clicks meet
    // a window of 1600 by 1000.
    save(name + "-small", {820, 540}, 2);
    save(name, {1600, 1000}, 1);
  }
  // Writes two files, NAME-dark.png and NAME-light.png, and leaves the window at the given size
  // with the light palette. A call with only a name takes the overload above and so makes four
  // files.
  void save(const std::string& name, ui::Size size, float scale = 1) {
    test.window->resized(size);
    test.advance(100);
    test.advance(300);  // columns may slide
    // Puts the list in anew for each picture, over whatever the app has there by then. While it is
    // empty the app's own projects stay, as in the welcome picture and in tests that never call
    // add_tasks().
    if (!projects_.empty())
      update([&](app::TarvApp& self, app::TarvApp::Cx&) { self.work.projects = projects_; });
    for (const char* theme : {"dark", "light"}) {
      test.app.set_global(theme::build_palette(theme::theme_named(theme)));
      // The scene has to be drawn again after the palette has changed, since the surface below
      // paints the scene that the window holds.
      test.draw();
      ui::Surface surface(*test.text_system, assets);
      surface.resize(size, scale);
      // One rectangle over the whole window, in the window's units and not in scaled pixels, so
      // that the new surface is painted completely.
      const ui::Rect all{0, 0, size.width, size.height};
      surface.paint(test.window->scene(), {&all, 1});
      // An expectation rather than an assertion: a picture that can't be written fails the test,
      // but the remaining ones are still made.
      EXPECT_TRUE(surface.save(out_folder + "/" + name + "-" + theme + ".png"));
    }
  }
  // The rest is a run of JSON members without outer braces; the comma before it and the closing
  // brace are added here. With "1", "read" and "title":"Read" the message ends in
  // "toolCallId":"1","kind":"read","title":"Read"}. Nothing is escaped, so the parts must already
  // be valid JSON.
  void call(const std::string& id, const std::string& kind, const std::string& rest) {
    engine().tell(R"({"sessionUpdate":"tool_call","toolCallId":")" + id + R"(","kind":")" + kind + "\"," +
                  rest + "}");
  }
  // Plays a turn that is still under way, so callers send a message first. It stops with call 5
  // and the plan's second entry in progress. The Task test uses these ids again: it clicks "ex-1"
  // and "tr-4" and asks permission for call 5.
  void work() {
    engine().tell(
        R"({"sessionUpdate":"agent_thought_chunk","content":{"type":"text","text":"The lock is taken too late."}})");
    call("1", "read", R"("title":"Read","status":"completed","rawInput":{"path":"engine/lock.cpp"})");
    // The raw literal keeps both backslashes, and JSON reads them as one, so the pattern arrives
    // as flock\(.
    call("2", "search", R"("title":"Search","status":"completed","rawInput":{"pattern":"flock\\("})");
    engine().say("I found the place. Let me run the tests first.");
    call("3", "execute",
         R"("title":"Run","status":"completed","rawInput":{"command":"make test"},
            "content":[{"type":"content","content":{"type":"text","text":"12 tests passed\n1 failed: stale lock"}}])");
    // The first line is the same in both texts and the other two differ, so there are unchanged,
    // removed and added lines to show.
    call(
        "4", "edit",
        R"("title":"Edit","status":"completed","rawInput":{"path":"engine/lock.cpp"},"content":[{"type":"diff",
            "path":"engine/lock.cpp","oldText":"int a;\nint fd = open(path);\nflock(fd);\n",
            "newText":"int a;\nconst int fd = open(path, O_CLOEXEC);\nif (!flock(fd)) return busy();\n"}])");
    engine().tell(R"({"sessionUpdate":"plan","entries":[{"content":"Find the lock","status":"completed"},
      {"content":"Take it before the file is made","status":"in_progress"},{"content":"Test it","status":"pending"}]})");
    call("5", "execute",
         R"("title":"Run","status":"in_progress","rawInput":{"command":"make test FILTER=Lock"})");
  }

 private:
  std::vector<ProjectGroup> projects_;
};

TEST_F(Pictures, Composer) {
  engine().tell(R"({"sessionUpdate":"config_option_update","configOptions":[
    {"id":"mode","category":"mode","name":"Mode","type":"select","currentValue":"ask",
      "options":[{"value":"ask","name":"Ask first"}]},
    {"id":"model","category":"model","name":"Model","type":"select","currentValue":"a/one",
      "options":[{"value":"a/one","name":"Large Coder 4.5 Preview"}]},
    {"id":"effort","category":"thought_level","name":"Effort","type":"select","currentValue":"high",
      "options":[{"value":"low","name":"Low"},{"value":"medium","name":"Medium"},{"value":"high","name":"High"}]}]})");
  engine().tell(R"({"sessionUpdate":"available_commands_update","availableCommands":[
    {"name":"compact","description":"Sum the conversation up, to make room"},{"name":"usage","description":"Tokens and cost"},
    {"name":"review","description":"Look for faults in what has changed"},{"name":"rename","description":"Name this task"},
    {"name":"model","description":"Choose a model"},{"name":"doctor","description":"Check the installation"}]})");
  test.run_until_idle();
  save("welcome");
  add_tasks();
  test.click("chip-model");
  save("models");
  test.press("escape");
  test.type("/");
  test.run_until_idle();
  save("commands");
  test.press("enter");
  test.type("Find out why the tests hang when a lock file was left behind");
  save("writing");
  // This file was written by save("welcome") above, so that call has to come first and keep its
  // name. It serves as an attachment and later as the background.
  const std::string picture = out_folder + "/welcome-dark.png";
  update([&](app::TarvApp& self, app::TarvApp::Cx& cx) {
    self.composer.tags = {"/plan", "$review"};
    self.attach({picture, picture, "/home/ada/notes.md"}, cx);
  });
  save("attachments");
  test.click("att-0");
  save("viewer");
  test.press("escape");
  // Replaces the list directly, which leaves one picture and one file for the message that is sent
  // next.
  update([&](app::TarvApp& self, app::TarvApp::Cx&) {
    self.composer.attachments = {picture, "/home/ada/notes.md"};
  });
  // The engine is never told to finish here, so the second message is entered while the first turn
  // is still open.
  test.press("enter");
  test.type("And then this");
  test.press("enter");
  save("queued");
  test.type("/");
  test.run_until_idle();
  save("commands-upwards");
  update([](app::TarvApp& self, app::TarvApp::Cx& cx) { self.new_task(cx); });
  test.run_until_idle();
  // Comes after the wait, so that work started by new_task() has settled before these values are
  // put in.
  update([](app::TarvApp& self, app::TarvApp::Cx&) {
    self.project.suggestions = {{"Explain how this project is built", "Explain"},
                                {"Find and fix a failing test", "Fix"}};
    self.project.branch = "main";
    self.project.branches = {"main", "tarv/mend-the-lock", "release-2027"};
  });
  save("new-task");
  test.click("chip-project");
  save("projects");
  test.press("escape");
  test.click("chip-branch");
  save("branches");
  test.press("escape");
  test.press("ctrl-shift-p");
  save("palette");
  test.press("escape");
  test.right_click("t-Faster start");
  save("task-menu");
  test.press("escape");
  test.press("ctrl-k");
  test.type("re");
  save("search");
  test.press("escape");
  EXPECT_TRUE(db::set_pref("bg_image", picture));
  save("picture");
  // Takes the background away again, or the shortcuts picture below would have it too.
  EXPECT_TRUE(db::set_pref("bg_image", json::Value()));
  test.press("ctrl-/");
  save("shortcuts");
}

// Follows one task through its states: running, waiting for permission and for an answer, replied,
// undone, and at last failed in a second turn. Each stage needs the ones before it, so a step
// can't be moved alone.
TEST_F(Pictures, Task) {
  add_tasks();
  send("The tests hang when a lock file was left behind.\n\nCan you find out **why**, and fix it?");
  work();
  test.run_until_idle();
  test.click("ex-1");
  test.click("tr-4");
  save("running");
  // The request belongs to call 5, which work() left in progress. The number 7 tells this request
  // from the question below, which uses 8.
  engine().ask(7, R"({"toolCall":{"toolCallId":"5","title":"Run a command","kind":"execute",
      "rawInput":{"command":"rm build/engine.lock"}},"options":[{"optionId":"yes","name":"Allow","kind":"allow_once"},
      {"optionId":"always","name":"Always allow rm in build","kind":"allow_always"},
      {"optionId":"no","name":"Don't allow","kind":"reject_once"}]})");
  test.run_until_idle();
  save("permission");
  test.click("perm-yes");
  // Goes the same way as a permission, and the question mark in _meta sets it apart. It is
  // answered with "q-" and the option's id, where the permission took "perm-".
  engine().ask(
      8, R"({"toolCall":{"toolCallId":"6","title":"Which **branch** should the fix go to?","kind":"other",
      "_meta":{"tarv":{"question":true}}},"options":[{"optionId":"a","name":"main","kind":"allow_once"},
      {"optionId":"b","name":"A new branch, so that it can be reviewed first","kind":"allow_once"}]})");
  test.run_until_idle();
  save("question");
  test.advance(600);  // right after another answer no click counts
  test.click("q-a");
  // The files are made after the answer and before finish(), while the turn is still open, so they
  // fall among its changes. The undo pictures need such changes.
  EXPECT_TRUE(fs::makePathRecursive(folder.path("work/engine")));
  for (const char* name : {"engine/lock.cpp", "engine/lock_test.cpp", "package-lock.json"})
    folder.write("work/" + std::string(name), "made by the turn\n");
  engine().say(reply);
  engine().finish();
  test.run_until_idle();
  // 72000 of 200000 is 36 percent.
  engine().tell(R"({"sessionUpdate":"usage_update","used":72000,"size":200000})");
  test.run_until_idle();
  save("reply");
  test.press("ctrl-f");
  test.type("lock");
  save("find");
  test.press("escape");
  // The task's id is only known when the test runs, so the button ids are put together from it.
  test.click("cp-" + task().id + "-0");
  test.click("cpu-" + task().id + "-0");
  save("undo");
  test.click("cpr-" + task().id + "-0");
  save("undone");
  // A positive value scrolls towards the top; the settings pages below use a negative one to get
  // to the end.
  test.wheel("transcript", {0, 100});
  save("reply-top");
  test.click("wk-" + task().id + "-0");
  save("work");
  send("And now the release notes");
  engine().tell(R"({"sessionUpdate":"agent_thought_chunk","content":{"type":"text","text":"Let me see."}})");
  call("8", "read", R"("title":"Read","status":"completed","rawInput":{"path":"CHANGES.md"})");
  call("9", "read", R"("title":"Read","status":"in_progress","rawInput":{"path":"README.md"})");
  test.run_until_idle();
  save("exploring");
  // Fails the prompt while call 9 is still in progress, so the picture has an interrupted turn in
  // it, along with the notice that follows.
  engine().fail("session/prompt", "The quota of this key is used up. It starts anew on Monday.");
  test.run_until_idle();
  update([](app::TarvApp& self, app::TarvApp::Cx& cx) {
    self.show_notice("The engine didn't start: ~/.tarv/settings.json: providers.local.base_url has no host",
                     cx);
  });
  save("error");
}

TEST_F(Pictures, FirstRun) {
  for (const int step : {0, 1, 2, 3, 4}) {
    update([&](app::TarvApp& self, app::TarvApp::Cx& cx) {
      // The step is set directly and not by way of the buttons, so the view has to be told with
      // notify(). Five steps with two sizes and two themes make 20 files.
      self.settings.onboarding.step = step;
      cx.notify();
    });
    test.run_until_idle();
    const std::string name = "first-run-" + std::to_string(step);
    save(name);
  }
}

TEST_F(Pictures, Settings) {
  using Page = app::SettingsPage;
  const auto show = [&](Page page, const char* name) {
    update([&](app::TarvApp& self, app::TarvApp::Cx& cx) { self.open_settings(page, cx); });
    test.run_until_idle();
    save(name);
  };
  show(Page::general, "settings-general");
  show(Page::shortcuts, "settings-shortcuts");
  show(Page::appearance, "settings-appearance");
  test.click("cr-accent");
  save("settings-color");
  show(Page::extras, "settings-extras");
  show(Page::providers, "settings-providers");
  // Sets the text through the input itself, so it replaces what was there and needs no focus. The
  // drawing afterwards lays out the filtered list, so that the next click can find its preset.
  const auto search = [&](const char* text) {
    app().settings.provider_search.update(
        test.app, [&](ui::TextInput& input, const ui::TextInput::Cx& cx) { input.set_text(text, cx); });
    test.draw();
  };
  search("anthropic");
  test.click("preset-anthropic");
  test.run_until_idle();
  test.type("sk-secret");
  test.run_until_idle();
  save("settings-key");
  search("");
  test.wheel("settings", {0, -1000});
  test.advance(500);
  test.click("add-provider");
  test.advance(500);
  // Scrolls a second time because the click before it can make the page longer.
  test.wheel("settings", {0, -1000});
  save("settings-add");
  // One size only, at scale 1. The window stays small afterwards, until the next save() sets its
  // own size.
  save("settings-small", {820, 540});
  show(Page::runtime, "settings-runtime");
  show(Page::usage, "settings-usage");
  show(Page::about, "settings-about");
}

TEST_F(Pictures, Panel) {
  using Kind = app::PanelTab::Kind;
  // These files are written before the message is sent, so they are there when the turn begins,
  // unlike those in the Task test.
  const auto work_folder = fs::openDir(folder.folder(), "work");
  EXPECT_TRUE(fs::makeDir(*work_folder, "engine"));
  EXPECT_TRUE(
      fs::writeFile(*work_folder, "engine/lock.cpp", "int a;\nconst int fd = open(path, O_CLOEXEC);\n"));
  EXPECT_TRUE(fs::writeFile(*work_folder, "README.md", "# Engine\n\nA *small* one.\n"));
  send("The tests hang when a lock file was left behind.");
  work();
  engine().say("It listens on http://localhost:5173 now.");
  const auto show = [&](Kind kind, const char* name) {
    update([&](app::TarvApp& self, app::TarvApp::Cx& cx) { self.open_right_panel_tab({kind}, cx); });
    test.run_until_idle();
    save(name);
  };
  show(Kind::review, "panel-review");
  test.click("rfh-0");
  test.run_until_idle();
  save("panel-review-open");
  show(Kind::files, "panel-files");
  test.click("ft-" + folder.path("work/README.md"));
  test.run_until_idle();
  save("panel-file");
  show(Kind::browser, "panel-browser");
  show(Kind::folios, "panel-no-folios");
  // The picture without folios has to be taken before the four are saved below.
  const std::string& set = app().panel.folios.set;
  // Each kind reads its text in its own form: markup for the page, slides parted by --- for the
  // deck, a heading line and rows for the table, a label and a number per line for the chart.
  EXPECT_TRUE(folios::save_folio(set, "", "Page", "html", "<h1>Hello</h1>"));
  EXPECT_TRUE(folios::save_folio(set, "", "Deck", "presentation", "# One\n\n- a\n- b\n---\n# Two"));
  EXPECT_TRUE(folios::save_folio(set, "", "Costs", "table", "item,price\nApples,3\nPears,4"));
  EXPECT_TRUE(folios::save_folio(set, "", "Sales", "chart", "Q1,10\nQ2,25\nQ3,7"));
  // These ids are the titles above in lower case, so a new title needs a change here too. The
  // choice is made before refresh_folios(), so that the refresh already works with it.
  for (const char* id : {"sales", "costs", "deck", "page"}) {
    update([&](app::TarvApp& self, app::TarvApp::Cx& cx) {
      self.panel.folios.selected = id;
      self.refresh_folios(cx);
    });
    test.run_until_idle();
    save(std::string("panel-folio-") + id);
  }
  show(Kind::tasks, "panel-tasks");
  test.click("ib-rt-plus");
  save("panel-menu");
}

}  // namespace

int main(int argc, char** argv) {
  // Takes GoogleTest's own flags out of argv, so it must run before the arguments are counted.
  // With --gtest_filter=Pictures.Task only that test's pictures are made.
  testing::InitGoogleTest(&argc, argv);
  if (argc < 2) return std::fputs("window-pictures FOLDER [LANGUAGE]\n", stderr), 2;
  // Loaded before any window exists. The tests click by id and not by label, so they run the same
  // in another language.
  if (argc > 2) i18n::load_language(argv[2], TARV_ASSETS);
  out_folder = argv[1];
  assets = out_folder + "/assets";
  std::filesystem::create_directories(assets);
  for (const auto& [name, from] :
       {std::pair("icons", TARV_ASSETS "/icons"), std::pair("character", TARV_CHARACTERS)}) {
    // create_symlink throws when the name is already taken, as it is on a second run into the same
    // folder. Removing a link leaves its target alone.
    std::filesystem::remove(assets + "/" + name);
    // A relative target would be looked up from the assets folder and not from the working
    // directory, so both sources have to be absolute paths.
    std::filesystem::create_symlink(from, assets + "/" + name);
  }
  return RUN_ALL_TESTS();
}
