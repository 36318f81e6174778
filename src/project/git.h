// Runs git in a folder. What only looks never starts a program that the repository's own configuration names.
#pragma once

#include "engine/base/system/process.h"

namespace tarv::project {

class Git {
 public:
  // Nothing when the folder belongs to no repository, or to one whose configuration can't be read.
  static std::optional<Git> open(std::string_view folder);

  // Below the repository's top, with a "/" at the end; empty at the top.
  const std::string& prefix() const { return prefix_; }

  // What a command that changes nothing prints. Any failure is one: git's own, too much output, no git.
  std::optional<std::string> look(std::initializer_list<std::string_view> arguments) const;

  // A command that the user asked for, with the hooks and settings that belong to it. An error when git can't
  // be started.
  Result<process::ProcessResult> act(std::initializer_list<std::string_view> arguments,
                                     std::span<const std::string> paths = {}) const;

 private:
  std::string folder_, prefix_;
  std::vector<std::string> harmless_;  // "-c" options that switch off what the repository would start
};

}  // namespace tarv::project
