// What calls of the shell tool and their JSON answers say beyond their text.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "engine/conversation/tool.h"

namespace tarv::shellAnswers {

// How much was wrong with a request that was refused before anything ran; nothing for any other answer.
std::optional<std::size_t> countRequestProblems(std::string_view answer);
std::string errorCode(std::string_view answer);  // empty: it is no error

// The call has started a command, which goes on.
bool startedAndRuns(const ToolCall& call, std::string_view answer);
// The call waits for a command's output and does nothing to it.
bool onlyWaits(const ToolCall& call);

// How long the command ran, in milliseconds; 0 when the answer does not say.
std::uint64_t duration(std::string_view answer);
// What the command has written since the last answer; the answer itself when it does not say.
std::string newOutput(std::string_view answer);
std::string notice(std::string_view answer);  // for the user; may be empty

// The name of the file with a command's whole output, from the record that is kept of it.
std::string logFile(std::string_view commandRecord);

}  // namespace tarv::shellAnswers
