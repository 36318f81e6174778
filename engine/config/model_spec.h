// Reads what a custom connection's definition says about its models.
#pragma once

#include "engine/base/json.h"
#include "engine/config/config_path.h"
#include "engine/config/provider_config.h"

namespace tarv::providers {

// The description of one model, or of all of them when `id` is empty.
Result<ModelSpec> parseModelSpec(Protocol protocol, std::string_view id, const json::Value& value,
                                 ConfigPath& path);

}  // namespace tarv::providers
