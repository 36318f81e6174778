/*
 * Lays out a finished StatusReport in two ways: as `[status] key=value` lines and as one JSON
 * object. Both share the helpers that turn the provider and credential into labels, but they write
 * their fields separately, so a new fact has to be added to each. The MCP and hook parts come
 * ready-made from their own functions and are put at the end.
 */
#include "engine/commands/status_report.h"

#include "engine/commands/status_mcp.h"

#include <fmt/format.h>

#include <vector>

#include "engine/base/json/json.h"
#include "engine/base/text/display_text.h"
#include "engine/base/version.h"
#include "engine/config/connections/provider_names.h"

namespace tarv::status {
namespace {

// Empty for the gateway, and both reports then leave out model_source and connected_providers. A
// custom provider goes by its own name, the others by their account label.
std::string modelSource(const ProviderRef& provider) {
  if (provider.kind == ProviderKind::gateway) return {};
  return provider.kind == ProviderKind::custom ? provider.name
                                               : std::string(connections::accountLabel(provider.kind));
}

std::string_view channelName(bool dev) {
  return dev ? "dev" : "stable";
}

// `available` has to be tested before it is read; without a credential the label is `missing`.
std::string_view authLabel(const CredentialStatus& credential) {
  return credential.available ? auth::credentialLabel(*credential.available) : "missing";
}

bool isRefreshable(const CredentialStatus& credential) {
  return credential.available && auth::isSignIn(*credential.available);
}

// Picks the wording of connectedProviders: display names for the text, ids for JSON. A custom
// provider has the same name in both.
enum class Names : std::uint8_t { display, id };

// Where the user has an account or a key, the connection in use first.
std::vector<std::string> connectedProviders(const StatusReport& report, Names names) {
  // A provider counts when its flag is set or the credential in use is of one of its kinds. Each
  // is tested once, so one that meets both conditions isn't listed twice. The order below is
  // fixed, with a custom provider at the front: the codex flag and a Grok subscription in use give
  // Codex, then Grok.
  const CredentialStatus& credential = report.credential;
  const auto uses = [&](std::initializer_list<CredentialKind> kinds) {
    return credential.available && std::ranges::find(kinds, *credential.available) != kinds.end();
  };
  using enum CredentialKind;
  std::vector<std::string> connected;
  if (report.model.provider.kind == ProviderKind::custom && uses({configured}))
    connected.push_back(report.model.provider.name);
  const auto add = [&](bool there, std::string_view display, std::string_view id) {
    if (there) connected.emplace_back(names == Names::display ? display : id);
  };
  add(credential.gateway || uses({quorvelOidcToken, aiGatewayApiKey, tarvLogin, storedKey, hostManaged}),
      "Quorvel AI Gateway", "quorvel-ai-gateway");
  add(credential.codex || uses({chatgptSubscription}), "Codex", "codex");
  add(credential.grok || uses({grokSubscription}), "Grok", "grok");
  add(credential.google || uses({geminiApiKey, googleSubscription}), "Google", "google");
  return connected;
}

class Lines {
 public:
  void add(std::string_view key, std::string_view value) {
    // Keys are literals, but values can come from settings, so they are sanitized here for each
    // line added.
    text_ += fmt::format("[status] {}={}\n", key, text::sanitized(value));
  }
  void addIfAny(std::string_view key, const std::optional<std::string>& value) {
    if (value) add(key, std::string_view(*value));
  }
  void flag(std::string_view key, bool value) { add(key, value ? "true" : "false"); }
  std::string take() { return std::move(text_); }

 private:
  std::string text_;
};

}  // namespace

std::string reportText(const StatusReport& report) {
  const CredentialStatus& credential = report.credential;
  const BuildStamp build;
  Lines lines;
  // An empty model reads `none` here, while the JSON keeps the empty string.
  lines.add("model", report.model.model.empty() ? "none" : std::string_view(report.model.model));
  lines.add("model_origin", report.modelOrigin);
  lines.add("effort", report.effort.text());
  const std::string source = modelSource(report.model.provider);
  if (!source.empty()) lines.add("model_source", source);
  lines.addIfAny("provider_endpoint", report.endpoint);
  lines.add("update_channel", channelName(report.updateChannel == UpdateChannel::dev));
  lines.add("build_channel", channelName(build.dev));
  lines.add("build_revision", build.revision);
  lines.add("auth", authLabel(credential));
  if (!source.empty()) {
    std::string connected;
    for (const std::string& name : connectedProviders(report, Names::display))
      connected += (connected.empty() ? "" : ", ") + name;
    lines.add("connected_providers", connected.empty() ? "none" : std::string_view(connected));
  }
  lines.flag("auth_refreshable", isRefreshable(credential));
  // Written only when true, unlike auth_refreshable, so a reader has to cope with its absence.
  if (credential.expired) lines.flag("auth_expired", true);
  lines.addIfAny("auth_help", credential.missing);
  lines.addIfAny("team", credential.team);
  // The wording `full access` belongs to the text alone; JSON carries modeName for every mode.
  const bool full = report.permissionMode == PermissionMode::fullAccess;
  lines.add("permission_mode", full ? "full access" : values::modeName(report.permissionMode));
  lines.add("workspace", report.workspace);
  lines.addIfAny("tarv_home", report.home);
  // The report has no session behind it, so the turn and grant counts are constants.
  lines.add("history_turns", "0");
  lines.add("session_permission_grants", "0");
  lines.add("agent_step_limit", std::to_string(report.agentStepLimit));
  lines.flag("ultrafast_requested", report.ultrafast);
  return lines.take() + mcpText(report.mcp) + hooks::statusLine(report.hooks);
}

std::string reportJson(const StatusReport& report) {
  const CredentialStatus& credential = report.credential;
  const BuildStamp build;
  const std::string source = modelSource(report.model.provider);
  std::string line;
  json::JsonWriter out(line);
  out.beginObject().member("kind", "status").member("model", report.model.model);
  out.member("model_origin", report.modelOrigin).member("effort", report.effort.text());
  if (!source.empty()) out.member("model_source", source);
  out.member("provider_endpoint", report.endpoint);
  out.member("update_channel", channelName(report.updateChannel == UpdateChannel::dev));
  out.member("build_channel", channelName(build.dev)).member("build_revision", build.revision);
  out.member("auth", authLabel(credential));
  if (!source.empty()) {
    out.key("connected_providers").beginArray();
    for (const std::string& id : connectedProviders(report, Names::id)) out.value(id);
    out.endArray();
  }
  out.member("auth_refreshable", isRefreshable(credential));
  if (credential.expired) out.member("auth_expired", true);
  out.member("auth_help", credential.missing).member("team", credential.team);
  out.member("permission_mode", values::modeName(report.permissionMode));
  out.key("commands").beginArray().endArray();
  out.member("workspace", report.workspace).member("tarv_home", report.home);
  out.member("history_turns", 0).member("session_permission_grants", 0);
  out.member("agent_step_limit", report.agentStepLimit).member("ultrafast_requested", report.ultrafast);
  // raw() puts text in as it is, so mcpJson and statusJson must each return one complete JSON
  // value. A line break inside either would spoil the one-line output.
  out.key("mcp").raw(mcpJson(report.mcp));
  out.key("hooks").raw(hooks::statusJson(report.hooks)).endObject();
  return line += '\n';
}

}  // namespace tarv::status
