// What a mod brings beside its manifest, and whether its files are still the same.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "engine/base/digest/digest.h"
#include "engine/base/files/files.h"

namespace tarv::mods {

// Sorted; of many only the first 256, and how many more there are.
struct ContentList {
  std::vector<std::string> names;
  std::size_t more = 0;

  std::size_t total() const { return names.size() + more; }
};

struct ModContents {
  ContentList skills;
  ContentList profiles;
  std::vector<bool> setsMode;  // of each profile: it has a permission mode, which tarv ignores
  ContentList themes;
};

ModContents scanContents(const std::string& modPath);

// Of all files, their names, and which of them may be run; without `.git` and the source record at the top.
// Nothing for a folder that could not be installed.
std::optional<digest::Bytes32> contentDigest(const std::string& modPath);

}  // namespace tarv::mods
