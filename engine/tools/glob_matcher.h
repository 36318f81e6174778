// The globs of the search tools. "*" and "?" are wildcards, and "{a,b}" stands for either. Without a "/" a
// glob is held against file names at any depth; with one, against whole paths, in which "**" stands for any
// number of folders.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "engine/base/error.h"
#include "engine/base/git/walk.h"

namespace tarv {

class GlobMatcher {
 public:
  // PatternTooLong above 4096 bytes or 256 alternatives. `wholePath`: also a glob without a "/" is held
  // against paths.
  static Result<GlobMatcher> make(std::string_view glob, bool wholePath = false);
  // Several globs between commas.
  static Result<GlobMatcher> makeFromList(std::string_view globs);

  bool matches(const walk::File& file) const;
  bool matches(std::string_view path) const;

 private:
  struct Glob {
    std::vector<std::string> segments;  // one: a file name
    bool wholePath = false;
  };
  Result<> add(std::string glob, bool wholePath);

  std::vector<Glob> globs_;
};

}  // namespace tarv
