#include <gtest/gtest.h>

#include "engine/base/clock.h"
#include "tests/e2e/tarv.h"

namespace tarv::test {
namespace {

std::string shell(std::vector<std::string> arguments) {
  process::RunOptions options;
  options.arguments = {"/bin/sh", "-c"};
  std::ranges::move(arguments, std::back_inserter(options.arguments));
  return process::run(options)->output;
}

// How many processes work in this folder.
int processesOf(const TestFolder& folder) {
  return std::stoi(shell({"ls -l /proc/[0-9]*/cwd 2>/dev/null | grep -c -- \"-> $0$\"", folder.path()}));
}

bool within(std::int64_t milliseconds, const std::function<bool()>& holds) {
  for (std::int64_t end = clock::monotonicMs() + milliseconds; clock::monotonicMs() < end;
       clock::sleepMs(20)) {
    if (holds()) return true;
  }
  return holds();
}

TEST(Shell, NothingIsLeftRunningWhenTarvIsKilled) {
  ScriptedModel model({call(
      "shell", R"({"action":"run","command":"setsid sleep 600 & (trap '' TERM; sleep 600) & sleep 600"})")});
  Tarv tarv;
  tarv.useModel(model);
  auto engine = process::startChild({.arguments = {Tarv::program(), "ask", "--full-access", "go"},
                                     .folder = tarv.workspace.path(),
                                     .environment = tarv.environment});
  ASSERT_TRUE(engine);
  ASSERT_TRUE(within(10'000, [&] { return processesOf(tarv.workspace) >= 5; }));
  shell({"kill -9 $0", std::to_string(engine->pid())});
  EXPECT_TRUE(within(10'000, [&] { return processesOf(tarv.workspace) == 0; }));
}

}  // namespace
}  // namespace tarv::test
