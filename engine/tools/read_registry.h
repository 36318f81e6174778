// What the model has seen of which file, so that it overwrites nothing else.
#pragma once

#include <map>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>

#include "engine/base/digest/digest.h"

namespace tarv {

struct PreparedFileMutation;

// Lives as long as its session; tools that run beside each other share it.
class ReadRegistry {
 public:
  // `whole`: the content is all of the file, not its beginning.
  void record(std::string path, std::string_view content, bool whole);

  // Why write_file may not replace the file, as a text for the model: its content is not what was read.
  std::optional<std::string> refusal(const PreparedFileMutation& change) const;
  // The model knows what it has written, and of a file that it edits as much as before.
  void committed(const PreparedFileMutation& change);

 private:
  struct Seen {
    digest::Bytes32 digest{};
    std::size_t size = 0;
    bool whole = false;
  };
  enum class Known : std::uint8_t { yes, changed, never };
  Known known(const std::string& path, std::string_view content) const;

  mutable std::mutex mutex_;
  std::map<std::string, Seen> files_;
};

}  // namespace tarv
