// Letters without their case, for searches.
#pragma once

#include <string>
#include <string_view>

namespace tarv::text {

// Lower case for Latin, Greek, Cyrillic and Armenian letters. Every byte keeps its place: what is found in
// the folded text stands at the same place in the other.
std::string foldCase(std::string_view text);

}  // namespace tarv::text
