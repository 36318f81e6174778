// What the model asks of the shell tool.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "engine/base/json/json.h"
#include "engine/shell/launch.h"

namespace tarv::shell {

enum class ShellAction : std::uint8_t { run, interact, stop };

struct ShellSpec {
  std::string path;
  bool cleanStart = false;
};

struct ShellRequest {
  ShellAction action = ShellAction::run;

  // run
  std::string command;
  std::optional<std::string> cwd;
  std::optional<CommandProfile> profile;
  std::optional<ShellSpec> shell;
  bool tty = false;
  bool reload = false;
  std::optional<std::uint64_t> timeoutMs;

  // interact and stop
  std::string sessionId;
  std::string chars;
  bool force = false;

  std::uint32_t yieldMs = 0;

  // Only waits for more output.
  bool isPureWait() const { return action == ShellAction::interact && chars.empty(); }
};

inline constexpr std::size_t maxCommandBytes = 65536;
inline constexpr std::uint64_t maxYieldMs = 300'000;

// The request behind a call's arguments, or nothing when they don't make one: guesses are left to the answer
// that retryAnswer() gives.
std::optional<ShellRequest> parseStrict(std::string_view arguments);

// What is wrong with a request whose fields were all read; empty: nothing.
std::string_view problemOf(const ShellRequest& request);

}  // namespace tarv::shell
