// What a command is, what its handler is given, and how handlers report mistakes in their arguments.
#pragma once

#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "engine/base/system/args.h"
#include "engine/base/system/output.h"
#include "engine/commands/flags.h"

namespace tarv {

struct SubcommandSpec {
  std::string_view text;  // the word and its arguments: "add NAME URL"
  std::string_view description;
  args::FlagSet flags = {};
  std::span<const SubcommandSpec> children = {};
};

struct CommandSpec {
  std::string_view name;
  std::string_view aliases = {};  // with blanks between them
  std::string_view usage;
  std::string_view summary;
  std::string_view heading = {};  // stands in for the name at the top of its help
  args::FlagSet flags = {};
  args::FlagSet subcommandFlags = {};  // taken by its subcommands, and so not listed in its own help
  std::span<const SubcommandSpec> subcommands = {};
  std::string_view notes = {};  // whole lines
  bool unlisted = false;        // left out of the top-level help
  bool readsOwnFlags = false;   // findFlagMistake leaves its flags alone
  bool dashPositional = false;  // takes a word such as "-5" as an argument
};

struct CommandCall {
  const CommandSpec& command;
  args::Args args;  // what follows the command word
  const GlobalFlags& flags;
  output::Sink& out;
  output::Sink& err;
  bool (*hasCommand)(std::string_view name) = nullptr;  // whether this tarv has it
};

// Answers the exit status; an error is reported by the command line, which then exits with 1.
using CommandHandler = Result<int> (*)(const CommandCall& call);

namespace commands {

inline constexpr int succeeded = 0;
inline constexpr int failed = 1;
inline constexpr int usageError = 2;

// The message for the first flag that the command does not take, or whose value is missing or out of its
// range.
std::optional<std::string> findFlagMistake(const CommandSpec& command, args::Args args);

// The same message for a mistake that the command found itself.
std::string describeFlagIssue(const args::FlagIssue& issue, std::string_view command);

// Whether the answer is to be JSON: the command has the flag, and it was given.
bool wantsJson(const CommandCall& call);

// Tells the user what is wrong with the arguments, as JSON if they ask for it, else with the usage line;
// answers the exit status 2. `code` is the error that the arguments were refused with.
Result<int> reportUsageError(const CommandCall& call, Error code);
Result<> writeUsageLine(const CommandCall& call);

// "tarv provider: " or "tarv login: " before a line for the user.
Result<> tellFailure(const CommandCall& call, std::string_view message);
// The same, or one JSON line when the answer is to be JSON.
Result<> reportFailure(const CommandCall& call, Error code, std::string_view message);

// What session and settings commands say about an error; empty for errors without words of their own.
std::string_view errorSentence(Error error);

// Whether standard output is a terminal whose user wants colors.
bool showsColors();

// For a command that takes `--json` and nothing else: whether it was given. Error: InvalidLocalSurfaceArgs.
Result<bool> parseJsonFlagOnly(args::Args args);

}  // namespace commands
}  // namespace tarv
