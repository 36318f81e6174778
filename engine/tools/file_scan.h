// Opens the files of a listing, on all cores: the ground of the tools that look into many files.
#pragma once

#include <functional>
#include <span>
#include <string_view>

#include "engine/base/call_control.h"
#include "engine/base/files/files.h"
#include "engine/base/git/walk.h"

namespace tarv::fileScan {

struct Options {
  std::string_view folder;     // of the listing
  std::string_view workspace;  // links that lead out of it are left out
  const std::function<bool(std::string_view path)>& mayShow;  // an empty slot: every file
  CallControl control;
};

struct Outcome {
  bool withheld = false;         // files were left out because of mayShow
  std::uint64_t unreadable = 0;  // files that could not be opened; links don't count
};

// Answers whether the scan has to go on. If not, all files before this one are still looked at, and perhaps
// some behind it.
using Visit = std::function<bool(std::size_t index, const fs::File& file)>;

// `makeVisit` is called once for each thread, before the first begins. Each thread meets its files in order.
Result<Outcome> run(std::span<const walk::File* const> files, const Options& options,
                    const std::function<Visit()>& makeVisit);

}  // namespace tarv::fileScan
