// Child processes: started in a session of their own, so that nothing can ask at the user's terminal, with no
// open file but their three streams.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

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
  std::vector<std::string> arguments;                   // the first is the program's path
  std::string folder;                                   // empty: the current one
  std::optional<std::vector<std::string>> environment;  // NAME=value; absent: the process's own
  Stream input = Stream::ignore;
  Stream output = Stream::ignore;
  Stream errorOutput = Stream::ignore;
};

// A started process, still ours to wait for.
class Child {
 public:
  Child() = default;
  Child(Child&& other) noexcept;
  Child& operator=(Child&& other) noexcept;
  ~Child() = default;

  int pid() const { return pid_; }
  Handle input;  // our ends of the pipes that were asked for
  Handle output;
  Handle errorOutput;

  // Nothing while it runs. Once it ended, always the same answer.
  std::optional<ExitStatus> poll();
  ExitStatus wait();

 private:
  friend Result<Child> spawn(const SpawnOptions&);

  int pid_ = 0;
  std::optional<ExitStatus> ended_;
};

Result<Child> spawn(const SpawnOptions& options);

// Signals the process, its session and all its descendants, until none is left that was not signalled.
// Harmless to repeat. `force` is SIGKILL, else SIGTERM.
void killTree(int pid, bool force);

// Ends this process as soon as that one has ended.
void watchParent(int pid);

int ownPid();

// The program that a bare name stands for: a regular file with an x bit in one of PATH's folders.
std::optional<std::string> findProgram(std::string_view name, std::string_view path);

}  // namespace tarv::native
