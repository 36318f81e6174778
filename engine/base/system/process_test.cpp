/*
 * Runs real shell commands and checks what comes back: outputs and exit codes, the errors of
 * failed starts, and which environment a child sees. Background processes write their pid to a
 * file, so that the tests can see whether a cancelled, overlong or late run ended the whole tree.
 * The tests need a Unix system with /proc.
 */
#include "engine/base/system/process.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include "engine/base/files/test_folder.h"
#include "engine/base/system/clock.h"

namespace tarv::process {

namespace {

RunOptions shell(std::string script) {
  return {{.arguments = {"sh", "-c", std::move(script)}}};
}

Error errorOf(const RunOptions& options) {
  auto result = run(options);
  return result ? Error::None : result.error();
}

// A zombie counts as ended, as does a pid without a /proc entry. The state letter follows the
// program's name in parentheses.
bool runs(std::string_view pid) {
  auto state = fs::readFile(fs::here, fmt::format("/proc/{}/stat", pid));
  return state && state->find(") Z ") == state->npos;
}

}  // namespace

TEST(ProcessRun, CollectsBothOutputs) {
  // These sizes exceed what a Linux pipe holds by default, so the run finishes only if input is
  // fed and outputs are read side by side.
  auto options = shell("cat; head -c 1000000 /dev/zero | tr '\\0' e >&2; exit 4");
  options.inputText = std::string(500'000, 'i');
  auto result = run(options);
  ASSERT_TRUE(result);
  EXPECT_TRUE(result->output == options.inputText);
  EXPECT_TRUE(result->errorOutput == std::string(1'000'000, 'e'));
  EXPECT_TRUE(result->end.exitedWith(4));
  EXPECT_TRUE(run(shell("exec <&-"))->succeeded());
}

TEST(ProcessRun, LimitsEndTheWholeTree) {
  TestFolder test;
  CancelSource cancel;
  std::jthread later([&] {
    clock::sleepMs(100);
    cancel.cancel();
  });
  auto slow = shell("sleep 600 & echo $! > background; printf 12345678901; sleep 600");
  slow.folder = test.path();
  auto expect = [&](const RunOptions& options, Error error) {
    EXPECT_EQ(errorOf(options), error);
    std::string pid = test.read("background");
    pid.pop_back();
    EXPECT_FALSE(runs(pid)) << errorName(error);
  };
  slow.cancel = cancel.token();
  expect(slow, Error::Cancelled);
  // The old token stays cancelled and would end the next run too. The script prints 11 bytes: over
  // a limit of 10 but within 11, so the last run gets as far as its timeout.
  slow.cancel = {};
  slow.outputLimit = 10;
  expect(slow, Error::StreamTooLong);
  slow.outputLimit = 11;
  slow.timeoutMs = 50;
  expect(slow, Error::Timeout);
}

TEST(ProcessRun, StartErrors) {
  EXPECT_EQ(errorOf({{.arguments = {"no-such-program"}}}), Error::FileNotFound);
  EXPECT_EQ(errorOf({{.arguments = {"/etc/passwd"}}}), Error::AccessDenied);
  EXPECT_EQ(errorOf({{.arguments = {"true"}, .folder = "/no/such"}}), Error::FileNotFound);
  // The explicit length keeps the zero byte inside the string; without it the text would stop
  // after `a`.
  EXPECT_EQ(errorOf({{.arguments = {"true", std::string("a\0b", 3)}}}), Error::EmbeddedNul);
}

TEST(Process, CallSocketIsForOneChildOnly) {
  ::setenv("TARV_MCP_CALL_SOCKET", "ours", 1);
  auto options = shell("echo ${TARV_MCP_CALL_SOCKET-none}");
  EXPECT_EQ(run(options)->output, "none\n");
  options.environment = env::Map{{"TARV_MCP_CALL_SOCKET", "ours"}};
  EXPECT_EQ(run(options)->output, "none\n");
  options.environment = env::Map{{"TARV_MCP_CALL_SOCKET", "made for this child"}};
  EXPECT_EQ(run(options)->output, "made for this child\n");
  ::unsetenv("TARV_MCP_CALL_SOCKET");
}

TEST(Process, ChildrenOfOneOwnerEndTogether) {
  auto start = [](std::uint32_t owner) {
    return startChild({.arguments = {"sleep", "600"}, .owner = owner}).value();
  };
  Child first = start(7), second = start(7), other = start(8);
  terminateOwned(7);
  EXPECT_EQ(first.wait().kind, ExitStatus::Kind::signalled);
  EXPECT_EQ(second.wait().kind, ExitStatus::Kind::signalled);
  EXPECT_FALSE(other.poll());
}

}  // namespace tarv::process
