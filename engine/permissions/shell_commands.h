// What a shell command does under the prefixes that it stands behind, as far as warnings need to know.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace tarv::shellCommands {

bool isGrepFamily(std::string_view name);

// Whether the word sets a variable with an upper-case name.
bool setsVariable(std::string_view word);
// NAME=value with a name that changes nothing but languages, colours, logs and compiler flags.
bool isSafeEnvAssignment(std::string_view word);

// The command without harmless assignments and wrappers such as nohup or "timeout 5"; as it is where one of
// them is not understood. `multiDigit`: see shell_syntax.h.
std::string_view stripWrappers(std::string_view command, bool multiDigit);

enum class DestructiveKind : std::uint8_t { discardsVersionControlState, removesFiles };
// The first recognised destructive command in a plain list of commands; nothing also when the text holds
// anything else, such as an expansion or a redirection.
std::optional<DestructiveKind> findDestructiveCommand(std::string_view command);

}  // namespace tarv::shellCommands

namespace tarv::permissions {

// What a prompt adds to a command: " (risk: command may remove files forcefully; safer: inspect targets
// first)", " (safer: use read_file for file inspection)" or nothing.
std::string riskNotes(std::string_view toolName, std::string_view command);

}  // namespace tarv::permissions
