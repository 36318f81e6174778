// Which paths a repository tracks, from its index file.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "engine/base/error.h"

namespace tarv::git {

class Index {
 public:
  Index() = default;  // of a repository that tracks nothing

  // A missing file is an empty index. UnsupportedIndex: not a form that is read here, or damaged.
  static Result<Index> read(std::string_view gitFolder, bool sha256);
  static Result<Index> parse(std::string content, bool sha256);

  // Paths are relative to the repository's top.
  bool tracks(std::string_view path) const;
  bool tracksBelow(std::string_view folder) const;
  bool isSubmodule(std::string_view path) const;
  bool hasSubmodules() const { return std::ranges::any_of(entries_, &Entry::submodule); }

 private:
  struct Entry {
    std::uint32_t offset, length;
    bool submodule;
  };
  std::string_view pathOf(const Entry& entry) const {
    return std::string_view(paths_).substr(entry.offset, entry.length);
  }
  std::vector<Entry>::const_iterator lowerBound(std::string_view path) const;

  std::string paths_;           // the file itself where it holds whole paths
  std::vector<Entry> entries_;  // sorted, as the file has them
};

}  // namespace tarv::git
