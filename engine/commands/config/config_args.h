// The command line of `tarv config`, read.
#pragma once

#include <expected>
#include <optional>
#include <string>
#include <string_view>

#include "engine/commands/command.h"
#include "engine/config/settings/settings_listing.h"

namespace tarv::config_cli {

struct ConfigArgs {
  enum class Action : std::uint8_t { list, get, set, unset, schema };
  Action action = Action::list;
  std::string key;  // its current spelling
  std::string_view value;
  settings::ListScope scope = settings::ListScope::all;
  bool showOrigin = false;
  bool json = false;
  bool project = false;
};

struct ArgsProblem {
  Error code = Error::InvalidConfigArgs;
  std::string message;  // empty when the flags are at fault, which the command line words itself
};

std::expected<ConfigArgs, ArgsProblem> parseArgs(const CommandCall& call);

}  // namespace tarv::config_cli
