// Tokens that the user has given up and that their provider has not yet revoked. They are kept here first, so
// that none is forgotten when the network is down or tarv is ended; revocation.h sends them.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "engine/auth/store/locked_store.h"

namespace tarv {

struct KeptSignOut {
  std::int64_t savedAtMs = 0;  // since 1970; keep() sets it
  SecretString refreshToken;   // the token to revoke; no two entries share it
  SecretString accessToken;    // of tarv's own sign-in
  std::string issuer;
  std::string clientId;
  std::string tokenTypeHint;  // from here on for MCP servers
  std::string revocationEndpoint;
  SecretString clientSecret;
  std::string clientAuth;
  std::string serverUrl;
};

struct KeptSignOuts {
  std::vector<KeptSignOut> entries;  // the oldest first
  std::uint32_t dropped = 0;         // pushed out unrevoked, and the user has not been told
};

namespace keptSignOuts {

enum class Queue : std::uint8_t { codex, grok, google, tarvLogin, mcp };

// "codex" ... as traces name a queue.
std::string_view queueName(Queue queue);

// Adds the entry, unless its token is there already. Errors: InvalidKeptSignOut (a text is too long, or there
// is no token), KeptSignOutsUnavailable, LockBusy, and those of the disk.
Result<> keep(Queue queue, KeptSignOut entry);
// All that is to be sent. Entries older than 30 days are gone: their tokens have expired.
Result<KeptSignOuts> read(Queue queue);
Result<> forget(Queue queue, const SecretString& refreshToken);
// The user has been told of so many dropped ones.
Result<> noteTold(Queue queue, std::uint32_t count);

}  // namespace keptSignOuts

}  // namespace tarv
