// How `tarv mcp` and its subcommands are called, as their help says it.
#pragma once

#include <string_view>

namespace tarv::mcp_cli {

std::string_view generalUsage();
// Of one subcommand.
std::string_view usageOf(std::string_view subcommand);

}  // namespace tarv::mcp_cli
