#include "engine/commands/login.h"

#include <fmt/format.h>

#include "engine/base/env.h"
#include "engine/commands/interruptible.h"
#include "engine/commands/key_entry.h"
#include "engine/commands/login_options.h"
#include "engine/commands/provider_switch.h"
#include "engine/config/gateway_endpoint.h"
#include "engine/config/settings_file.h"

namespace tarv {
namespace {

Result<> tellOfEndpoint(const CommandCall& call) {
  if (gateway::endpoint().baseUrl.empty()) return {};
  return output::writeLine(
      call.out, fmt::format("A gateway endpoint in {} is in use; this sign-in applies once it is removed.",
                            settings::fileLabel()));
}

Result<int> signIn(const CommandCall& call, const LoginOptions& options, const CancelToken& cancel) {
  const ProviderKind provider = options.provider.value_or(ProviderKind::gateway);
  if (options.apiKey) {
    if (!TRY(login::enterApiKey(call, provider, cancel))) return commands::failed;
    if (provider == ProviderKind::gateway) TRY(tellOfEndpoint(call));
    return commands::succeeded;
  }
  // LATER: sign-ins in the browser.
  TRY(providers::tellFailure(call,
                             fmt::format("signing in through the browser is not available yet; run tarv "
                                         "login {} --api-key to use an API key",
                                         provider == ProviderKind::google ? "google" : "quorvel")));
  return commands::failed;
}

}  // namespace

Result<int> runLogin(const CommandCall& call) {
  const auto options = login::parseLogin(call);
  if (!options && options.error() == Error::ApiKeyNeedsQuorvelOrGoogle) {
    TRY(providers::tellFailure(call, "--api-key works only with quorvel or google"));
    return commands::usageError;
  }
  if (!options) return commands::reportUsageError(call, options.error());
  if (env::get("TARV_AUTH_MODE") == "host-managed") {
    TRY(output::writeLine(call.out, "Authentication is managed by the host."));
    return commands::succeeded;
  }
  return commands::runInterruptibly(
      [&](const CancelToken& cancel) { return signIn(call, *options, cancel); });
}

}  // namespace tarv
