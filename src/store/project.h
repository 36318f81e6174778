// Git of an open folder.
#pragma once

#include "native/std.h"

namespace tarv {

struct ProjectChange {
  std::string path, status, patch;
  std::uint64_t added = 0, removed = 0;
};

}  // namespace tarv
