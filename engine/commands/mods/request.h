// The command line of `tarv mod`, read.
#pragma once

#include <expected>
#include <string>
#include <string_view>

#include "engine/commands/command.h"

namespace tarv::mod_cli {

struct Request {
  std::string_view subcommand;  // "list", "show" ...
  std::string operand;          // the mod's name, or the source of a new one; may be empty
  bool json = false;
  bool yes = false;
  bool help = false;  // of the subcommand; without one, of all
};

struct UsageProblem {
  std::string message;
  std::string_view subcommand;  // whose usage follows; empty: the general one
};

std::expected<Request, UsageProblem> parseRequest(const CommandSpec& command, args::Args words);

// How the subcommand is called, or all of them; whole lines.
std::string usageOf(std::string_view subcommand);

}  // namespace tarv::mod_cli
