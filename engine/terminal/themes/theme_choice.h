// Which theme shows.
#pragma once

#include <optional>
#include <string>

#include "engine/terminal/themes/theme.h"

namespace tarv::terminal {

// The one that the `theme` setting names.
TerminalTheme activeTheme(const std::optional<std::string>& setting);

}  // namespace tarv::terminal
