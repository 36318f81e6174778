// Signs the user in to a remote MCP server, in the browser.
#pragma once

#include <expected>
#include <memory>
#include <string>

#include "engine/base/call_control.h"
#include "engine/mcp/sign_in/auth_server.h"
#include "engine/mcp/sign_in/client_settings.h"
#include "engine/mcp/sign_in/logins.h"

namespace tarv {

struct BrowserSignIn;

// Failures are clauses for the user: "tarv couldn't find how to sign in to it".
class McpSignIn {
 public:
  // Finds the server's sign-in page, and makes tarv known there.
  static std::expected<McpSignIn, std::string> begin(const McpServerConfig& server,
                                                     std::string_view workspace, const CancelToken& cancel);
  McpSignIn(McpSignIn&&) noexcept;
  ~McpSignIn();

  const std::string& url() const { return url_; }  // for the user's browser

  // The address at which the browser got stuck, when it can't reach this machine; from any thread. Whether it
  // was one.
  bool pasteUrl(std::string_view line);

  struct Done {
    std::string saveProblem;  // the user is signed in, but only until tarv ends; else empty
    bool checked = false;     // the server took the login
  };
  std::expected<Done, std::string> finish(const CancelToken& cancel);

 private:
  McpSignIn(McpLoginOwner owner, mcp_oauth::ClientSettings settings, mcp_oauth::AuthServer server,
            std::unique_ptr<BrowserSignIn> browser);
  std::expected<void, std::string> chooseClient(const CallControl& control);
  std::expected<void, std::string> registerClient(const CallControl& control);
  void chooseScopes(const std::vector<std::string>& challenged);
  void writeUrl();
  std::expected<Done, std::string> redeem(const SecretString& code, const CancelToken& cancel);
  std::string resource() const;

  McpLoginOwner owner_;
  mcp_oauth::ClientSettings settings_;
  mcp_oauth::AuthServer server_;
  std::unique_ptr<BrowserSignIn> browser_;
  ClientAuth client_;
  std::vector<std::string> scopes_;  // asked for
  std::string url_;
};

}  // namespace tarv
