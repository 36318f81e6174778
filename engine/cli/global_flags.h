// Reads the flags of an interactive launch, which may also stand before a command word.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "engine/commands/flags.h"

namespace tarv::cli {

// Why a line can't be read: an error, with the flag at fault when that error is InvalidFlag.
struct LineError {
  Error code;
  std::optional<args::FlagIssue> issue = {};
};

struct GlobalLine {
  GlobalFlags flags;
  args::Args rest;                         // leading flags only: from the first argument that is none of them
  std::optional<std::string_view> prompt;  // whole line only
};

std::expected<GlobalLine, LineError> parseLeadingFlags(args::Args args);
// Every argument is a flag or the one prompt; a second word is UnquotedPrompt.
std::expected<GlobalLine, LineError> parseWholeLine(args::Args args);

// What the user reads about a flag's value that was refused; empty for other errors.
std::string launchOptionMessage(Error error);

}  // namespace tarv::cli
