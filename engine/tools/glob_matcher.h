// The globs of the search tools. Only "*" and "?" are wildcards. Without a "/" a glob is held against file
// names at any depth; with one, against whole paths, in which "**" stands for any number of folders.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "engine/base/error.h"
#include "engine/base/git/walk.h"

namespace tarv {

class GlobMatcher {
 public:
  // PatternTooLong above 4096 bytes.
  static Result<GlobMatcher> make(std::string glob);

  bool matches(const walk::File& file) const;
  bool matches(std::string_view path) const;

 private:
  bool matchesPath(std::string_view path) const;

  std::vector<std::string> segments_;  // one: a file name
  bool wholePath_ = false;
};

}  // namespace tarv
