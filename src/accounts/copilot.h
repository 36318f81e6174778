// GitHub Copilot takes a token of its own, which GitHub gives for the token of the user's sign-in.
#pragma once

#include "engine/net/http.h"
#include "src/accounts/request.h"
#include "src/text/outcome.h"

namespace tarv::copilot {

// Adds what GitHub wants to know of every client, and gives its answer, which may be a refusal.
Outcome<json::Value> github_json(net::Request request);

// `tarv copilot-token`: writes a good token for the engine; answers the exit status.
int print_token();

}  // namespace tarv::copilot
