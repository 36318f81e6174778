#include "engine/config/connections/provider_errors.h"

#include <fmt/format.h>

#include <algorithm>

#include "engine/base/files/paths.h"
#include "engine/base/system/env.h"
#include "engine/base/text/display_text.h"
#include "engine/base/text/text.h"
#include "engine/base/text/utf8.h"
#include "engine/config/connections/gateway_endpoint.h"
#include "engine/config/connections/provider_definition.h"
#include "engine/config/settings/env.h"
#include "engine/config/settings/field_errors.h"
#include "engine/config/settings/settings.h"
#include "engine/config/settings/settings_file.h"

namespace tarv::connections {
namespace {

using settings::fileLabel;

// Problems of one kind: the first in full, several as a list of three and a count.
struct Problems {
  std::size_t count = 0;
  std::string first;
  std::string list;

  void add(std::string full, std::string item) {
    if (++count == 1) first = std::move(full);
    if (count <= 3) list.append(count > 1 ? "; " : "").append(item);
  }
  // "2 headers can't be sent: ... Set or fix each ..."
  std::optional<std::string> summary(std::string_view what, std::string_view advice) const {
    if (count == 0) return {};
    if (count == 1) return first;
    const std::string more = count > 3 ? fmt::format(" ({} more)", count - 3) : "";
    return fmt::format("{} {}: {}{}. {}", count, what, list, more, advice);
  }
};

std::string definedIn(const ConfiguredProvider& provider) {
  return provider.modName ? fmt::format("mod {}", *provider.modName) : fileLabel();
}

struct HeaderProblem {
  std::string_view reason;
  std::string advice;
};

std::optional<HeaderProblem> checkHeaderValue(const HeaderBinding& header,
                                              const ConfiguredProvider& provider) {
  constexpr std::size_t mostBytes = 16384;
  const auto value = env::get(header.env);
  const std::string setIt = fmt::format("; set it, or remove the header from {}", definedIn(provider));
  if (!value) return HeaderProblem{"which is not set", setIt};
  if (value->empty()) return HeaderProblem{"which is empty", setIt};
  if (value->size() > mostBytes)
    return HeaderProblem{"whose value is longer than 16384 bytes", "; shorten it"};
  if (!text::isOneLine(*value)) {
    return HeaderProblem{"whose value has a character a header can't carry", "; fix the variable"};
  }
  return {};
}

std::optional<std::string> describeHeaders(const ConfiguredProviderSet& set) {
  Problems problems;
  for (const ConfiguredProvider& provider : set.providers) {
    for (const HeaderBinding& header : provider.headers) {
      const auto problem = checkHeaderValue(header, provider);
      if (!problem) continue;
      const std::string item = fmt::format("{} of connection {} reads {}, {}", header.name, provider.name,
                                           header.env, problem->reason);
      problems.add(fmt::format("the header {}{}", item, problem->advice), item);
    }
  }
  return problems.summary(
      "headers can't be sent",
      fmt::format("Set or fix each variable, or remove its header from {} or its mod", fileLabel()));
}

std::optional<std::string> describeCommands(const ConfiguredProviderSet& set,
                                            const CommandFailure& failureOf) {
  Problems problems;
  for (const ConfiguredProvider& provider : set.providers) {
    if (provider.auth != ConnectionAuth::command || !failureOf) continue;
    const auto failure = failureOf(provider);
    if (!failure) continue;
    const std::string& command = provider.authCommand[0];
    const std::string program = text::sanitized(utf8::prefix(command, 128));
    const std::string reason(utf8::prefix(*failure, 300));
    const std::string where =
        provider.modName ? fmt::format("mod {}", *provider.modName)
                         : fmt::format("providers.{}.auth.command in {}", provider.name, fileLabel());
    problems.add(
        fmt::format(
            "the sign-in command of connection {} ({}) failed: {}; run it yourself to sign in, or fix {}",
            provider.name, program, reason, where),
        fmt::format("{} ({}): {}", provider.name, program, reason));
  }
  return problems.summary(
      "sign-in commands failed",
      fmt::format("Run each yourself to sign in, or fix auth.command in {} or its mod", fileLabel()));
}

// The user's settings.json, when it can be read as an object.
std::optional<json::Value> readDocument() {
  const auto userHome = env::homeDir();
  const auto home = userHome ? HomeDir::open(*userHome, HomeDir::Access::read) : fail(Error::HomeNotSet);
  const auto file = home ? settings::readHomeFile(*home) : fail(home.error());
  return file && file->text ? json::parseObject(*file->text) : std::nullopt;
}

// The provider as the user wrote it, in the variable or, before the rest of the file, in the workspace's
// entry.
std::string chosenProvider() {
  if (const auto name = settings::envText("TARV_PROVIDER")) return text::sanitized(*name);
  const auto document = readDocument();
  if (!document) return {};
  const auto workspace = fs::realPath(".");
  const json::Value* workspaces = document->find("workspaces");
  const json::Value* entry = workspaces && workspace ? workspaces->find(*workspace) : nullptr;
  const std::string* name = entry ? json::stringMember(*entry, "provider") : nullptr;
  if (!name) name = json::stringMember(*document, "provider");
  return name ? *name : "";
}

}  // namespace

std::optional<std::string> describeRefusal(const json::Value& settings, Error error) {
  const auto rule = configFieldErrorText(error);
  const json::Value* value = settings.find("providers");
  if (!rule || !value) return {};
  ConfigPath path;
  const auto set = parseObject(*value, nullptr, path);
  if (set || set.error() != error) return {};
  return fmt::format("providers{}{}: {}", path.text().empty() ? "" : ".", path.text(), *rule);
}

Result<ConfiguredProviderSet> loadConfigured() {
  const auto userHome = env::homeDir();
  auto loaded = TRY(settings::parseSettings({.userHome = userHome, .ignoreProviderSelection = true}));
  return std::move(loaded.settings.providers).value_or(ConfiguredProviderSet());
}

std::optional<std::string> describeConfigError(Error error, const CommandFailure& commandFailure) {
  switch (error) {
    case Error::ConfiguredProviderRemoved:
    case Error::ConfiguredProviderChanged:
      return runFailureText(error);
    case Error::UnknownConfiguredProvider:
    case Error::InvalidProviderValue:
      return unknownProviderMessage(chosenProvider());
    case Error::ConfiguredCommandAuthLimit:
      return "tarv hit its custom-connection limit; restart tarv to clear older connections";
    case Error::MissingConfiguredProviderHeader:
    case Error::InvalidConfiguredProviderHeader:
      if (const auto set = loadConfigured()) return describeHeaders(*set);
      return {};
    case Error::ConfiguredCommandAuthFailed:
      if (const auto set = loadConfigured()) return describeCommands(*set, commandFailure);
      return {};
    default:
      break;
  }
  if (!configFieldErrorText(error)) return {};
  const auto document = readDocument();
  const auto refusal = document ? describeRefusal(*document, error) : std::nullopt;
  if (!refusal) return {};
  return fmt::format("{}: {}", fileLabel(), *refusal);
}

std::string unknownProviderMessage(std::string_view name) {
  return fmt::format(
      "unknown provider {}; expected gateway, google, codex, grok, or a name under \"providers\" in {} or an "
      "installed mod",
      name, fileLabel());
}

std::optional<std::string> runFailureText(Error error) {
  switch (error) {
    case Error::ConfiguredProviderChanged:
      return fmt::format(
          "This session's custom connection changed in {} or its mod after the session was saved: its "
          "protocol, base_url, or auth. To go on with it as it is now, add --provider and the connection's "
          "name.",
          fileLabel());
    case Error::ConfiguredProviderRemoved:
      return fmt::format(
          "This session's custom connection is no longer in {} or an installed mod. Add it back, or start a "
          "new session.",
          fileLabel());
    case Error::RefusedConfigSetting:
      return "tarv has sent nothing, since it would have gone another way than your environment says. "
             "Correct "
             "the variable, or unset it.";
    case Error::GoogleSignInRequired:
      return "Sign in with Google again: run tarv login google.";
    case Error::GoogleSessionDamaged:
    case Error::GoogleSessionTooLarge:
    case Error::InvalidGoogleSession:
    case Error::GoogleSessionTooManyAccounts:
      return "Your saved Google sign-in is damaged. Run tarv login google to sign in again.";
    case Error::CredentialStorageUnavailable:
      return "Saved credential storage is unavailable. Check the saved credential, then retry.";
    case Error::CredentialTemporarilyUnavailable:
      return "Credential refresh is temporarily unavailable. Retry shortly.";
    case Error::CredentialRefreshPersistenceUncertain:
      return "Credential could not be saved. Check authentication storage before signing in again.";
    case Error::CredentialAuthorityChanged:
      return "The credential account or team changed. Review authentication before retrying.";
    case Error::CodexModelNotSelected:
      return "no Codex model is selected; run `tarv provider codex` to choose one, or set a model for this "
             "run with --model or TARV_MODEL";
    case Error::GrokModelNotSelected:
      return "no Grok model is selected; run `tarv provider grok` to choose one, or set a model for this run "
             "with --model or TARV_MODEL";
    case Error::ConfiguredModelNotSelected:
      return fmt::format(
          "no model is selected for this connection; save one under \"models\" in {}, or set a model for "
          "this run with --model or TARV_MODEL",
          fileLabel());
    case Error::UltrafastUnavailable:
      return "Ultrafast mode is not available for this model. Run again with --no-ultrafast, or choose "
             "another model.";
    case Error::ImagePreparationFailed:
      return "Unable to prepare this image for upload. Use a smaller image.";
    case Error::ModelImageCapabilityUnavailable:
      return "Unable to verify image support for this model, so the image was not sent. Try again later, "
             "choose another model, or remove the image.";
    default:
      break;
  }
  if (std::string text = connections::gatewayEndpointErrorText(error); !text.empty()) return text;
  if (errorName(error).starts_with("McpConfig")) return mcpConfigErrorText(error);
  return {};
}

}  // namespace tarv::connections
