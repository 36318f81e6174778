// Turns a command line into the command to run, an interactive launch, or what is wrong with it.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <variant>

#include "engine/cli/catalogue.h"

namespace tarv::cli {

// Which session to go on with.
struct ResumeTarget {
  enum class Kind : std::uint8_t { continued, unspecified, last, id, folder };
  Kind kind;
  std::string_view text = {};  // of an id or a folder
};

struct CommandRun {
  enum class Action : std::uint8_t { run, showHelp, showVersion };
  Command command = Command::help;  // not for showVersion
  Action action = Action::run;
  args::Args args;
  GlobalFlags flags;
};

struct Launch {
  GlobalFlags flags;
  std::string_view prompt;
  std::optional<ResumeTarget> resume;
  std::optional<std::string_view> relaunchedBy;  // the revision that an upgrade started this session from
};

struct UsageError {
  std::string message;  // whole lines
};

// The result looks into the arguments.
std::variant<CommandRun, Launch, UsageError> parseCommandLine(args::Args args);

}  // namespace tarv::cli
