// An authorization server on 127.0.0.1 that does what a test tells it to. It speaks for the maker's issuer,
// OpenAI, xAI, Google and an MCP server alike: it checks what tarv must prove, replaces refresh tokens, and
// takes each of them once.
#pragma once

#include <map>
#include <mutex>
#include <set>

#include "engine/base/system/env.h"
#include "tests/support/loopback_server.h"

namespace tarv::test {

using Fields = std::map<std::string, std::string>;

class OAuthServer {
 public:
  // May be changed at any time.
  struct Script {
    int pendingPolls = 1;                // before the user has agreed to a device's code
    std::string refusal;                 // in place of every token: "access_denied"
    int brokenAnswers = 0;               // to requests for tokens: so many get status 503 first
    std::chrono::milliseconds delay{0};  // before each answer with tokens
    std::int64_t lifetime = 3600;        // of access tokens, in seconds
    bool wantsNonce = false;             // in the first DPoP proof
    std::string account = "account-1";
    int teams = 1;
    bool describesMcp = true;  // the MCP server names its authorization server, as newer ones do
  };

  OAuthServer();

  std::string url() const { return server_.url(); }
  // An MCP server that takes nobody without a token from here.
  std::string mcpUrl() const { return url() + "/mcp"; }
  // It takes none of the access tokens any more that were given out so far.
  void expireAccessTokens();
  // The variables that lead tarv here.
  env::Map environment() const;

  void set(Script script);
  // A refresh token that counts as given out.
  std::string issueRefreshToken();
  // The address to which the browser is sent when the user agrees at the sign-in address; with a wrong state,
  // or an error in place of the code.
  std::string returnAddress(const std::string& signInUrl, const std::string& error = {},
                            const std::string& state = {});

  int count(const std::string& grantType) const;  // of good answers
  std::vector<std::string> revoked() const;
  // Every token and code that this server has given out: none may turn up anywhere else.
  std::vector<std::string> secrets() const;

 private:
  struct Answer {
    int status = 200;
    std::string body;
    std::string headers;
  };
  struct Request {
    std::string method, path, head, body;
    std::string header(std::string_view name) const;
  };

  void converse(Connection& connection);
  Answer answer(const Request& request, Connection& connection);
  Answer answerToken(const Request& request, Connection& connection);
  Answer discovery() const;
  Answer answerMcp(const Request& request) const;
  Answer registerClient(const Request& request);
  Answer grant(const Fields& fields, const Request& request);
  std::string newSecret(const std::string& kind);
  std::string accessToken();

  mutable std::mutex mutex_;
  Script script_;
  int serial_ = 0;
  int polls_ = 0;
  std::set<std::string> refreshTokens_;  // that may be used
  std::set<std::string> accessTokens_;
  std::map<std::string, std::string> clients_;  // redirect addresses of registered ones
  std::map<std::string, Fields> codes_;         // with what the sign-in address asked for
  std::map<std::string, int> counts_;
  std::vector<std::string> revoked_, secrets_;
  LoopbackServer server_;  // last: its threads use the rest
};

// The fields of a form or a URL's query, decoded.
Fields parseFields(std::string_view text);

}  // namespace tarv::test
