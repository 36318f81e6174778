// Which shell runs a command, and the command line that starts it.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "engine/base/error.h"
#include "engine/base/system/env.h"

namespace tarv::shell {

enum class ShellKind : std::uint8_t { bash, zsh, powerShell, posix };

// By the file's name; nothing for other programs.
std::optional<ShellKind> parseShellName(std::string_view path);

enum class CommandProfile : std::uint8_t { clean, user };

struct ShellChoice {
  std::string path;
  CommandProfile profile = CommandProfile::user;  // clean: without the user's startup files

  bool operator==(const ShellChoice&) const = default;
};

// The user's login shell where it is bash or zsh, else bash, at last /bin/sh. MissingLoginShell: there is
// none of them.
Result<ShellChoice> defaultChoice(std::string_view loginShell, std::optional<CommandProfile> profile);

// Whether the user's startup files run before a command. It then writes `commandBegins` to both its streams
// first: what came before is not the command's.
bool runsStartupFiles(const ShellChoice& shell);
inline constexpr std::string_view commandBegins = "\1tarv\2";

// The shell's arguments, itself first, for a command in this folder. UnsupportedShell, RelativeShellPath.
Result<std::vector<std::string>> commandLine(const ShellChoice& shell, std::string_view folder,
                                             std::string_view command);

// Whose command it is, as the command itself can read it.
struct AgentNames {
  std::string_view session;
  std::string_view agent;
};
env::Map commandEnvironment(const AgentNames& names);

}  // namespace tarv::shell
