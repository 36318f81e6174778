// The whole desktop but its display: the window's views, a real engine and a scripted model.
#include "src/app/testing.h"
#include "src/client/child.h"
#include "src/views/main_window.h"
#include "tests/support/scripted_model.h"

namespace tarv {
namespace {

class Desktop : public app::DesktopTest {
 protected:
  Desktop() {
    folder.write("home/settings.json", R"({"provider":"scripted","models":{"scripted":"scripted"},
      "providers":{"scripted":{"protocol":"openai-responses","base_url":")" +
                                           model.url() + R"(","auth":{"type":"none"}}}})");
  }
  ~Desktop() override {
    state = {};
    shutdown_engines();
  }

  void open() {
    process::StartOptions command;
    command.arguments = {paths::join({*paths::parent(native::ownExecutable()), "tarv"})};
    command.environment = env::all();
    (*command.environment)["TARV_HOME"] = folder.path("home");
    start(views::main_window, [command](EngineEvents events) { return spawn_engine_child(command, events); });
    wait([&] { return app().work.active_thread() || app().window.notice; });
    ASSERT_TRUE(app().work.active_thread()) << *app().window.notice;
  }
  void wait(const std::function<bool()>& done) {
    for (int i = 0; i < 3000 && !done(); i++) {
      std::this_thread::sleep_for(std::chrono::milliseconds(20));
      test.draw();
    }
    ASSERT_TRUE(done()) << test.texts();
  }

  test::ScriptedModel model{{}};
};

TEST_F(Desktop, RunsATaskAndFindsItAgain) {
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
  EXPECT_FALSE(fs::exists(folder.folder(), "work/made"));
  test.click("perm-allow_once");
  wait([&] { return !task().running; });
  EXPECT_THAT(test.texts(), testing::HasSubstr("All is there."));
  EXPECT_TRUE(fs::exists(folder.folder(), "work/made"));
  const std::string id = task().id;

  open();
  wait([&] { return app().work.projects.size() == 1 && test.has("t-" + id); });
  test.click("t-" + id);
  wait([&] { return app().work.active_thread() && task().loaded; });
  EXPECT_THAT(test.texts(), testing::HasSubstr("List the folder please"));
  EXPECT_THAT(test.texts(), testing::HasSubstr("All is there."));
}

TEST_F(Desktop, StopsATask) {
  model.otherwise(test::say("I wait.").call("shell", R"({"action":"run","command":"touch made"})"));
  open();
  send("wait");
  wait([&] { return test.has("permission"); });
  test.click("stop");
  wait([&] { return !task().running; });
  EXPECT_FALSE(test.has("permission"));
  EXPECT_FALSE(fs::exists(folder.folder(), "work/made"));
}

}  // namespace
}  // namespace tarv
