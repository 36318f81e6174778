#include "native/process.h"

#include <fcntl.h>
#include <poll.h>
#include <signal.h>
#include <spawn.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <unordered_set>

#include "native/clock.h"
#include "native/file.h"
#include "native/paths.h"
#include "native/pipes.h"

extern "C" {
#include <sys/pidfd.h>
}

extern char** environ;

namespace tarv::native {

namespace {

std::vector<char*> pointers(const std::vector<std::string>& texts) {
  std::vector<char*> list;
  for (auto& text : texts) list.push_back(const_cast<char*>(text.c_str()));
  list.push_back(nullptr);
  return list;
}

class SpawnPlan {
 public:
  SpawnPlan() {
    ::posix_spawn_file_actions_init(&actions);
    ::posix_spawnattr_init(&attributes);
    sigset_t none, all;
    ::sigemptyset(&none);
    ::sigfillset(&all);
    ::posix_spawnattr_setsigmask(&attributes, &none);
    ::posix_spawnattr_setsigdefault(&attributes, &all);
    ::posix_spawnattr_setflags(&attributes,
                               POSIX_SPAWN_SETSID | POSIX_SPAWN_SETSIGMASK | POSIX_SPAWN_SETSIGDEF);
  }
  ~SpawnPlan() {
    ::posix_spawn_file_actions_destroy(&actions);
    ::posix_spawnattr_destroy(&attributes);
  }
  SpawnPlan(const SpawnPlan&) = delete;
  SpawnPlan& operator=(const SpawnPlan&) = delete;

  // Gives the child its stream `number`; our end of a pipe goes to `ours`.
  Result<> connect(int number, Stream stream, Handle& ours) {
    if (stream == Stream::inherit) return {};
    bool reads = number == STDIN_FILENO;
    if (stream == Stream::ignore) {
      ::posix_spawn_file_actions_addopen(&actions, number, "/dev/null", reads ? O_RDONLY : O_WRONLY, 0);
      return {};
    }
    auto ends = makePipe();
    if (!ends) return std::unexpected(ends.error());
    ours = std::move(reads ? ends->write : ends->read);
    Handle& theirs = theirs_[number] = std::move(reads ? ends->read : ends->write);
    ::posix_spawn_file_actions_adddup2(&actions, theirs.fd(), number);
    return {};
  }

  posix_spawn_file_actions_t actions;
  posix_spawnattr_t attributes;

 private:
  Handle theirs_[3];
};

ExitStatus statusOf(const siginfo_t& info) {
  if (info.si_code == CLD_EXITED)
    return {ExitStatus::Kind::exited, static_cast<std::uint32_t>(info.si_status)};
  return {ExitStatus::Kind::signalled, static_cast<std::uint32_t>(info.si_status)};
}

std::optional<ExitStatus> waitFor(int pid, int flags) {
  siginfo_t info{};
  int answer;
  do {
    answer = ::waitid(P_PID, static_cast<id_t>(pid), &info, WEXITED | flags);
  } while (answer < 0 && errno == EINTR);
  if (answer < 0) return ExitStatus{ExitStatus::Kind::unknown, 0};
  if (info.si_pid == 0) return std::nullopt;
  return statusOf(info);
}

struct Process {
  int pid;
  int parent;
  int session;
};

// Everything that runs now; what ended and waits to be reaped is left out.
std::vector<Process> runningProcesses() {
  std::vector<Process> found;
  auto proc = open(currentFolder, "/proc", {.folder = true});
  if (!proc) return found;
  auto entries = list(*proc);
  if (!entries) return found;
  for (auto& entry : *entries) {
    if (entry.name.front() < '0' || entry.name.front() > '9') continue;
    auto file = open(*proc, entry.name + "/stat");
    if (!file) continue;
    char text[512];
    auto length = readAt(*file, {text, sizeof text - 1}, 0);
    if (!length) continue;
    text[*length] = '\0';
    // The program's name stands in brackets and may hold anything, brackets too.
    const char* rest = std::strrchr(text, ')');
    char state = 0;
    Process process{std::atoi(entry.name.c_str()), 0, 0};
    if (!rest || std::sscanf(rest + 1, " %c %d %*d %d", &state, &process.parent, &process.session) != 3)
      continue;
    if (state != 'Z' && state != 'X') found.push_back(process);
  }
  return found;
}

std::unordered_set<int> treeOf(int root) {
  auto processes = runningProcesses();
  std::unordered_set<int> tree;
  for (bool grown = true; grown;) {
    grown = false;
    for (auto& process : processes) {
      bool belongs = process.pid == root || process.session == root || process.parent == root ||
                     tree.contains(process.parent);
      if (belongs && tree.insert(process.pid).second) grown = true;
    }
  }
  return tree;
}

}  // namespace

std::optional<ExitStatus> Child::poll() const {
  return waitFor(pid, WNOHANG | WNOWAIT);
}
ExitStatus Child::wait() const {
  return *waitFor(pid, WNOWAIT);
}
void Child::reap() {
  waitFor(pid, 0);
}

Result<Child> spawn(const SpawnOptions& options) {
  Child child;
  SpawnPlan plan;
  if (options.inputFrom) {
    ::posix_spawn_file_actions_adddup2(&plan.actions, options.inputFrom->fd(), STDIN_FILENO);
  } else if (auto done = plan.connect(STDIN_FILENO, options.input, child.input); !done) {
    return std::unexpected(done.error());
  }
  if (auto done = plan.connect(STDOUT_FILENO, options.output, child.output); !done) {
    return std::unexpected(done.error());
  }
  if (auto done = plan.connect(STDERR_FILENO, options.errorOutput, child.errorOutput); !done) {
    return std::unexpected(done.error());
  }
  if (!options.folder.empty()) ::posix_spawn_file_actions_addchdir_np(&plan.actions, options.folder.c_str());
  ::posix_spawn_file_actions_addclosefrom_np(&plan.actions, STDERR_FILENO + 1);

  auto arguments = pointers(options.arguments);
  std::vector<char*> variables;
  if (options.environment) variables = pointers(*options.environment);
  int refused = ::posix_spawn(&child.pid, options.program.c_str(), &plan.actions, &plan.attributes,
                              arguments.data(), options.environment ? variables.data() : environ);
  if (refused) return failure(refused);
  child.ended = Handle(::pidfd_open(child.pid, 0));
  if (!child.ended) {
    int code = errno;
    killTree(child.pid, true);
    child.reap();
    return failure(code);
  }
  return child;
}

void killTree(int pid, bool force) {
  // They stand still first: a shell whose command ends before itself would go on with the next one.
  const auto signalAll = [](const std::unordered_set<int>& tree, std::initializer_list<int> signals) {
    bool heard = false;
    for (int signal : signals) {
      for (int member : tree) heard |= ::kill(member, signal) == 0;
    }
    return heard;
  };
  if (!force) {
    signalAll(treeOf(pid), {SIGSTOP, SIGTERM, SIGCONT});
    return;
  }
  // Killed processes need a moment, and may have started others meanwhile. One that hangs in the kernel ends
  // later.
  constexpr std::int64_t millisecond = 1'000'000;
  std::int64_t end = monotonicClock() + 2000 * millisecond;
  for (auto tree = treeOf(pid); !tree.empty() && monotonicClock() < end; tree = treeOf(pid)) {
    if (!signalAll(tree, {SIGSTOP, SIGKILL})) return;  // they run as another user
    sleepFor(millisecond);
  }
}

bool sessionIsEmpty(int pid) {
  return std::ranges::none_of(runningProcesses(),
                              [&](const Process& process) { return process.session == pid; });
}

void dropEmptySessions(std::set<int>& sessions) {
  if (sessions.empty()) return;
  std::unordered_set<int> alive;
  for (const Process& process : runningProcesses()) alive.insert(process.session);
  std::erase_if(sessions, [&](int session) { return !alive.contains(session); });
}

ParentWatch::ParentWatch(int pid)
    : thread_([pid, stop = stop_.token()] {
        Handle parent(::pidfd_open(pid, 0));
        if (!parent) ::_exit(0);
        pollfd events[] = {{parent.fd(), POLLIN, 0}, {stop.fd(), POLLIN, 0}};
        while (::poll(events, 2, -1) < 0) {
        }
        if (!stop.cancelled()) ::_exit(0);
      }) {}

int ownPid() {
  return ::getpid();
}

void limitOwnResources(std::uint64_t memoryBytes, std::uint32_t cpuSeconds) {
  const rlimit memory{memoryBytes, memoryBytes}, time{cpuSeconds, cpuSeconds}, none{0, 0};
#ifdef __SANITIZE_ADDRESS__
  (void)memory;  // the sanitizer takes terabytes of addresses
#else
  ::setrlimit(RLIMIT_AS, &memory);
#endif
  ::setrlimit(RLIMIT_CPU, &time);
  ::setrlimit(RLIMIT_CORE, &none);
}

std::optional<std::string> findProgram(std::string_view name, std::string_view path) {
  if (!paths::isEntryName(name)) return std::nullopt;
  while (!path.empty()) {
    auto end = std::min(path.find(':'), path.size());
    std::string_view folder = path.substr(0, end);
    path.remove_prefix(std::min(end + 1, path.size()));
    if (!paths::isAbsolute(folder)) continue;
    std::string program = paths::join({folder, name});
    auto info = statAt(currentFolder, program, true);
    if (info && info->isFile() && (info->mode & 0111)) return program;
  }
  return std::nullopt;
}

}  // namespace tarv::native
