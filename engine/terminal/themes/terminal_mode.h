// What the environment tells of the terminal.
#pragma once

#include <optional>

namespace tarv::terminal {

// Whether its background is light, where COLORFGBG says so.
std::optional<bool> isLightTerminal();
// Whether it makes links of the sequences for them. Others would show the text of a link without its address.
bool showsHyperlinks();
// Whether it shows colours of 24 bits; all others show 256.
bool hasTrueColor();

}  // namespace tarv::terminal
