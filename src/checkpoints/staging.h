// The project's files as they are now, put into its store.
#pragma once

#include <set>

#include "src/checkpoints/store.h"

namespace tarv::checkpoints {

// The largest file that is read for a checkpoint.
inline constexpr std::uint64_t largest_file = 20 << 20;

struct FileStamp {
  std::uint64_t size = 0;
  std::int64_t modified = 0;
  bool operator==(const FileStamp&) const = default;
};

struct StagedTree {
  std::string id;
  std::set<std::string> skipped;            // what stands there but could not be kept; folders end with "/"
  std::map<std::string, FileStamp> stamps;  // of skipped files
  std::set<std::string> private_files;      // that only their owner may read
  // Whether the path, or a folder above it, was skipped.
  bool skips(const std::string& path) const;
};

Kept<StagedTree> stage(const Store& store, const Limit& limit);

// What the project ignores, folders that are ignored as a whole with a "/" at the end.
Kept<std::set<std::string>> list_ignored(const Store& store, const Limit& limit);

}  // namespace tarv::checkpoints
