// Every command of tarv with its flags, subcommands and help texts. Parsing, help, suggestions and shell
// completion all read this one description.
#pragma once

#include "engine/commands/command.h"

namespace tarv::cli {

// In the order of the catalogue.
enum class Command : std::uint8_t {
  help,
  ask,
  acp,
  pr,
  issue,
  login,
  logout,
  status,
  permissions,
  mcp,
  hook,
  mod,
  models,
  provider,
  doctor,
  teams,
  session,
  sessions,
  resume,
  credits,
  usage,
  upgrade,
  replay,
  workspace,
  completion,
  config,
  theme,
  slack,
};

const CommandSpec& specOf(Command command);

// Whether the top-level help names it.
bool isListed(Command command);

// The flags that may stand before a command word.
args::FlagSet globalFlags();
// These, and those that stand in the place of a command: what a mistyped one may have meant.
args::FlagSet startFlags();

// The command that a word names, by its name or an alias.
std::optional<Command> findCommand(std::string_view word);

// The command word, or the flag for it, that a mistyped word meant; empty when nothing is near.
std::string_view suggestCommand(std::string_view word);

// The command whose help is asked for: a command word, then `--help` or `-h` anywhere after it.
std::optional<Command> findHelpRequest(args::Args args);

}  // namespace tarv::cli
