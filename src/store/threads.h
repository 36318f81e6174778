// The sidebar's tasks, as the engine's session index lists them.
#pragma once

#include "native/std.h"

namespace tarv {

struct ThreadEntry {
  std::string id, title, workspace;
  std::vector<ThreadEntry> children;
  std::optional<std::string> parent, agent;
  std::uint64_t updated = 0;  // milliseconds since 1970
};

struct ProjectGroup {
  std::string path, name;
  std::vector<ThreadEntry> threads;  // the latest first
};

}  // namespace tarv
