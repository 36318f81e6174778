// Signs that mean themselves.
#pragma once

#include "native/std.h"

namespace tarv::markdown {

// A paragraph's source in which the parser finds no formula in "$5-$10", nothing struck out in "~5 to ~10 ms"
// and no emphasis in a web address. "H~2~O" gets its small figure here.
std::string escape(std::string_view paragraph);

}  // namespace tarv::markdown
