// What `tarv login` and `tarv logout` are asked for.
#pragma once

#include <optional>
#include <string_view>

#include "engine/base/provider_ref.h"
#include "engine/commands/command.h"

namespace tarv {

struct LoginOptions {
  std::optional<ProviderKind> provider;  // nothing: the user named none
  bool apiKey = false;
};

struct LogoutOptions {
  ProviderKind provider = ProviderKind::gateway;
  bool disconnect = false;  // also from the Google Account
};

namespace login {

// "quorvel", "gateway", "ai-gateway", "codex", "grok" or "google", in any case.
std::optional<ProviderKind> providerFromWord(std::string_view word);

// Errors: InvalidLoginProviderArgs, ApiKeyNeedsQuorvelOrGoogle.
Result<LoginOptions> parseLogin(const CommandCall& call);
// Errors: InvalidLogoutArgs, DisconnectNeedsGoogle.
Result<LogoutOptions> parseLogout(const CommandCall& call);

// The command word after which `tarv login` signs in to the provider: "codex".
std::string_view wordOf(ProviderKind kind);

}  // namespace login

}  // namespace tarv
