// The custom connections that installed mods add to those of settings.json.
#pragma once

#include <expected>
#include <string>
#include <vector>

#include "engine/config/connections/provider_definition.h"
#include "engine/mods/manifest.h"

namespace tarv {

namespace connections {

// The connections that a mod's manifest defines; else what is wrong with them: "providers.x: ..." as a
// sentence.
std::expected<std::vector<ConfiguredProvider>, std::string> readModProviders(const ModManifest& manifest,
                                                                             const ModSource& mod);

// Settings come first and win. A mod that cannot be used is left out; a line about each such problem is added
// to `problems`.
ConfiguredProviderSet addModProviders(ConfiguredProviderSet settings, const std::string& modsFolder,
                                      std::vector<std::string>& problems);

}  // namespace connections
}  // namespace tarv
