// Whether the user has mods and wants them: the setting experimental.mods, off unless it says true.
#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace tarv::settings {

bool modsAreOn(std::string_view userHome);

// The folder of installed mods, for whoever uses what they bring; nothing when there are none or they are
// off. Without mods it costs one look at the disk.
std::optional<std::string> modsInUse(const std::optional<std::string>& userHome);

}  // namespace tarv::settings
