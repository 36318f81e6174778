// What resolving, preparing and committing a file change have in common.
#pragma once

#include "engine/tools/mutation.h"

namespace tarv::fileMutation {

// Never follows a link at the name (NotDir).
inline Result<fs::Folder> openFolder(const fs::Folder& folder, std::string_view name) {
  const bool absolute = name.starts_with('/');
  return fs::open(folder, name, {.access = native::Access::pass, .folder = true, .followLinks = absolute});
}

inline SeenObject seen(const fs::FileInfo& info) {
  return {info.id, info.kind};
}
inline Result<SeenObject> seen(const fs::File& file) {
  const fs::FileInfo info = TRY(fs::statFile(file));
  return seen(info);
}

// Failures of the machine rather than of the path: they end the call as errors.
inline bool isSystemFailure(Error error) {
  return error == Error::SystemResources || error == Error::Unexpected || error == Error::Canceled ||
         error == Error::ProcessFdQuotaExceeded || error == Error::SystemFdQuotaExceeded;
}

}  // namespace tarv::fileMutation
