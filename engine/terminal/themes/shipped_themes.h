// The themes that come with tarv, each for dark and for light terminals.
#pragma once

#include "engine/terminal/themes/theme.h"

namespace tarv::terminal {

struct ShippedTheme {
  std::string_view name, description;
};
inline constexpr ShippedTheme shippedThemes[] = {
    {"geist", "grays and teal, only colors from the geist palette"},
    {"breadbin", "light blue and lavender, like an 8-bit home computer"},
    {"dotmatrix", "olive greens, like a handheld game screen"},
    {"beige", "cream, brown, and olive, like a beige PC"},
};

const ShippedTheme* findShipped(std::string_view name);
TerminalTheme loadShipped(const ShippedTheme& shipped, bool light, bool trueColor);

}  // namespace tarv::terminal
