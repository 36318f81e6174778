// What a checkout tells about itself, read from its files: no git process, and never longer than the time
// that a prompt can spare.
#pragma once

#include <chrono>
#include <optional>
#include <string>

namespace tarv::gitfacts {

struct Facts {
  std::optional<std::string> branch;  // "detached:" and a commit, away from any branch
  bool dirty = false;                 // else it can't be told
  struct Remote {
    std::string repository;  // "owner/name"
    std::string name;
    std::string host;
  };
  std::optional<Remote> github;
};

// What could be learned about the checkout at that folder within the time.
Facts read(const std::string& workspace, std::chrono::milliseconds budget = std::chrono::milliseconds(50));

}  // namespace tarv::gitfacts
