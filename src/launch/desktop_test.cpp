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

TEST_F(Desktop, OpensATaskWithItsEngine) {
  open();
  EXPECT_TRUE(task().fresh);
}

}  // namespace
}  // namespace tarv
