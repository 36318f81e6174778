// The new content of a file while it waits beside the old one to take its place.
#pragma once

#include "engine/base/cancel.h"
#include "engine/base/files/lock_file.h"

namespace tarv::fileMutation {

class StagedFile {
 public:
  StagedFile() = default;
  StagedFile(const StagedFile&) = delete;
  StagedFile& operator=(const StagedFile&) = delete;
  ~StagedFile() { remove(); }

  // In the open folder, which stands at `path`, with owner, rights and attributes of the file that it will
  // replace; that isn't open when there is none.
  Result<> create(const fs::Folder& folder, std::string_view path, const fs::File& replaces);
  // Down to the disk.
  Result<> write(std::string_view content, const CancelToken& cancel);
  // It is still the file under its name, and holds this.
  Result<bool> holds(std::string_view content) const;

  const std::string& name() const { return name_; }
  const fs::File& file() const { return file_; }
  // What now stands under the name goes too: after an exchange that is the old file.
  void remove();
  // What stands under the name is the user's, and stays.
  void letGo();

 private:
  void leaveNote(std::string_view folderPath);

  const fs::Folder* folder_ = nullptr;
  std::string name_;
  fs::File file_;
  fs::Folder notes_;
  std::optional<fs::LockFile> note_;  // tells later runs where the file is, should this one be killed
};

// Removes what killed runs have left among the user's files.
void clearLeftStages();

}  // namespace tarv::fileMutation
