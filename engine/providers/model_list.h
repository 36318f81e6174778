// Which models a custom connection offers.
#pragma once

#include <expected>
#include <vector>

#include "engine/providers/backend.h"
#include "engine/providers/configured_backend.h"

namespace tarv::providers {

// Those of its definition, then those that its server lists, if the definition asks for them. A server that
// can't be asked leaves the described ones; only a cancel is a failure.
std::expected<std::vector<ModelEntry>, ModelListFailure> listConfiguredModels(
    const ConfiguredProvider& provider, CommandTokens* tokens, const ModelListRequest& request);

}  // namespace tarv::providers
