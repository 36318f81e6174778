// Tells the few shell commands that may run unasked from all others. Whatever is not recognised to the last
// byte is not one of them.
#pragma once

#include <span>
#include <string>
#include <string_view>

namespace tarv::permissions {

// Why a command is not simply run.
enum class RiskReason : std::uint8_t {
  filesystemWrite,
  networkAccess,
  processOrSystem,
  backgroundProcess,
  dynamicShell,      // variables, substitutions, patterns: what runs is known only when it runs
  unsupportedShell,  // syntax that is not followed here
  unsupportedInputRedirect,
  unsupportedArgument,
  commandOwnedInput,
  unknownCommand,
  planningFailure,
  unsafeGit,  // the repository names programs that can't be kept from starting
};
std::string_view riskReasonName(RiskReason reason);  // "filesystem_write"

struct CommandCheck {
  enum class Verdict : std::uint8_t {
    readOnly,   // a pipeline of programs that only read
    knownSafe,  // changes nothing but what it is there for, such as `git fetch`; for auto mode
    unsettled,
  };
  Verdict verdict = Verdict::unsettled;
  RiskReason reason = RiskReason::unknownCommand;  // of unsettled
  std::string command;                             // of the others: the text to run, with git kept to itself

  bool operator==(const CommandCheck&) const = default;
};

// `folder` is where the command would run. `writable` is where the model may write unasked: a program found
// there is not the one that its name says.
CommandCheck checkCommand(std::string_view command, std::string_view folder,
                          std::span<const std::string> writable);

}  // namespace tarv::permissions
