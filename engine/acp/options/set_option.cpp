// What the client changes in its pickers.
#include <fmt/format.h>

#include <algorithm>

#include "engine/acp/options/change_hooks.h"
#include "engine/acp/options/model_groups.h"
#include "engine/acp/options/modes.h"
#include "engine/acp/options/options.h"
#include "engine/acp/options/provider_switch.h"
#include "engine/acp/options/session_settings.h"
#include "engine/acp/options/speed.h"
#include "engine/config/connections/provider_definition.h"

namespace tarv::acp {
namespace {

using Done = std::expected<void, RpcError>;

std::unexpected<RpcError> invalid(std::string message) {
  return refuse(rpc::invalidParams, std::move(message));
}

// Flags and files name a provider, sessions also know its digest.
bool isSameProvider(const ProviderRef& a, const ProviderRef& b) {
  return a.kind == b.kind && a.name == b.name;
}

// What a picker's value comes to. An empty `provider` tells setModel to stay with the current one.
struct ModelChoice {
  std::string model;
  std::optional<ProviderRef> provider;  // when it is another one
};

// "gateway/maker/model", or only the model's id, which may hold slashes itself.
ModelChoice readModelChoice(const Pickers& pickers, const ProviderRef& current, const std::string& value) {
  // Only the first slash splits: "gateway/maker/model" gives the prefix "gateway" and the rest
  // "maker/model". Without a slash, or with nothing behind it, the whole value is the model's id.
  const std::size_t slash = value.find('/');
  if (slash == value.npos || slash + 1 == value.size()) return {value, {}};
  const std::string prefix = value.substr(0, slash), rest = value.substr(slash + 1);
  if (prefix == base::providerName(current)) return {rest, {}};

  // Looked up by the whole value, because the part before the slash may belong to the id.
  const ModelGroup* offering = findModel(pickers, value);
  const auto group = std::ranges::find_if(pickers.groups, [&](const ModelGroup& offered) {
    return base::providerName(offered.provider) == prefix;
  });
  if (group != pickers.groups.end()) {
    // The prefix names an offered provider, but the current one lists the whole value as a model
    // of its own, and that wins. If the current provider lists "maker/model" and another is called
    // "maker", the result is "maker/model" without a switch.
    if (offering && isSameProvider(offering->provider, current)) return {value, {}};
    return {rest, group->provider};
  }
  // No group in the pickers bears the prefix. It can still name a provider, but a custom one must
  // also be among the connections; otherwise the prefix is taken as part of the id.
  const auto provider = base::parseProviderName(prefix);
  const bool known =
      provider && (provider->kind != ProviderKind::custom ||
                   std::ranges::find(pickers.connections, prefix) != pickers.connections.end());
  // `known` has to be tested before `*provider` is read, since `provider` may be empty.
  if (offering || !known || isSameProvider(*provider, current)) return {value, {}};
  return {rest, *provider};
}

// How strict this is depends on the provider. The gateway takes every well-formed id, a custom
// provider takes one too but needs a working sign-in, and the others must also have the model in
// the session's catalog.
Done checkModel(AcpSession& session, const std::string& model) {
  if (!connections::validateModelId(model)) return invalid("Invalid session model");
  const ProviderKind provider = session.settings.model.provider.kind;
  if (provider == ProviderKind::gateway) return {};
  const std::vector<ModelEntry>& listed = session.catalog.models();
  if (provider != ProviderKind::custom && std::ranges::find(listed, model, &ModelEntry::id) == listed.end())
    return invalid("Model is not available for the active provider");
  return checkSignIn(session);
}

Done setModel(AcpServer& server, const std::string& value) {
  AcpSession& session = *server.session;
  const ModelChoice choice = readModelChoice(server.pickers, session.settings.model.provider, value);
  // A change of provider leaves here, before the checks and hooks below, which are for a model of
  // the current provider.
  if (choice.provider) return switchProvider(server, *choice.provider, choice.model);
  TRY(checkModel(session, choice.model));
  const std::string before = session.settings.model.model;
  const bool changes = before != choice.model;
  // The hooks are asked before anything is stored, so a refusal leaves the session as it was, and
  // told only after the write. Choosing the same model again skips both but still writes the
  // binding.
  if (changes) TRY(askModelHooks(server, before, choice.model));
  SessionBinding next = session.binding();
  next.model.model = choice.model;
  // Done on `next` before the write, so that the new model and the speeds that remain with it are
  // stored together.
  dropUnsupportedSpeeds(next, connections::capabilitiesFor(session.catalog.models(), choice.model,
                                                           session.provider->capabilities(choice.model)));
  if (!changeBinding(session, next)) return refuse(rpc::internalError, "Failed to persist session model");
  if (changes) tellModelHooks(server, before, choice.model);
  return {};
}

Done setProvider(AcpServer& server, const std::string& value) {
  const auto provider = base::parseProviderName(value);
  if (!provider) return invalid("Invalid provider");
  if (isSameProvider(*provider, server.session->settings.model.provider)) return {};
  // No model is named for the switch here, while setModel passes the one that was picked.
  return switchProvider(server, *provider, std::nullopt);
}

Done setSpeed(AcpServer& server, Speed speed, const std::string& value) {
  const bool fast = speed == Speed::fast;
  if (value != "true" && value != "false")
    return invalid(fmt::format("{} mode must be true or false", fast ? "Fast" : "Ultrafast"));
  const bool on = value == "true";
  SessionBinding next = server.session->binding();
  // A reference into `next`, so clearing both flags below clears this one too, until `chosen = on`
  // sets it. With fast on, turning ultrafast on ends with fast false and ultrafast true; turning
  // one off leaves the other alone.
  bool& chosen = fast ? next.fast : next.ultrafast;
  if (chosen == on) return {};
  if (on) {
    // Checked only when the speed is turned on, so it can be turned off whatever the model
    // supports.
    TRY(checkSpeed(speed, next.model, server.pickers.model));
    next.fast = next.ultrafast = false;
  }
  // `before` can be told from `on` alone, because an unchanged value has returned already.
  TRY(askHooks(server, {.source = "settings",
                        .key = fast ? "fast_mode" : "ultrafast_mode",
                        .before = on ? "off" : "on",
                        .after = on ? "on" : "off"}));
  chosen = on;
  if (changeBinding(*server.session, next)) return {};
  return refuse(rpc::internalError,
                fmt::format("Failed to persist session {} preference", fast ? "fast" : "ultrafast"));
}

// An effort that the model doesn't list may still be one that it knows: `anyName` takes it.
Done setEffort(AcpServer& server, const std::string& value, bool anyName) {
  const auto effort = base::parseAutoOrName(value);
  if (!effort) return invalid("Invalid reasoning effort");
  const std::vector<ReasoningEffort>& offered = server.pickers.model.efforts;
  // With an empty list even the automatic effort is refused, unless `anyName` is set. With a
  // filled one, the automatic effort passes without being listed.
  if (!anyName && offered.empty()) return invalid("Reasoning effort is unavailable for the active model");
  if (!anyName && !effort->automatic() && std::ranges::find(offered, *effort) == offered.end())
    return invalid("Reasoning effort is not available for the active model");
  SessionBinding next = server.session->binding();
  // The same effort again asks no hooks, though it is still written.
  if (next.effort != *effort) {
    TRY(askHooks(server, {"effort", "effort", next.effort.text(), effort->text()}));
  }
  next.effort = *effort;
  if (!changeBinding(*server.session, next))
    return refuse(rpc::internalError, "Failed to persist session effort");
  return {};
}

Done setOption(AcpServer& server, const std::string& option, const std::string& value) {
  if (option == "model") return setModel(server, value);
  if (option == "provider") return setProvider(server, value);
  if (option == "mode") return changeMode(server, value);
  if (option == "ultrafast") return setSpeed(server, Speed::ultrafast, value);
  if (option == "fast") return setSpeed(server, Speed::fast, value);
  if (option == "effort") return setEffort(server, value, false);
  // Takes the same path as "effort", but without the tests against the model's list.
  if (option == "tarv_effort") return setEffort(server, value, true);
  return invalid("Unknown config option");
}

Done checkParams(const AcpServer& server, const json::Value& params) {
  if (params.isNull()) return invalid("Missing params");
  if (!params.object()) return invalid("Params must be object");
  return checkSession(server, params);
}

}  // namespace

bool isModeChange(const json::Value& params) {
  return json::textMember(params, "configId") == "mode";
}

RpcAnswer setConfigOption(AcpServer& server, const json::Value& params) {
  TRY(checkParams(server, params));
  const std::string* option = json::stringMember(params, "configId");
  if (!option) return invalid("Missing configId");
  const std::string* value = json::stringMember(params, "value");
  if (!value) return invalid("Missing value");

  const std::chrono::milliseconds noWait(0);
  const bool modeOnly = isModeChange(params);  // a prompt may be running
  // Refreshed before the change, so that the value is judged by the pickers as they are now, and
  // again after it, so that the answer fits the new choice. Neither call is given time to wait.
  if (!modeOnly) refreshModels(server, noWait);
  TRY(setOption(server, *option, *value));
  if (!modeOnly) refreshModels(server, noWait);
  // One text is both kept in `told` and sent, so the two can't differ.
  server.pickers.told = configOptions(server);
  return fmt::format(R"({{"configOptions":{}}})", server.pickers.told);
}

RpcAnswer setMode(AcpServer& server, const json::Value& params) {
  TRY(checkParams(server, params));
  const std::string* mode = json::stringMember(params, "modeId");
  if (!mode) return invalid("Missing modeId");
  // The same change as through the "mode" option, but answered with a JSON null instead of the
  // options.
  TRY(changeMode(server, *mode));
  return "null";
}

}  // namespace tarv::acp
