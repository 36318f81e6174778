/*
 * Asks the chosen provider for its models and prints them as text or JSON. Settings come first,
 * then the gateway's endpoint, the backend and the credential, so a setup that can't work is
 * refused before a request is made. What the backend lists is put in a ModelsReport together with
 * the configured connections, and the report functions format it.
 */
#include "engine/commands/models.h"

#include <fmt/format.h>

#include "engine/agent/run_settings.h"
#include "engine/auth/command_auth.h"
#include "engine/commands/interruptible.h"
#include "engine/commands/models_report.h"
#include "engine/config/connections/gateway_endpoint.h"
#include "engine/config/connections/provider_errors.h"
#include "engine/config/connections/provider_names.h"
#include "engine/providers/catalog.h"
#include "engine/providers/open_backend.h"

namespace tarv {
namespace {

// With --json the error goes to stdout as a JSON line, where a script reads its answer; otherwise
// it goes to stderr as a sentence.
Result<int> refuse(const CommandCall& call, bool json, Error code, std::string_view message) {
  if (json) {
    TRY(output::printErrorLine(call.out, "models", code, message));
  } else {
    TRY(call.err.write(fmt::format("tarv models: {}\n", message)));
  }
  return commands::failed;
}

Result<int> listModels(const CommandCall& call, bool json, const CancelToken& cancel) {
  const LoadedSettings settings = TRY(run::loadCommandSettings({.needsModel = false}));
  const ProviderRef& provider = settings.model.provider;
  const bool gateway = provider.kind == ProviderKind::gateway;
  // A bad gateway endpoint matters only if the gateway is the provider; others go on despite it.
  if (const Error invalid = connections::gatewayEndpoint().invalid; gateway && invalid != Error::None)
    return refuse(call, json, invalid, connections::gatewayEndpointErrorText(invalid));
  // Declared before the backend, which is given its address, so that it is destroyed after it.
  CommandAuth tokens;
  const auto backend = providers::openBackend(provider, settings.connection, &tokens);
  if (!backend) {
    return refuse(call, json, backend.error(),
                  fmt::format("{} model catalog is unavailable", connections::shortName(provider.kind)));
  }
  const auto& credential = settings.credential.credential;
  const bool hostManaged = connections::hostManaged();
  // Only the gateway has a list for everybody.
  if (!credential && !hostManaged && !gateway)
    return refuse(call, json, Error::StartupCredentialMissing, settings.missingCredential.value_or(""));
  // A warning is extra, so a failure to write it is ignored. It goes to stderr even with --json
  // and leaves stdout to the report.
  const auto warn = [&](std::string_view text) {
    (void)call.err.write(fmt::format("tarv models: {}\n", text));
  };
  auto models = (*backend)->listModels(
      {.credential = credential, .hostManaged = hostManaged, .control = {.cancel = cancel}, .warn = warn});
  // Must come before the look at models: an interrupted listing would otherwise be reported as a
  // failure of the provider.
  TRY(checkCancelled(cancel));
  if (!models) {
    const auto reason = models.error().reason;
    return refuse(call, json, providers::listingErrorCode(reason),
                  providers::listingErrorText(reason, gateway));
  }
  // Connections are an addition to the report: if they can't be loaded, the list is empty and the
  // command still succeeds.
  const auto configured = connections::loadConfigured();
  const auto& failure = settings.credential.failure;
  const ModelsReport report{
      .provider = provider,
      .models = std::move(*models),
      .privateModelsHidden = gateway && !credential && !hostManaged,
      .whyHidden = failure ? settings.missingCredential.value_or("") : "",
      .connections = configured ? configured->providers : std::vector<ConfiguredProvider>()};
  TRY(call.out.write(json ? models::reportJson(report) : models::reportText(report)));
  return commands::succeeded;
}

}  // namespace

Result<int> runModels(const CommandCall& call) {
  // "ls" is optional, so "tarv models ls --json" and "tarv models --json" both leave just the flag
  // to parse.
  const bool list = !call.args.empty() && call.args[0] == "ls";
  const auto json = commands::parseJsonFlagOnly(call.args.subspan(list ? 1 : 0));
  if (!json) return commands::reportUsageError(call, json.error());
  return commands::runInterruptibly(
      [&](const CancelToken& cancel) { return listModels(call, *json, cancel); });
}

}  // namespace tarv
