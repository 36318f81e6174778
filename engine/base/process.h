// Outside programs: started with exactly the streams and the environment named here, without a terminal, and
// ended with everything they started when the engine ends, however it ends.
#pragma once

#include "engine/base/cancel.h"
#include "engine/base/env.h"
#include "native/process.h"

namespace tarv::process {

using native::ExitStatus;
using native::Stream;

struct StartOptions {
  std::vector<std::string> arguments;   // the first names the program: a path, or a name to find on PATH
  std::string folder;                   // empty: the current one
  std::optional<env::Map> environment;  // absent: the engine's own
  Stream input = Stream::ignore;
  Stream output = Stream::pipe;
  Stream errorOutput = Stream::pipe;
  std::uint32_t owner = 0;  // for endOwned
};

// A running program. Letting go of it ends it and what it started.
class Child {
 public:
  Child(Child&&) noexcept;
  Child& operator=(Child&&) noexcept;
  ~Child();

  int pid() const { return child_.pid(); }
  native::Handle input;
  native::Handle output;
  native::Handle errorOutput;

  // How it ended, or nothing while it runs.
  std::optional<ExitStatus> poll();
  ExitStatus wait();
  // Asks the whole tree to end (SIGTERM), or ends it at once.
  void terminate(bool force);

 private:
  friend Result<Child> startChild(const StartOptions&);
  explicit Child(native::Child child) : child_(std::move(child)) {}

  native::Child child_;
};

// Errors of the start are reported here, not by the child: FileNotFound, AccessDenied, InvalidExe ...; after
// 512 children at once TooManyChildren.
Result<Child> startChild(const StartOptions& options);

// Ends every running child that was started for this owner.
void endOwned(std::uint32_t owner);

struct RunOptions : StartOptions {
  std::string inputText;  // fed to the program, whose input is a pipe then
  std::size_t outputLimit = SIZE_MAX;
  std::size_t errorLimit = SIZE_MAX;
  bool cutAtLimit = false;     // keep the first bytes and go on, instead of StreamTooLong
  std::int64_t timeoutMs = 0;  // 0: none
  CancelToken cancel;
  bool wipe = false;  // the outputs may hold secrets: clear the memory they passed through
};

struct ProcessResult {
  std::string output;
  std::string errorOutput;
  ExitStatus end;

  bool succeeded() const { return end.exitedWith(0); }
};

// Runs a program to its end. StreamTooLong, TimeoutExpired and Cancelled end it first.
Result<ProcessResult> run(const RunOptions& options);

}  // namespace tarv::process
