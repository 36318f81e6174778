/*
 * Calls the exported entry point as the program would and compares the status, standard output and
 * standard error together.
 */
#include "src/commands/commands.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "engine/base/files/test_folder.h"
#include "src/store/db.h"

namespace tarv {
namespace {

TEST(DesktopCommands, MemoryTellsFailuresFromAnswers) {
  const TestFolder folder;
  // Keeps the notes of the test out of the user's own home folder.
  setenv("TARV_HOME", folder.path("home").c_str(), 1);
  const auto run = [](std::vector<std::string> words) {
    // The first word also stands in for the program's name, which the command skips.
    std::vector<char*> arguments = {words.front().data()};
    for (std::string& word : words) arguments.push_back(word.data());
    testing::internal::CaptureStdout();
    testing::internal::CaptureStderr();
    const int status = tarvDesktopCommand(static_cast<int>(arguments.size()), arguments.data());
    const std::string answer = testing::internal::GetCapturedStdout();
    return std::tuple(status, answer, testing::internal::GetCapturedStderr());
  };
  EXPECT_EQ(run({"memory", "add", "We", "use", "pnpm"}),
            std::tuple(0, "Saved memory #1 (global): We use pnpm\n", ""));
  EXPECT_EQ(run({"memory", "rm", "7"}), std::tuple(1, "", "No memory #7 in this project.\n"));
  // Closes the database before `folder` goes out of scope.
  db::close();
  unsetenv("TARV_HOME");
}

}  // namespace
}  // namespace tarv
