// Which custom connection, header, key or command is at fault: errors as sentences that name the cause.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "engine/base/error.h"
#include "engine/base/json.h"

namespace tarv::providers {

// Where the `providers` of a settings object break the rule that `error` names, and the rule:
// "providers.local.base_url: base_url uses https ...". Nothing when they don't.
std::optional<std::string> describeRefusal(const json::Value& settings, Error error);

}  // namespace tarv::providers
