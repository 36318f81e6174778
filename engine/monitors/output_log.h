// All that a monitor's command has written, in a file that the model can read: the newest 4 to 8 MiB.
#pragma once

#include <string>
#include <string_view>

#include "engine/base/files/files.h"

namespace tarv {

class OutputLog {
 public:
  OutputLog() = default;  // keeps nothing
  // Below the folder that keeps a session's files. PathAlreadyExists: the session has had a monitor of that
  // name.
  static Result<OutputLog> create(std::string_view sessionFolder, std::string_view monitor);

  void append(std::string_view bytes);
  const std::string& path() const { return path_; }  // empty: there is none

 private:
  Result<> write(std::string_view bytes);

  std::string path_;
  fs::File file_;
  std::uint64_t size_ = 0;
};

}  // namespace tarv
