// API keys that the user gave the desktop, in keys.json: one for each provider, readable by the user alone.
#pragma once

#include <map>

#include "engine/base/secret_string.h"
#include "src/config/files.h"

namespace tarv::config {

using Keys = std::map<std::string, SecretString, std::less<>>;
Keys read_keys();

// Stands for a key where the user signed in with an account.
inline constexpr std::string_view signed_in = "signed-in";

// Also lets the provider's connection ask the desktop for the key.
Outcome<> save_provider_key(std::string_view name, std::string_view key);
// Forgets the key, and what a sign-in left.
Outcome<> remove_provider_key(std::string_view name);

// The `auth` of a connection that runs `tarv provider-key NAME` for its key.
json::Value key_command_auth(std::string_view name);
// The same for "copilot-token" and "kimi-token", which renew what a sign-in gave.
json::Value token_command_auth(std::string_view command);
// `tarv provider-key`: writes the key to standard output; answers the exit status.
int provider_key_command(std::string_view name);

}  // namespace tarv::config
