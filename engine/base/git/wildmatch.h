// Globs as git reads them in ignore files and in the conditions of its configuration.
#pragma once

#include <string_view>

namespace tarv::glob {

struct MatchOptions {
  bool pathname = false;  // "*", "?" and "[...]" don't match "/"; "**" between slashes spans folders
  bool ignoreCase = false;
};

// A pattern that needs more than 20,000 attempts does not match.
bool wildmatch(std::string_view pattern, std::string_view text, MatchOptions options);

}  // namespace tarv::glob
