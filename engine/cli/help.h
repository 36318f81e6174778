// The texts of `tarv --help` and `tarv <command> --help`.
#pragma once

#include <span>
#include <string>

#include "engine/base/version.h"
#include "engine/cli/catalogue.h"

namespace tarv::cli {

// A line of the top-level help. In the list of commands, `command` is what the line stands for, whose summary
// fills in for a missing text; a line without a label parts two groups.
struct UsageEntry {
  std::string_view label;
  std::string_view text;
  std::optional<Command> command = {};
};
// "-c, --continue" and its like, as they stand before a command word.
std::span<const UsageEntry> topFlags();

// Descriptions are broken to the width, in terminal columns.
std::string topUsage(std::size_t width = 80);
std::string commandHelp(const CommandSpec& command);

// What `tarv --version` prints: "0.0.20", or "0.0.20-08b7dd1 (dev)".
std::string versionLabel(const BuildStamp& build);

Result<int> runHelp(const CommandCall& call);

}  // namespace tarv::cli
