/*
 * Starts real shells and checks their streams, their end statuses and the killing of whole process
 * trees. The test binary is its own helper: run with one special word it becomes an owner with a
 * keeper and children, so that the owner's death can be watched from outside. The shells print the
 * numbers of their processes into a pipe, and /proc then tells whether those still run.
 */
#include "native/process.h"

#include <gtest/gtest.h>
#include <signal.h>
#include <unistd.h>

#include <sstream>

#include "native/clock.h"
#include "native/file.h"
#include "native/job.h"
#include "native/pipes.h"

namespace tarv::native {

namespace {

constexpr std::string_view ownerWord = "--as-owner";

// Leaves children behind in every way a command can, tells their numbers, and waits to be killed.
constexpr const char* family =
    "sleep 600 & echo $!;"                                              // in the background
    "set -m; sleep 600 & echo $!; set +m;"                              // in a process group of its own
    "sh -c 'sleep 600 & echo $!';"                                      // its parent has ended
    "trap '' TERM HUP; sh -c 'sleep 600 & echo $!; wait' & sleep 600";  // under one that ignores signals

// The script is a single argument of sh -c. Input and error output keep their default, ignore,
// unless a test changes them.
SpawnOptions shell(const char* script) {
  return {.program = "/bin/sh", .arguments = {"sh", "-c", script}, .output = Stream::pipe};
}

// This program is also run as a keeper and as an owner with children, instead of its tests.
__attribute__((constructor)) void answerOtherRoles(int argumentCount, char** arguments) {
  // This runs before main, so gtest never starts in the other roles. In a plain test run both
  // checks let it through to main.
  answerAsKeeper(argumentCount, arguments);
  if (argumentCount != 2 || arguments[1] != ownerWord) return;
  startKeeper();
  auto options = shell(family);
  // Inherited, so that the four numbers go straight into the pipe that the test gave to the owner.
  options.output = Stream::inherit;
  keepChild(spawn(options)->pid);
  ::pause();
}

std::vector<int> readNumbers(Handle& pipe, std::size_t count) {
  PipeSet pipes;
  pipes.add(std::move(pipe));
  std::vector<int> numbers;
  while (numbers.size() < count && pipes.wait(10'000) == PipeSet::Event::bytes) {
    // The text so far is parsed afresh after every event, so that numbers from earlier rounds
    // aren't counted twice. A timeout or the pipe's end returns fewer than asked for, which the
    // callers' checks catch.
    numbers.clear();
    std::istringstream lines(pipes.text(0));
    for (int number; lines >> number;) numbers.push_back(number);
  }
  return numbers;
}

bool runs(int pid) {
  auto file = open(currentFolder, "/proc/" + std::to_string(pid) + "/stat");
  char text[256];
  auto length = file ? readAt(*file, text, 0) : failure(ENOENT);
  // A process that has ended but wasn't reaped still has its entry, as in "123 (sleep) Z 1". It
  // counts as ended, as does one without an entry.
  return length && std::string_view(text, *length).find(") Z ") == std::string_view::npos;
}

void expectGone(const std::vector<int>& pids) {
  for (int pid : pids) {
    // A kill returns before the process is gone, so this asks up to 500 times.
    for (int i = 0; i < 500 && runs(pid); ++i) sleepFor(10'000'000);
    EXPECT_FALSE(runs(pid)) << pid;
  }
}

}  // namespace

TEST(Process, StreamsFolderAndEnvironmentAreExactlyThoseAskedFor) {
  Handle inherited(::dup(1));  // without O_CLOEXEC: even this must not reach the child
  // Without a pipe or a listing, which would open handles of their own.
  auto options = shell(
      "pwd; env | grep -v '^PWD='; i=0; while [ $i -lt 64 ]; do [ -e /proc/$$/fd/$i ] && printf '%s ' $i; "
      "i=$((i+1)); done; tty; cat");
  options.folder = "/usr";
  options.environment = {{"A=1"}};
  options.input = Stream::pipe;
  auto child = spawn(options);
  ASSERT_TRUE(child);
  PipeSet pipes;
  pipes.add(std::move(child->output));
  std::string text(300'000, 'x');  // more than a pipe holds
  // cat stops reading once its output pipe is full, so feeding and reading must go on together.
  // The handle is given away because cat ends only when the writing end is closed.
  pipes.feed(std::move(child->input), "\n" + text);
  while (pipes.wait(10'000) == PipeSet::Event::bytes) {
  }
  // In order: pwd, env without PWD, the open descriptors, tty's answer for a pipe, then what cat
  // passed through.
  EXPECT_TRUE(pipes.text(0) == "/usr\nA=1\n0 1 2 not a tty\n\n" + text) << pipes.text(0).substr(0, 200);
  EXPECT_TRUE(child->wait().exitedWith(0));
  child->reap();
}

TEST(Process, StartErrorsAreReportedAtOnce) {
  EXPECT_EQ(spawn({.program = "/no/such", .arguments = {"x"}}).error(), SystemError(ENOENT));
  // This file exists but has no x bit, hence not ENOENT.
  EXPECT_EQ(spawn({.program = "/etc/passwd", .arguments = {"x"}}).error(), SystemError(EACCES));
  // The program exists here, so the error is about the folder.
  EXPECT_EQ(spawn({.program = "/bin/true", .arguments = {"x"}, .folder = "/no/such"}).error(),
            SystemError(ENOENT));
}

TEST(Process, TellsHowAChildEnded) {
  auto child = spawn(shell("exit 3"));
  EXPECT_TRUE(child->wait().exitedWith(3));
  // wait leaves the process unreaped, so its status can be asked for again until reap.
  EXPECT_TRUE(child->poll()->exitedWith(3));
  child->reap();
  child = spawn(shell("kill -9 $$"));
  EXPECT_EQ(child->wait(), (ExitStatus{ExitStatus::Kind::signalled, SIGKILL}));
  // 128 + 9, as a shell reports SIGKILL.
  EXPECT_EQ(child->wait().code(), 137);
  child->reap();
}

TEST(Process, KillTreeEndsAllThatAChildStarted) {
  auto child = spawn(shell(family));
  auto pids = readNumbers(child->output, 4);
  ASSERT_EQ(pids.size(), 4u);
  killTree(child->pid, true);
  // The shell itself is not reaped yet, so runs sees it as a zombie.
  pids.push_back(child->pid);
  expectGone(pids);
  killTree(child->pid, true);
  child->reap();
}

TEST(Process, AnEndedShellRunsNoFurtherCommand) {
  // If sleep died before the shell did, the shell would go on to echo 2. That is a race, hence
  // twenty rounds, with SIGKILL in the even ones and SIGTERM in the odd ones.
  for (int round = 0; round < 20; ++round) {
    auto child = spawn(shell("echo 1; sleep 60; echo 2"));
    char first[2];
    ASSERT_EQ(::read(child->output.fd(), first, 2), 2);
    sleepFor(5'000'000);  // until sleep runs
    killTree(child->pid, round % 2 == 0);
    EXPECT_EQ(child->wait().kind, ExitStatus::Kind::signalled) << round;
    // Zero is the end of the pipe: no 2 was written, and nobody holds the writing end any more.
    EXPECT_EQ(::read(child->output.fd(), first, 2), 0) << round;
    child->reap();
  }
}

TEST(Process, TerminationLetsAChildCleanUp) {
  auto child = spawn(shell("trap 'sleep 0.1; echo 7; exit 5' TERM; echo 1; while :; do sleep 0.01; done"));
  char first[2];
  ASSERT_EQ(::read(child->output.fd(), first, 2), 2);
  killTree(child->pid, false);
  // An exit code instead of a signal shows that the trap ran to its end.
  EXPECT_TRUE(child->wait().exitedWith(5));
  EXPECT_EQ(readNumbers(child->output, 1), std::vector<int>{7});
  child->reap();
}

TEST(Job, EverythingEndsWhenTheOwnerIsKilled) {
  auto owner = spawn(
      {.program = "/proc/self/exe", .arguments = {"owner", std::string(ownerWord)}, .output = Stream::pipe});
  auto pids = readNumbers(owner->output, 4);
  ASSERT_EQ(pids.size(), 4u);
  // Seen running first, or their absence later would prove nothing. SIGKILL then leaves the owner
  // no chance to clean up itself.
  for (int pid : pids) EXPECT_TRUE(runs(pid));
  ::kill(owner->pid, SIGKILL);
  owner->reap();
  expectGone(pids);
}

TEST(Process, FindsPrograms) {
  // The relative folder, the empty one and the missing one are passed over, and /etc has no sh.
  EXPECT_EQ(findProgram("sh", "relative::/no/such:/etc:/bin"), "/bin/sh");
  EXPECT_EQ(findProgram("passwd", "/etc"), std::nullopt);
  // /usr/bin has x bits but is a folder.
  EXPECT_EQ(findProgram("bin", "/usr"), std::nullopt);
  EXPECT_EQ(findProgram("../bin/sh", "/usr"), std::nullopt);
}

}  // namespace tarv::native
