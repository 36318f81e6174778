// What the model has seen of which file.
#pragma once

#include "engine/base/digest/digest.h"

namespace tarv {

struct FileReadState {
  std::int64_t modifiedNs = 0;
  digest::Bytes32 digest{};  // of what was read
  bool wholeFileSeen = false;
  bool complete = false;  // the read reached the file's end

  bool operator==(const FileReadState&) const = default;
};

// Lives as long as its session; tools that run beside each other share it.
class ReadRegistry {
 public:
  void record(std::string path, const FileReadState& state) {
    std::lock_guard lock(mutex_);
    files_.insert_or_assign(std::move(path), state);
  }
  std::optional<FileReadState> find(std::string_view path) const {
    std::lock_guard lock(mutex_);
    auto found = files_.find(path);
    return found == files_.end() ? std::nullopt : std::optional(found->second);
  }

 private:
  mutable std::mutex mutex_;
  std::map<std::string, FileReadState, std::less<>> files_;
};

}  // namespace tarv
