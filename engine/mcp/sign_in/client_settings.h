// What a server's entry says about signing in to it, with what is known of Slack's server filled in.
#pragma once

#include "engine/mcp/server_entry.h"

namespace tarv::mcp_oauth {

struct ClientSettings {
  McpOAuthConfig oauth;
  // In the address to which the browser comes back; else 127.0.0.1.
  bool usesLocalhostName = false;
};

ClientSettings clientSettings(const McpServerConfig& server);

}  // namespace tarv::mcp_oauth
