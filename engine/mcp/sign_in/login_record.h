// One saved login as JSON text.
#pragma once

#include <optional>

#include "engine/mcp/sign_in/logins.h"

namespace tarv::mcpLogins {

SecretString writeRecord(const McpLogin& login);
// Nothing when it can't be used, so that its server counts as signed out.
std::optional<McpLogin> parseRecord(const SecretString& text, std::string_view serverUrl);

}  // namespace tarv::mcpLogins
