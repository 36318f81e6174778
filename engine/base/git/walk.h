// The files of a folder tree as git sees them: without what is ignored, unless it is tracked.
#pragma once

#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "engine/base/call_control.h"
#include "engine/base/error.h"

namespace tarv::walk {

enum class HiddenFolders : std::uint8_t { skip, include, includeInRepository };

struct Options {
  std::uint64_t maxFiles = 100'000;
  std::size_t maxPathLength = 2048;  // relative to the root; longer ones are only counted
  // Outside a repository entries of these names are set aside.
  std::span<const std::string_view> skipNames;
  HiddenFolders hiddenFolders = HiddenFolders::skip;  // those named ".x"; ".git" never
  unsigned maxWorkers = 8;
  CallControl control;
};

struct File {
  std::string_view folder;  // relative to the root, "" for itself
  std::string_view name;
  bool link = false;  // to anything; links are never followed

  std::string path() const;
};

struct Listing {
  std::vector<File> files;           // sorted by path, byte by byte; their texts live as long as this record
  std::vector<std::string> skipped;  // set aside by name, sorted
  std::vector<std::string> repositories;  // other ones below, such as submodules: not searched
  std::uint64_t tooLong = 0;
  bool inRepository = false;
  bool incomplete = false;  // something could not be read
  bool truncated = false;   // there are more than maxFiles
  bool ignored = false;     // git's rules left something out

  struct Folder;
  std::vector<std::unique_ptr<Folder>> folders;

  Listing();
  Listing(Listing&&) noexcept;
  Listing& operator=(Listing&&) noexcept;
  ~Listing();
};

// Errors: AccessDenied, RootUnavailable, Cancelled, TimedOut.
Result<Listing> run(std::string_view root, const Options& options = {});

}  // namespace tarv::walk
