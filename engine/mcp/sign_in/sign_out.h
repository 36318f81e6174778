// Takes the login of a remote MCP server off this machine, and has its tokens revoked.
#pragma once

#include "engine/auth/oauth/revocation.h"
#include "engine/mcp/sign_in/logins.h"

namespace tarv::mcpLogins {

struct SignedOut {
  bool removed = false;    // there was a login
  bool revocable = false;  // whose server can revoke it
  revocation::SignOut revocation = revocation::SignOut::revoked;
};
// Errors mean that the login may still be there.
Result<SignedOut> signOut(const McpLoginOwner& owner, const CancelToken& cancel);

// For a login that nobody can use any more: the next sign-in or sign-out has it revoked.
void revokeLater(const McpLoginOwner& owner, const McpLogin& login);

}  // namespace tarv::mcpLogins
