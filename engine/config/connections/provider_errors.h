// Which custom connection, header, key or command is at fault: errors as sentences that name the cause.
#pragma once

#include <functional>
#include <optional>
#include <string>
#include <string_view>

#include "engine/base/error.h"
#include "engine/base/json/json.h"
#include "engine/config/connections/provider_config.h"

namespace tarv::connections {

// Where the `providers` of a settings object break the rule that `error` names, and the rule:
// "providers.local.base_url: base_url uses https ...". Nothing when they don't.
std::optional<std::string> describeRefusal(const json::Value& settings, Error error);

// Why a connection's sign-in command failed last; nothing when it did not.
using CommandFailure = std::function<std::optional<std::string>(const ConfiguredProvider&)>;

// Looks again at the user's settings and environment to say what an error of the chosen provider comes from.
// Nothing for other errors, and when the cause is gone.
std::optional<std::string> describeConfigError(Error error, const CommandFailure& commandFailure = {});

// "unknown provider x; expected gateway, google, codex, grok, or a name under ..."
std::string unknownProviderMessage(std::string_view name);

// The sentence for a run that could not begin for want of a provider, model or credential. Nothing for other
// errors.
std::optional<std::string> runFailureText(Error error);

// The sound connections of settings.json and of the mods, without notices.
Result<ConfiguredProviderSet> loadConfigured();

}  // namespace tarv::connections
