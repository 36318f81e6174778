// References to environment variables in a server's entry: ${NAME}, or ${NAME:-default}; $${ stands for ${.
#pragma once

#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "engine/mcp/server_entry.h"

namespace tarv::mcp_config {

using Variables = std::function<std::optional<std::string_view>(std::string_view)>;

struct ExpansionProblem {
  bool missingVariable = false;  // the entry is sound, but a variable isn't set
  std::string text;  // "a ${...} in it isn't valid", "field url requires environment variable ..."
};

// The variables that a server's entry refers to, each once, in no order; nothing when a reference is
// malformed.
std::optional<std::vector<std::string>> variablesIn(const McpServerConfig& server);

// Puts values in place of the references in a server's command, arguments, environment, address and headers.
// After a problem the server is half changed, and not to be used. `budget` is what all servers of one
// configuration may grow to: whatever the variables hold, it can't fill the memory.
inline constexpr std::size_t mostExpandedBytes = 1u << 20;
std::optional<ExpansionProblem> expandVariables(McpServerConfig& server, const Variables& variables,
                                                std::size_t& budget);

// Keeps how an entry reads, and which variables it names, before anything is put in their places.
void noteAsWritten(McpServerConfig& server);

}  // namespace tarv::mcp_config
