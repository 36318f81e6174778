// Outside programs: started with exactly the streams and the environment named here, without a terminal, and
// ended with everything they started when the engine ends, however it ends.
#pragma once

#include "engine/base/cancel.h"
#include "engine/base/error.h"
#include "engine/base/system/env.h"
#include "native/pipes.h"
#include "native/process.h"

namespace tarv::process {

using native::ExitStatus;
using native::Stream;

struct StartOptions {
  std::vector<std::string> arguments;   // the first names the program: a path, or a name to find on PATH
  std::string folder;                   // empty: the current one
  std::optional<env::Map> environment;  // absent: the engine's own
  Stream input = Stream::ignore;
  const native::Handle* inputFrom = nullptr;  // an open file as standard input, instead of `input`
  Stream output = Stream::pipe;
  Stream errorOutput = Stream::pipe;
  std::uint32_t owner = 0;  // whose children terminateOwned ends together
};

// A started program. Letting go of one that still runs ends it and all that it started.
class Child {
 public:
  Child(Child&&) = default;
  Child& operator=(Child&& other) noexcept;
  ~Child() { release(); }

  int pid() const { return child_.pid; }
  // Our ends of the pipes, for the caller to read, write, close or give to a native::PipeSet.
  native::Handle& input() { return child_.input; }
  native::Handle& output() { return child_.output; }
  native::Handle& errorOutput() { return child_.errorOutput; }

  // Readable once the program has ended.
  const native::Handle& ended() const { return child_.ended; }

  // How it ended, or nothing while it runs.
  std::optional<ExitStatus> poll() const { return child_.poll(); }
  ExitStatus wait() const { return child_.wait(); }
  // Waits at most so long (below zero: without limit), or until the token is cancelled.
  std::optional<ExitStatus> waitFor(std::int64_t milliseconds, const CancelToken& cancel = {}) const;
  // Asks the program and all that it started to end, or ends them at once. Harmless to repeat, also after its
  // end.
  void terminate(bool force) { native::killTree(pid(), force); }

 private:
  friend Result<Child> startChild(const StartOptions& options);
  explicit Child(native::Child child) : child_(std::move(child)) {}
  void release();

  native::Child child_;
};

// A program that can't be started is reported here: FileNotFound, AccessDenied, InvalidExe ...
// TooManyChildren with 512 running ones, Canceled once the engine has begun to exit.
Result<Child> startChild(const StartOptions& options);

// Whether a program that an ended child has started still runs. Such programs end with this process.
bool leavesRunning();

void terminateOwned(std::uint32_t owner);
// For the engine's exit: ends every child and lets no other start.
void terminateAll();

struct RunOptions : StartOptions {
  std::string inputText;  // for its standard input, when there is any
  std::size_t outputLimit = SIZE_MAX;
  std::size_t errorLimit = SIZE_MAX;
  std::int64_t timeoutMs = -1;  // below zero: none
  CancelToken cancel;
  bool secret = false;  // leave no copy of the outputs in memory but the result; needs limits
};

struct ProcessResult {
  std::string output;
  std::string errorOutput;
  ExitStatus end;

  bool succeeded() const { return end.exitedWith(0); }
};

// Runs a program to its end and collects what it writes. StreamTooLong, Timeout and Cancelled end it with all
// that it started.
Result<ProcessResult> run(const RunOptions& options);

}  // namespace tarv::process
