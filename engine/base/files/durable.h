// Files that are never half there: after a crash at any point the old or the new content stands.
// Stores that need an order between their writers hold a lock file around these calls (lock_file.h).
#pragma once

#include "engine/base/files/files.h"

namespace tarv::durable {

struct WriteOptions {
  // Called with the complete new file before it takes the old one's place.
  std::function<Result<>(const fs::File&)> beforeRename;
  // Called with the folder when the new content stands.
  std::function<Result<>(const fs::Folder&)> afterRename;
  // Receives the underlying error of a DurableReplacePreRenameFailed.
  Error* cause = nullptr;
  bool flush = true;  // to the disk, file and folder; off only for what can be computed again
};

// For the engine's private state: replaces the entry `name`, mode 0600. Nothing changed after any error but
// DurableReplacePostRenameFailed, which means that the new content stands and a check after it failed.
// DurablePathUnsafe: the entry is a link, a folder or has other hard links. AccessDenied: it is read-only.
Result<> writeFileAtomic(const fs::Folder& folder, std::string_view name, std::string_view bytes,
                         const WriteOptions& options = {});

// For files that the user edits: replaces the content and keeps the mode; a link stays and its target is
// replaced, or made. IsDir for a folder, DurablePathUnsafe for a pipe or device.
Result<> replaceFileInPlace(std::string_view path, std::string_view bytes);

// Opens a subfolder, made with mode 0700 when missing; one open to others is made private.
// DurablePathUnsafe: it is no folder. A link to one is followed: users move large stores to other disks.
Result<fs::Folder> openPrivateDir(const fs::Folder& folder, std::string_view name);

// The same by its path, with all folders above it that are missing.
Result<fs::Folder> openPrivatePath(std::string_view path);

// A short text fit to be stored: 1 to 1024 bytes of UTF-8 without control bytes and blanks at its ends.
Result<> validateField(std::string_view text);

// Ends the process with status 86 when TARV_TEST_FAIL_ON_DURABLE_MUTATION is "1". Every durable change starts
// so.
void checkMutationHook();

}  // namespace tarv::durable
