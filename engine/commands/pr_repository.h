// What git says about the repository of the current folder.
#pragma once

#include <initializer_list>
#include <optional>
#include <string>

#include "engine/base/git/safe_git.h"

namespace tarv::github {

class Repository {
 public:
  explicit Repository(const CancelToken& cancel);

  // Whether git works here at all.
  explicit operator bool() const { return probe_.has_value(); }

  // The answer to a command that only reads; empty when git fails.
  std::string ask(std::initializer_list<std::string> command) const;

 private:
  std::string folder_;
  git::RunOptions options_;
  std::optional<GitProbe> probe_;
};

}  // namespace tarv::github
