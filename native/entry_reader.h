// The entries of many folders, read one after another without an allocation for each: for walks over whole
// trees.
#pragma once

#include <memory>
#include <optional>

#include "native/file.h"

namespace tarv::native {

class EntryReader {
 public:
  EntryReader();

  // The folder must be open for reading and stay so.
  void start(const Handle& folder);

  struct View {
    std::string_view name;  // until the next call; a NUL follows it
    FileKind kind;
  };
  // Without "." and "..", in the system's order; nothing at the end.
  Result<std::optional<View>> next();

 private:
  static constexpr std::size_t size = 64u << 10;

  std::unique_ptr<char[]> buffer_;
  const Handle* folder_ = nullptr;
  std::size_t at_ = 0;
  std::size_t end_ = 0;
};

}  // namespace tarv::native
