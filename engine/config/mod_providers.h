// The custom connections that installed mods add to those of settings.json.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "engine/config/provider_config.h"

namespace tarv {

// One entry of the mods folder, or two: "name" is a mod that is on, "name.off" one that is off.
struct ModName {
  std::string name;
  bool enabled = false;
  bool enabledIsLink = false;
  bool disabled = false;
};

namespace providers {

// Settings come first and win. A mod that cannot be used is left out; a line about each such problem is added
// to `problems`.
ConfiguredProviderSet addModProviders(ConfiguredProviderSet settings, const std::string& modsFolder,
                                      std::vector<std::string>& problems);

}  // namespace providers
}  // namespace tarv
