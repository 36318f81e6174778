// For tests: an empty private folder that goes away, with everything in it, at the end of the scope.
#pragma once

#include "engine/base/files/files.h"
#include "native/folders.h"
#include "native/paths.h"
#include "native/process.h"

namespace tarv {

class TestFolder {
 public:
  TestFolder() {
    static std::atomic<int> count = 0;
    path_ = paths::join({native::tempFolder(),
                         "tarv-test-" + std::to_string(native::ownPid()) + "-" + std::to_string(++count)});
    (void)fs::deleteTree(fs::here, path_);
    (void)fs::makeDir(fs::here, path_, 0700);
    folder_ = fs::openDir(fs::here, path_).value();
  }
  ~TestFolder() { (void)fs::deleteTree(fs::here, path_); }
  TestFolder(const TestFolder&) = delete;
  TestFolder& operator=(const TestFolder&) = delete;

  const fs::Folder& folder() const { return folder_; }
  const std::string& path() const { return path_; }
  std::string path(std::string_view name) const { return paths::join({path_, name}); }

  void write(std::string_view name, std::string_view text, std::uint32_t mode = 0600) const {
    (void)fs::writeFile(folder_, name, text, mode);
  }
  // What the file holds; "(none)" when it can't be read.
  std::string read(std::string_view name) const { return fs::readFile(folder_, name).value_or("(none)"); }

 private:
  std::string path_;
  fs::Folder folder_;
};

}  // namespace tarv
