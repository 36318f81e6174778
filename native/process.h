// Child processes: started in a session of their own, so that nothing can ask at the user's terminal, with no
// open file but their three streams.
#pragma once

#include <cstdint>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <thread>
#include <vector>

#include "native/cancel.h"
#include "native/errors.h"
#include "native/handle.h"

namespace tarv::native {

enum class Stream : std::uint8_t { inherit, ignore, pipe };

struct ExitStatus {
  enum class Kind : std::uint8_t { exited, signalled, unknown, indeterminate };
  Kind kind = Kind::exited;
  std::uint32_t value = 0;  // the exit code, or the signal's number

  bool exitedWith(std::uint32_t code) const { return kind == Kind::exited && value == code; }
  // As a shell gives it: the exit code, or 128 and the signal.
  int code() const { return static_cast<int>(kind == Kind::exited ? value : 128 + value); }
  bool operator==(const ExitStatus&) const = default;
};

struct SpawnOptions {
  std::string program;                 // its path
  std::vector<std::string> arguments;  // the first is the name that the program sees itself under
  std::string folder;                  // empty: the current one
  std::optional<std::vector<std::string>> environment;  // NAME=value; absent: the process's own
  Stream input = Stream::ignore;
  const Handle* inputFrom = nullptr;  // an open file or socket as its standard input, instead of `input`
  Stream output = Stream::ignore;
  Stream errorOutput = Stream::ignore;
};

// A started process. Its number stays its own until reap, so that it can be asked and signalled without
// mixing it up with another.
struct Child {
  int pid = 0;
  Handle ended;  // for poll: readable once the process has ended
  Handle input;  // our ends of the pipes that were asked for
  Handle output;
  Handle errorOutput;

  std::optional<ExitStatus> poll() const;  // nothing while it runs
  ExitStatus wait() const;
  void reap();  // waits for its end
};

// A program that can't be started is reported here, not by the child.
Result<Child> spawn(const SpawnOptions& options);

// Signals the process, all of its session and all their descendants. `force` is SIGKILL, until none of them
// runs; else SIGTERM, once. Harmless to repeat.
void killTree(int pid, bool force);
// Whether anything still runs in the session that the process began.
bool sessionIsEmpty(int pid);
// Removes those in which nothing runs any more.
void dropEmptySessions(std::set<int>& sessions);

// Ends this process, with status 0, as soon as another has ended.
class ParentWatch {
 public:
  explicit ParentWatch(int pid);
  ~ParentWatch() { stop_.cancel(); }

 private:
  CancelSource stop_;
  std::jthread thread_;
};

int ownPid();

// From now on this process ends when it needs more: for programs that read what a stranger made.
void limitOwnResources(std::uint64_t memoryBytes, std::uint32_t cpuSeconds);

// The program that a bare name stands for: a regular file with an x bit in one of the folders of `path`.
std::optional<std::string> findProgram(std::string_view name, std::string_view path);

}  // namespace tarv::native
