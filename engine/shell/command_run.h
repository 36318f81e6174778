// One command, run to its end: it is watched, what it writes is handed on as it comes, and it ends with all
// that it started when it is stopped or its time is up.
#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "engine/base/system/process.h"
#include "engine/conversation/tool_context.h"

namespace tarv::shell {

struct CommandRun {
  std::vector<std::string> arguments;
  std::string folder;
  env::Map environment;
  std::string_view begins;  // what it writes before its own output; empty: nothing
  std::optional<std::uint64_t> timeoutMs;
  CancelToken stop;  // ends it, with a moment to clean up
  CancelToken kill;  // ends it at once
  std::function<void(OutputStream, std::string_view)> output;
};

enum class EndReason : std::uint8_t { natural, stopped, timedOut };

struct CommandEnd {
  process::ExitStatus status;
  EndReason reason = EndReason::natural;
  bool outputIncomplete = false;
  bool begun = true;  // false: the shell's startup files ended before the command
  // Held by programs that go on in the background. A pipe that nobody reads would stop them.
  std::array<native::Handle, 2> leftOpen = {};
};

// Errors: the command could not be started.
Result<CommandEnd> runCommand(const CommandRun& run);

}  // namespace tarv::shell
