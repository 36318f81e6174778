// What text input needs to know of Unicode.
#pragma once

#include "native/std.h"

namespace tarv::ui {

// Without Unicode white space at both ends.
std::string_view trim_white_space(std::string_view text);

bool is_inside_character(std::string_view text, std::size_t offset);

// Offsets in UTF-16 units, as input methods count. A unit within a character moves to the character's end.
std::size_t utf16_length(std::string_view text);
std::size_t offset_to_utf16(std::string_view text, std::size_t offset);
std::size_t offset_from_utf16(std::string_view text, std::size_t units);

}  // namespace tarv::ui
