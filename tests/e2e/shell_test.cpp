/*
 * Runs tarv with a scripted model that asks for shell commands, and checks what becomes of them:
 * none outlives a killed engine, the time limit of the command line ends them, and startup files
 * don't change where they run. Processes are counted through /proc, so that test needs Linux.
 */
#include <gtest/gtest.h>

#include "tests/e2e/tarv.h"

namespace tarv::test::e2e {
namespace {

// How many processes work in this folder.
int processesOf(const TestFolder& folder) {
  // The folder's path arrives as $0, and the last $ ties the match to the end of the link. When
  // nothing matches, grep -c still prints 0, so stoi has a number to read.
  return std::stoi(shell({"ls -l /proc/[0-9]*/cwd 2>/dev/null | grep -c -- \"-> $0$\"", folder.path()}));
}

TEST(Shell, NothingIsLeftRunningWhenTarvIsKilled) {
  // The first sleep leaves the shell's process group through setsid and the second ignores TERM,
  // so neither a signal to the group nor TERM alone would end all three.
  ScriptedModel model({call(
      "shell", R"({"action":"run","command":"setsid sleep 600 & (trap '' TERM; sleep 600) & sleep 600"})")});
  Tarv tarv;
  tarv.useModel(model);
  const process::Child engine = tarv.start({"ask", "--full-access", "go"});
  ASSERT_TRUE(within(10'000, [&] { return processesOf(tarv.workspace) >= 5; }));
  // KILL can't be caught, so the engine itself gets no chance to clean up after its commands.
  shell({"kill -9 $0", std::to_string(engine.pid())});
  EXPECT_TRUE(within(10'000, [&] { return processesOf(tarv.workspace) == 0; }));
}

TEST(Shell, TheCommandLineLimitsTheTimeOfCommands) {
  ScriptedModel model({call("shell", R"({"action":"run","command":"sleep 600"})"), say("done")});
  Tarv tarv;
  tarv.useModel(model);
  tarv.run({"ask", "--full-access", "--timeout", "1", "go"});
  EXPECT_TRUE(model.request(1).toolResult().contains("timed out after 1000 ms"));
}

TEST(Shell, StartupFilesDontMoveACommandToAnotherFolder) {
  ScriptedModel model({call("shell", R"({"action":"run","command":"pwd"})"), say("done")});
  Tarv tarv;
  tarv.useModel(model);
  tarv.environment["SHELL"] = "/bin/bash";
  // Three traps in one file: an alias and a function that disable cd, and a real move to the root
  // folder. The command must still print the workspace.
  tarv.home.write(".bash_profile", "alias cd=false\ncd() { :; }\n\\builtin cd /\n");
  tarv.run({"ask", "--full-access", "go"});
  EXPECT_TRUE(model.request(1).toolResult().contains('"' + tarv.workspace.path() + "\\n"))
      << model.request(1).toolResult();
}

}  // namespace
}  // namespace tarv::test::e2e
