/*
 * Runs real shell commands and checks what comes back: the collected streams, the exit status, or
 * the error that ended the run. The limit tests use long sleeps, so that only a timeout, a cancel
 * or an output limit can end them, and then count the processes left over. The last tests cover
 * the environment that a child sees and ending children by owner.
 */
#include "engine/base/process.h"

#include <gtest/gtest.h>

#include "engine/base/clock.h"
#include "engine/base/files.h"

namespace tarv::process {

namespace {

RunOptions shell(std::string script) {
  return {{.arguments = {"sh", "-c", std::move(script)}}};
}

Error errorOf(const RunOptions& options) {
  auto result = run(options);
  return result ? Error::None : result.error();
}

// pgrep prints a count even when it is 0 but then exits with 1, so only the output is read.
std::size_t runningWith(std::string_view text) {
  return std::stoul(run({{.arguments = {"pgrep", "-fc", std::string(text)}}})->output);
}

}  // namespace

TEST(ProcessRun, CollectsBothOutputs) {
  auto options = shell("cat; head -c 1000000 /dev/zero | tr '\\0' e >&2; exit 4");
  // Both streams are larger than a usual pipe buffer, so feeding the input and reading the outputs
  // must overlap, or the program and the run would wait for each other.
  options.inputText = std::string(500'000, 'i');
  auto result = run(options);
  ASSERT_TRUE(result);
  EXPECT_TRUE(result->output == options.inputText);
  EXPECT_TRUE(result->errorOutput == std::string(1'000'000, 'e'));
  EXPECT_TRUE(result->end.exitedWith(4));
  EXPECT_TRUE(run(shell("exec <&-"))->succeeded());
}

TEST(ProcessRun, LimitsEndTheWholeTree) {
  // The background shell has a sleep of its own, so ending only the direct child would leave
  // processes behind.
  auto endless = shell("sh -c 'sleep 987.25; true' & sleep 987.25");
  endless.timeoutMs = 50;
  EXPECT_EQ(errorOf(endless), Error::Timeout);

  CancelSource cancel;
  // A negative time sets no deadline: the cancel after 30 ms has to be what ends this run.
  endless.timeoutMs = -1;
  endless.cancel = cancel.token();
  std::jthread later([&] {
    clock::sleepMs(30);
    cancel.cancel();
  });
  EXPECT_EQ(errorOf(endless), Error::Cancelled);

  auto chatty = shell("sleep 987.25 & printf 12345678901; sleep 987.25");
  // printf writes 11 bytes: one too many for a limit of 10, but exactly allowed by 11, where the
  // timeout strikes instead.
  chatty.outputLimit = 10;
  EXPECT_EQ(errorOf(chatty), Error::StreamTooLong);
  chatty.outputLimit = 11;
  chatty.timeoutMs = 50;
  EXPECT_EQ(errorOf(chatty), Error::Timeout);
  // As a pattern, "[.]" matches the dot of the sleeps but not a command line that holds the
  // pattern itself.
  EXPECT_EQ(runningWith("sleep 987[.]25"), 0u);
}

TEST(ProcessRun, StartErrors) {
  EXPECT_EQ(errorOf({{.arguments = {"no-such-program"}}}), Error::FileNotFound);
  EXPECT_EQ(errorOf({{.arguments = {"/etc/passwd"}}}), Error::AccessDenied);
  EXPECT_EQ(errorOf({{.arguments = {"true"}, .folder = "/no/such"}}), Error::FileNotFound);
}

TEST(Process, CallSocketIsForOneChildOnly) {
  ::setenv("TARV_MCP_CALL_SOCKET", "ours", 1);
  // "-none" prints "none" only if the variable is unset, so an empty value would show as a
  // difference.
  auto options = shell("echo ${TARV_MCP_CALL_SOCKET-none}");
  EXPECT_EQ(run(options)->output, "none\n");
  // Naming the variable explicitly does not help while its value is the engine's own; only a
  // different value reaches the child.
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
  // The child of owner 8 must still be running, which poll reports as no status.
  EXPECT_FALSE(other.poll());
}

}  // namespace tarv::process
