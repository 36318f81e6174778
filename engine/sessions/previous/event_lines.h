// The lines of a previous session's events.jsonl.
#pragma once

#include "engine/base/files/files.h"

namespace tarv::sessions {

class EventLines {
 public:
  // `end`: what lies behind it doesn't count.
  explicit EventLines(const fs::File& file, std::uint64_t end = UINT64_MAX) : file_(file), end_(end) {}

  // Without its line feed, valid until the next call. Nothing at the end of the log: the last whole line, as
  // a crash may have cut off the one that was being written. EventFrameTooLarge, file errors.
  Result<std::optional<std::string_view>> next();

 private:
  const fs::File& file_;
  const std::uint64_t end_;
  std::uint64_t offset_ = 0;  // of what was not read yet
  std::string buffer_;
  std::size_t at_ = 0;
};

}  // namespace tarv::sessions
