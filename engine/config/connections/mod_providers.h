// The custom connections that installed mods add to those of settings.json.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "engine/config/connections/provider_config.h"

namespace tarv {

namespace connections {

// Settings come first and win. A mod that cannot be used is left out; a line about each such problem is added
// to `problems`.
ConfiguredProviderSet addModProviders(ConfiguredProviderSet settings, const std::string& modsFolder,
                                      std::vector<std::string>& problems);

}  // namespace connections
}  // namespace tarv
