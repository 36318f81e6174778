// Git repositories as they lie on the disk, read without running git.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "engine/base/error.h"

namespace tarv::git {

struct RepositoryLocation {
  std::string root;          // the folder that holds ".git"
  std::string gitFolder;     // of this working tree
  std::string commonFolder;  // of the repository; another one in a linked working tree
};

// The repository whose working tree holds the folder, an absolute path. InvalidGitFile: a ".git" file on the
// way up leads nowhere.
Result<std::optional<RepositoryLocation>> discoverRepository(std::string_view folder);
// Looks at this folder alone.
Result<std::optional<RepositoryLocation>> checkRepositoryAt(std::string_view folder);

}  // namespace tarv::git
