// The commands that calls of the shell tool have started. One that outlasts its call goes on by itself and is
// reached by its id: to wait for more output, or to stop it.
#pragma once

#include <atomic>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "engine/base/cancel.h"
#include "engine/base/error.h"
#include "engine/base/system/env.h"
#include "engine/conversation/tool_context.h"
#include "engine/shell/session_result.h"

namespace tarv {

namespace shell {

class Session;

struct StartRequest {
  std::string command;  // as the model wrote it
  std::string folder;
  std::vector<std::string> arguments;  // of the shell that runs it
  // The same without the user's startup files, for when those end before it begins; empty: it has none.
  std::vector<std::string> cleanArguments;
  env::Map environment;
  std::shared_ptr<const void> access = nullptr;  // to its session: let go of when the command has ended
  std::optional<std::uint64_t> timeoutMs;
  std::string outputFolder;     // of the session that keeps long outputs; empty: none does
  std::size_t answerBytes = 0;  // that each answer may have
};

// How long a call waits for a command. It returns early when the command ends, and soon after the user wrote
// something new.
struct Wait {
  std::uint32_t milliseconds = 0;
  CancelToken cancel;
  CancelToken steering;
  // Hears what comes during the wait, and first what came while nobody listened.
  std::function<void(OutputStream, std::string_view)> output;
};

}  // namespace shell

// Lives as long as its session; its end is the end of all that still runs, which gets a moment to clean up. May be used from several threads.
class ShellSessionRegistry {
 public:
  ShellSessionRegistry();
  ~ShellSessionRegistry();

  // Each answer holds the output since the last one. A cancel during the first wait stops the command.
  // ExecutionCapacityExceeded with 64 running commands.
  Result<shell::SessionResult> start(shell::StartRequest request, const shell::Wait& wait);
  // ExecutionNotFound, ExecutionBusy (another call waits for it), WaitPreempted (another call stops it),
  // Cancelled.
  Result<shell::SessionResult> wait(std::string_view id, const shell::Wait& wait);
  // Waits for the end, 6 s at most. With `force` the command gets no time to clean up.
  Result<shell::SessionResult> stop(std::string_view id, bool force);

  // From now on ids go on behind these, which the conversation knows from earlier runs.
  void numberAfter(const std::vector<std::string>& ids);
  // The commands that still run.
  std::vector<std::string> running() const;
  // The user's startup files have kept a command from running, and will do so again.
  bool startupEnds() const { return startupEnds_; }

  // Whether the id belongs to a command that has ended, and whose end the model has seen.
  bool isRetired(std::string_view id) const;
  // The command behind an id.
  std::optional<std::string> commandOf(std::string_view id) const;

 private:
  using Hold = std::shared_ptr<shell::Session>;

  Hold find(std::string_view id) const;
  shell::SessionResult answer(const Hold& session, bool lost = false);
  Result<Hold> admit(shell::StartRequest request, const shell::Wait& wait);

  mutable std::mutex mutex_;
  std::vector<Hold> sessions_;
  std::vector<Hold> leftBehind_;  // ended, but a program in the background still writes into their pipes
  std::atomic<bool> startupEnds_ = false;
  std::uint64_t nextNumber_ = 1;
  std::uint64_t retirements_ = 0;
};

}  // namespace tarv
