// Copies a folder: plain files, and the folders in it, up to 64 levels deep.
#pragma once

#include <functional>

#include "engine/base/files/files.h"

namespace tarv::fs {

struct CopyOptions {
  std::size_t mostFiles = SIZE_MAX;      // TooMany
  std::uint64_t mostBytes = UINT64_MAX;  // StreamTooLong
  bool isPrivate = false;                // for nobody else, else readable and executable as before
  bool flush = true;                     // to the disk
  // Which entries to copy, by their paths within the folder; empty: all.
  std::function<bool(const std::string& path)> takes = {};
  // Whether to go on without an entry that can't be copied; empty: never. SymLinkLoop stands for a link,
  // DurablePathUnsafe for a pipe or device, also when it took a file's place meanwhile.
  std::function<bool(const std::string& path, Error)> skips = {};
};

// For `skips`: leaves out links, pipes and devices.
bool isNoFile(const std::string& path, Error error);

// `target` is there and empty. After an error it holds what was copied before.
Result<> copyFolder(const Folder& source, const Folder& target, const CopyOptions& options = {});

}  // namespace tarv::fs
