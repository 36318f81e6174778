/*
 * Gathers what a run would use and prints it as text or, with the JSON flag, as one object.
 * runStatus loads the settings once, fills a StatusReport mainly from them, and leaves the layout
 * to the report functions. Nothing goes to the normal output until the report is complete.
 */
#include "engine/commands/status.h"

#include "engine/agent/run_settings.h"
#include "engine/base/files/home.h"
#include "engine/commands/status_report.h"
#include "engine/config/connections/gateway_endpoint.h"
#include "engine/mcp/config/load.h"

namespace tarv {
namespace {

std::string_view originOf(const LoadedSettings& settings) {
  if (settings.modelSource == ProvenanceLayer::environment) return "TARV_MODEL";
  return settings.modelSource == ProvenanceLayer::none ? "default" : "settings";
}

// A configured connection wins. The gateway's own base URL counts only when the model's provider
// is the gateway and the URL isn't empty; otherwise there is no endpoint to report.
std::optional<std::string> endpointOf(const LoadedSettings& settings) {
  if (settings.connection) return settings.connection->baseUrl;
  const std::string& own = connections::gatewayEndpoint().baseUrl;
  const bool used = settings.model.provider.kind == ProviderKind::gateway && !own.empty();
  return used ? std::optional(own) : std::nullopt;
}

}  // namespace

Result<int> runStatus(const CommandCall& call) {
  const auto json = commands::parseJsonFlagOnly(call.args);
  if (!json) return commands::reportUsageError(call, json.error());
  const LoadedSettings settings = TRY(run::loadCommandSettings({.needsModel = false, .offline = true}));
  // Notices go to the error stream, which keeps the JSON on the other one parseable.
  for (const SettingsNotice& notice : settings.notices)
    TRY(output::writeLine(call.err, "tarv status: " + settings::noticeText(notice)));
  // The credential summary gets a pointer into `settings`, or null without a connection, so
  // `settings` has to outlive that call.
  const StatusReport report{
      .model = settings.model,
      .modelOrigin = std::string(originOf(settings)),
      .effort = settings.effort,
      .endpoint = endpointOf(settings),
      .updateChannel = settings.updateChannel,
      .credential =
          auth::summarizeStatus({.provider = settings.model.provider,
                                 .connection = settings.connection ? &*settings.connection : nullptr,
                                 .selected = settings.credentialSource}),
      .permissionMode = settings.permissionMode,
      .workspace = settings.workspace,
      .home = settings.userHome ? std::optional(resolveHomeFolder(*settings.userHome)) : std::nullopt,
      .agentStepLimit = settings.maxAgentSteps,
      .ultrafast = settings.ultrafastMode,
      .mcp = mcp_config::load({.userHome = settings.userHome, .workspace = settings.workspace}),
      .hooks = hooks::summarize(hooks::loadHookSet(settings.userHome, settings.workspace),
                                settings.experimentalHooks),
  };
  TRY(call.out.write(*json ? status::reportJson(report) : status::reportText(report)));
  return commands::succeeded;
}

}  // namespace tarv
