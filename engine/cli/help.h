// The texts of `tarv --help` and `tarv <command> --help`.
#pragma once

#include <string>

#include "engine/base/version.h"
#include "engine/cli/catalogue.h"

namespace tarv::cli {

// Descriptions are broken to the width, in terminal columns.
std::string topUsage(std::size_t width = 80);
std::string commandHelp(const CommandSpec& command);

// What `tarv --version` prints: "0.0.20", or "0.0.20-08b7dd1 (dev)".
std::string versionLabel(const BuildStamp& build);

Result<int> runHelp(const CommandCall& call);

}  // namespace tarv::cli
