// Asks a remote MCP server something harmless, to learn whether it wants a login.
#pragma once

#include "engine/base/call_control.h"
#include "engine/base/secret_string.h"
#include "engine/mcp/sign_in/challenge.h"
#include "engine/net/http.h"

namespace tarv::mcp_oauth {

struct Probe {
  int status = 0;  // of HTTP; 0: no answer
  BearerChallenge challenge;
};

// `token`: to ask with; may be empty. `headers` go with it.
Probe probe(const std::string& serverUrl, const SecretString& token, const CancelToken& cancel,
            std::vector<net::Header> headers = {});

}  // namespace tarv::mcp_oauth
