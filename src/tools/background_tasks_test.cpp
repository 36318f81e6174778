#include "src/tools/background_tasks.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "engine/base/files/test_folder.h"

namespace tarv::app_tools {
namespace {

using testing::HasSubstr;

class Background : public testing::Test {
 protected:
  std::string ask(std::string_view input, const CancelToken& cancel = {}) {
    return tasks_.handle(json::parse(input).value(), folder_.path(), cancel);
  }
  TestFolder folder_;
  BackgroundTasks tasks_;
};

TEST_F(Background, RunsCommandsInTheTasksFolder) {
  ASSERT_TRUE(fs::makeDir(folder_.folder(), "web"));
  EXPECT_EQ(ask(R"({"action":"start","command":" pwd; echo é >&2; exit 3 ","cwd":"web"})"),
            R"({"task_id":"bg-1","status":"running","command":"pwd; echo é >&2; exit 3"})");
  const std::string done = ask(R"({"action":"wait","task_id":"bg-1"})");
  EXPECT_THAT(done, HasSubstr(R"("status":"finished","timed_out":false,"exit_code":3)"));
  EXPECT_THAT(done, HasSubstr(folder_.path("web") + "\\n"));
  EXPECT_THAT(done, HasSubstr("é"));
  EXPECT_THAT(ask(R"({"action":"list"})"), HasSubstr(R"("task_id":"bg-1")"));
}

TEST_F(Background, StopsWithEverythingThatItStarted) {
  ask(R"({"action":"start","command":"sleep 300 & sleep 300"})");
  EXPECT_THAT(ask(R"({"action":"status","task_id":"bg-1"})"),
              HasSubstr(R"("status":"running","exit_code":null)"));
  CancelSource turn;
  turn.cancel();
  EXPECT_THAT(ask(R"({"action":"wait","task_id":"bg-1"})", turn.token()), HasSubstr(R"("timed_out":true)"));
  EXPECT_EQ(ask(R"({"action":"stop","task_id":"bg-1"})"), R"({"task_id":"bg-1","status":"stopped"})");
  EXPECT_THAT(ask(R"({"action":"wait","task_id":"bg-1","timeout_secs":60})"),
              HasSubstr(R"("status":"finished")"));
}

TEST_F(Background, KeepsTheEndOfLongOutput) {
  ask(R"({"action":"start","command":"i=0; while [ $i -lt 9000 ]; do echo äöü$i; i=$((i+1)); done"})");
  const std::string done = ask(R"({"action":"wait","task_id":"bg-1"})");
  EXPECT_THAT(done, HasSubstr("äöü8999"));
  EXPECT_LT(done.size(), 8000u);
  EXPECT_THAT(done, testing::Not(HasSubstr("\xef\xbf\xbd")));
}

TEST_F(Background, SaysWhatIsWrong) {
  EXPECT_EQ(ask(R"({"action":"start","command":"  "})"),
            "Provide a shell command to start in the background.");
  EXPECT_THAT(ask(R"({"action":"start","command":"ls","cwd":"nowhere"})"),
              HasSubstr("Could not start background task: "));
  EXPECT_EQ(ask(R"({"action":"stop"})"), "Unknown background task: ");
}

}  // namespace
}  // namespace tarv::app_tools
