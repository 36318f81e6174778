// What users read about a refused key of a configuration file.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "engine/base/error.h"

namespace tarv {

// About a field of a custom connection; nothing for errors of another kind.
std::optional<std::string_view> configFieldErrorText(Error error);

// About reading or changing mcp.json; every error has one.
std::string mcpConfigErrorText(Error error);

}  // namespace tarv
