// The files of a project, reached without ever following a link.
#pragma once

#include <functional>
#include <unordered_map>

#include "engine/base/files/files.h"

namespace tarv::checkpoints {

// Looks at many paths below one folder; each folder on the way is examined once.
class PathKinds {
 public:
  explicit PathKinds(const fs::Folder& root) : root_(root) {}
  struct Found {
    enum Kind : std::uint8_t { missing, file, link, folder, refused } kind = missing;
    fs::FileInfo info = {};
  };
  // `missing` also for what lies below a link or a file.
  Found look(const std::string& path);

 private:
  bool is_plain_folder(const std::string& path);

  const fs::Folder& root_;
  std::unordered_map<std::string, bool> folders_;
};

// What stands at a path.
struct DiskFile {
  enum Kind : std::uint8_t { absent, file, link, unreadable } kind = absent;
  std::string content;  // of a link: where it leads
  bool is_program = false;
  bool is_private = false;  // for its owner only: counts where the file is made anew
  bool same_content(const DiskFile& other) const { return kind == other.kind && content == other.content; }
  bool operator==(const DiskFile& other) const {
    return same_content(other) && is_program == other.is_program;
  }
};
DiskFile read_disk_file(const fs::Folder& root, const std::string& path);

// Makes `path` what `wanted` says, in one step and only if `found` still stands there: what somebody has
// written meanwhile stays. `mark` names temporary files.
enum class Replaced : std::uint8_t { done, changed_meanwhile, failed };
Replaced replace_disk_file(const fs::Folder& root, const std::string& path, const DiskFile& found,
                           const DiskFile& wanted, const std::string& mark);

// Removes the folders above a path that are empty and were made at or after that moment.
void remove_new_folders(const fs::Folder& root, std::string_view path, std::int64_t since_ns);

}  // namespace tarv::checkpoints
