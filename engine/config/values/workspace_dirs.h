// The folders that belong to a workspace besides its own: saved in settings.json, or named with --add-dir.
#pragma once

#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "engine/base/error.h"

namespace tarv {

struct WorkspaceDirectories {
  struct Entry {
    std::string path;  // absolute
    bool saved = false;
    bool commandLine = false;
    bool available = false;  // it exists
    bool active = false;     // available, and not a saved one that this run leaves out
  };
  struct Saved {
    std::string text;  // as settings.json has it
    std::string path;
    bool available = false;
  };

  std::vector<Entry> entries;  // at most 16, saved ones first
  std::vector<Saved> saved;
  bool savedSuppressed = false;  // --no-additional-dirs
};

namespace workspaceDirs {

inline constexpr std::size_t mostDirectories = 16;

// 1 to 98302 bytes of UTF-8 without NUL, beginning with "/".
bool isDirectoryText(std::string_view text);

// The real path of a folder that must exist. Errors: InvalidPath, PathNotFound, NotDirectory,
// PrimaryDirectory (it is the workspace itself).
Result<std::string> resolveExisting(std::string_view primary, std::string_view text);

// The same for a saved or removed folder, which must be absolute and may be gone.
struct Resolved {
  std::string path;
  bool available;
};
Result<Resolved> resolveForRemoval(std::string_view primary, std::string_view text);

// Errors: those above, and TooManyDirectories.
Result<WorkspaceDirectories> build(std::string_view primary, std::span<const std::string> savedTexts,
                                   std::span<const std::string> commandLineTexts, bool savedSuppressed);

}  // namespace workspaceDirs
}  // namespace tarv
