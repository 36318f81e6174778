// Reads the definitions of custom connections: the `providers` object of settings.json or of a mod's
// mod.json. Each failure is the error named after the broken rule; the path then leads to the faulty key.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "engine/base/error.h"
#include "engine/base/json/json.h"
#include "engine/config/connections/provider_config.h"
#include "engine/config/settings/config_path.h"

namespace tarv {

inline constexpr std::size_t mostConfiguredProviders = 512;

// The mod that a definition comes from.
struct ModSource {
  std::string name;
  std::string folder;
};

namespace connections {

// Headers that the HTTP client sets itself, in any case.
bool isReservedHeaderName(std::string_view name);

// One definition; `mod` is null for settings.json.
Result<ConfiguredProvider> parseDefinition(std::string_view id, const json::Value& value,
                                           const ModSource* mod, ConfigPath& path);

// The whole object. In settings.json an entry named google is left out with a warning.
Result<ConfiguredProviderSet> parseObject(const json::Value& value, const ModSource* mod, ConfigPath& path);

}  // namespace connections

namespace connections {

// 1 to 1024 bytes of UTF-8 without control characters or blanks at its ends. Errors: LimitExceeded,
// InvalidModelId.
Result<> validateModelId(std::string_view id);

}  // namespace connections
}  // namespace tarv
