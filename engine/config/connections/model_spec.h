// Reads what a custom connection's definition says about its models.
#pragma once

#include "engine/base/json/json.h"
#include "engine/config/connections/provider_config.h"
#include "engine/config/settings/config_path.h"

namespace tarv::connections {

// The description of one model, or of all of them when `id` is empty.
Result<ModelSpec> parseModelSpec(Protocol protocol, std::string_view id, const json::Value& value,
                                 ConfigPath& path);

}  // namespace tarv::connections
