#include "native/job.h"

#include <poll.h>
#include <signal.h>
#include <sys/prctl.h>
#include <sys/socket.h>
#include <unistd.h>

#include <atomic>
#include <mutex>
#include <set>

#include "native/clock.h"
#include "native/process.h"

namespace tarv::native {

namespace {

constexpr std::string_view keeperWord = "--tarv-internal-keeper";

std::atomic<bool> hasKeeper = false;

// The keeper's side. A message is a child's number, or the same below zero when that child has ended.
[[noreturn]] void keep(int owner) {
  for (int number : {SIGHUP, SIGINT, SIGTERM}) ::signal(number, SIG_IGN);
  ::prctl(PR_SET_NAME, "tarv-keeper");
  std::set<int> running, ended;
  for (;;) {
    // A session may outlive the child that began it; its number is given out again after the last of it
    // ended.
    dropEmptySessions(ended);
    pollfd event{owner, POLLIN, 0};
    if (::poll(&event, 1, ended.empty() ? -1 : 1000) <= 0) continue;
    int pid = 0;
    if (::recv(owner, &pid, sizeof pid, 0) != sizeof pid) break;
    if (pid > 0) {
      running.insert(pid);
    } else if (running.erase(-pid)) {
      ended.insert(-pid);
    }
  }
  running.merge(ended);
  for (int pid : running) killTree(pid, true);
  ::_exit(0);
}

// Our end of the line to the keeper, started by the first call.
int keeperLine() {
  static const int line = [] {
    int ends[2];
    if (::socketpair(AF_UNIX, SOCK_SEQPACKET | SOCK_CLOEXEC, 0, ends) < 0) return -1;
    Handle ours(ends[0]), theirs(ends[1]);
    SpawnOptions options{.program = "/proc/self/exe",
                         .arguments = {"tarv", std::string(keeperWord)},
                         .folder = "/",
                         .environment = std::vector<std::string>(),
                         .inputFrom = &theirs};
    if (!spawn(options)) return -1;
    return ours.release();
  }();
  return line;
}

void tell(int message) {
  if (hasKeeper) ::send(keeperLine(), &message, sizeof message, MSG_NOSIGNAL);
}

}  // namespace

void answerAsKeeper(int argumentCount, char** arguments) {
  if (argumentCount == 2 && arguments[1] == keeperWord) keep(STDIN_FILENO);
  hasKeeper = true;
}

void startKeeper() {
  if (hasKeeper) keeperLine();
}
void keepChild(int pid) {
  tell(pid);
}
void releaseChild(int pid) {
  tell(-pid);
}

}  // namespace tarv::native
