// How requests to a remote MCP server get their Authorization header. engine/mcp/sign_in fills this in.
#pragma once

#include <optional>
#include <string_view>

#include "engine/base/call_control.h"
#include "engine/base/secret_string.h"
#include "engine/mcp/server_entry.h"

namespace tarv {

class McpAuthorizer {
 public:
  virtual ~McpAuthorizer() = default;

  // The header's value, "Bearer ..." of the saved login; nothing while nobody is signed in. Asked before each
  // request, from any thread; not for servers that have an Authorization header or a token of their own. A
  // login is not renewed for a request whose deadline is near.
  virtual std::optional<SecretString> authorization(const McpServerConfig& server,
                                                    const CallControl& control) = 0;

  struct Renewal {
    std::optional<SecretString>
        authorization;     // to try the request again with; nothing: the user must sign in
    std::string problem;   // then why, as a sentence without its full stop; may be empty
    bool passing = false;  // and signing in is of no help: a later try may be
  };
  // The server answered 401, or 403 for more access, to a request with `refused` (may be empty). `challenge`
  // is its WWW-Authenticate header. Never opens a browser.
  virtual Renewal renew(const McpServerConfig& server, int status, std::string_view challenge,
                        const SecretString& refused, const CallControl& control) = 0;
};

}  // namespace tarv
